// Video clips, and what plays them into a texture. This layer has no decoder: a player reports that as its
// error, and whoever shows the video puts a picture in its place.
#pragma once

#include <string>

#include "base/Event.h"
#include "platform/assets/Texture.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class VideoClip : public AssetThing {
  public:
    VideoClip(std::string name, int width, int height)
        : Name(std::move(name)), Width(width), Height(height) {}
    static Asset<VideoClip> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    int Width, Height;

  private:
    void Free() override {}
};

class VideoPlayer final : public Component {
  public:
    Asset<VideoClip> Clip;
    Asset<RenderTexture> Target;
    bool Loops = false;
    bool HasSound = true;

    // Both on the main thread, in a later frame: the first picture is in the target; or why there is none.
    Event<> Started;
    Event<const std::string&> Failed;

    void Play();
    void Stop() { _isPlaying = false; }
    bool IsPlaying() const { return _isPlaying; }

  private:
    bool _isPlaying = false;
};

}  // namespace Velmora::Platform

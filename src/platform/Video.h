// Video clips, and what plays them into a texture, without their sound. Where a clip cannot be played, its
// player says why, and whoever shows the video puts a picture in its place.
#pragma once

#include <memory>
#include <string>

#include "base/Event.h"
#include "platform/assets/Texture.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class VideoClip : public AssetThing {
  public:
    VideoClip(std::string name, int width, int height)
        : Name(std::move(name)), Width(width), Height(height) {}
    // An MP4 or WebM file.
    static Asset<VideoClip> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    int Width, Height;
    std::shared_ptr<const ByteBuffer> File;

  private:
    void FreeData() override { File = {}; }
};

class VideoPlayer final : public Component {
  public:
    VideoPlayer() = default;
    VideoPlayer(const VideoPlayer&) = delete;

    Asset<VideoClip> Clip;
    Asset<RenderTexture> Target;  // takes the size of the clip's pictures
    bool Loops = false;

    // Both on the main thread, in a later frame: the first picture is in the target; or why there is none.
    Event<> Started;
    Event<const std::string&> Failed;

    void Play();  // from the start
    void Stop() { _film = {}; }
    bool IsPlaying() const { return _film != nullptr; }

    void Update() override;

  private:
    struct Film;
    std::shared_ptr<Film> _film;  // shared with the worker that decodes it
    double _time = 0;
    bool _isStarted = false;
};

}  // namespace Velmora::Platform

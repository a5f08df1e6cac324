// Video clips, and the component that plays them into a texture, without their sound. If a clip cannot be
// played, the player reports it (VideoPlayer::Failed), so that you can show an image instead.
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
    // Accepts MP4 and WebM files.
    static Asset<VideoClip> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    int Width, Height;
    std::shared_ptr<const ByteBuffer> File;

  private:
    void FreeData() override { File = {}; }
};

// Disable the component to pause the video.
class VideoPlayer final : public Component {
  public:
    VideoPlayer() = default;
    VideoPlayer(const VideoPlayer&) = delete;

    Asset<VideoClip> Clip;
    Asset<RenderTexture> Target;  // gets the size of the video's frames
    bool Loops = false;

    // Started and Failed are raised on the main thread, in a later frame than the call of Play().
    Event<> Started;                   // the first frame of the video is in the target
    Event<const std::string&> Failed;  // the video stops because of this error

    void Play();  // starts at the beginning
    void Stop() { _playback = {}; }
    bool IsPlaying() const { return _playback != nullptr; }

    void Update() override;

  private:
    struct Playback;
    std::shared_ptr<Playback> _playback;  // shared with the worker thread that decodes the video
    double _time = 0;         // the position in seconds; it does not return to 0 when the clip loops
    bool _isStarted = false;  // the first frame has been shown
};

}  // namespace Velmora::Platform

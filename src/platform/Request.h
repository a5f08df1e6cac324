// Files that are read and decoded off the main thread. A request starts at once and is asked in later frames
// whether it is done; letting go of it releases it.
//
//     Request<SoundClip> song = LoadSound(path, true);
//     ...
//     if (song.IsDone()) source->Clip = song.Result();
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/assets/Texture.h"
#include "platform/sound/Sound.h"

namespace Velmora::Platform {

struct RequestState {
    std::string Path;
    bool IsDone = false;
    Asset<AssetThing> Result;
    std::string Error;
};

template <class T> class Request {
  public:
    Request() = default;
    explicit Request(std::shared_ptr<const RequestState> state) : _state(std::move(state)) {}

    explicit operator bool() const { return _state != nullptr; }
    bool IsDone() const { return _state && _state->IsDone; }
    // None before the end, and after a failure, of which the error tells.
    Asset<T> Result() const { return _state ? _state->Result.template As<T>() : nullptr; }
    std::string Error() const { return _state ? _state->Error : ""; }

  private:
    std::shared_ptr<const RequestState> _state;
};

struct TextureLoadOptions {
    bool HasMipLevels = true;  // the smaller ones, too
    bool IsReadable = true;
    bool IsLinear = false;
};
Request<Texture2D> LoadTexture(const std::string& path, const TextureLoadOptions& loading = {});

// MP3 when the name ends in ".mp3", else Ogg Vorbis. A streamed one is read and decoded while it plays.
Request<SoundClip> LoadSound(const std::string& path, bool isStreamed);

// For tests: requests that are ready wait until they are let go, in any order.
class HeldRequests {
  public:
    HeldRequests();
    ~HeldRequests();  // lets go of all
    HeldRequests(const HeldRequests&) = delete;
    HeldRequests& operator=(const HeldRequests&) = delete;

    std::vector<std::string> Paths() const;
    void Release(std::string_view path);
};

}  // namespace Velmora::Platform

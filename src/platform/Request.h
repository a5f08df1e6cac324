// Loads textures and sounds on worker threads. Loading starts immediately; check in later frames whether the
// request is done. If the Request is destroyed before that, the result is dropped. Main thread only.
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

// What the copies of a Request share.
struct RequestState {
    std::string Path;
    bool IsDone = false;
    Asset<AssetThing> Result;
    std::string Error;
    bool IsUnread = false;
};

template <class T> class Request {
  public:
    Request() = default;
    explicit Request(std::shared_ptr<const RequestState> state) : _state(std::move(state)) {}

    explicit operator bool() const { return _state != nullptr; }
    bool IsDone() const { return _state && _state->IsDone; }
    // Empty until the request is done, and after an error.
    Asset<T> Result() const { return _state ? _state->Result.template As<T>() : nullptr; }
    std::string Error() const { return _state ? _state->Error : ""; }  // empty after a success
    // Whether it failed because the file is missing or could not be read. Another request may succeed later.
    bool IsUnread() const { return _state && _state->IsUnread; }

  private:
    std::shared_ptr<const RequestState> _state;
};

struct TextureLoadOptions {
    bool HasMipLevels = true;
    bool IsReadable = true;  // keeps the pixels in main memory (see Texture::DropPixels)
    bool IsLinear = false;   // the pixels are not colours
};
// Loads a PNG file.
Request<Texture2D> LoadTexture(const std::string& path, const TextureLoadOptions& loading = {});

// Loads an MP3 file if the path ends in ".mp3", and an Ogg Vorbis file otherwise. A streamed sound is read
// and decoded while it plays.
Request<SoundClip> LoadSound(const std::string& path, bool isStreamed);

// For tests: while this object exists, requests are not done until the test releases them, which it can do in
// any order.
class HeldRequests {
  public:
    HeldRequests();
    ~HeldRequests();  // releases all
    HeldRequests(const HeldRequests&) = delete;
    HeldRequests& operator=(const HeldRequests&) = delete;

    std::vector<std::string> Paths() const;  // the files that are loaded and wait for their release
    void Release(std::string_view path);     // lets the request for this file finish
};

}  // namespace Velmora::Platform

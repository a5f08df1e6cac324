// The samples of a sound, out of an MP3 or Ogg Vorbis file: decoded at once, or piece by piece while it
// plays. Any thread may use them.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"

namespace Velmora::Platform {

// One run through a sound, for one listener at a time.
class SoundStream {
  public:
    virtual ~SoundStream() = default;
    // Fills in whole frames, the samples of all channels side by side, and says how many; 0 at the end, none
    // while the next ones are still on their way from the disk.
    virtual std::optional<std::size_t> Read(std::span<std::int16_t> samples) = 0;
    virtual void Seek(std::int64_t frame) = 0;
};

class SoundData {
  public:
    enum class Format { Mp3, OggVorbis };

    // Each throws an InvalidDataException for a file of another kind. Decoded as a whole, or while it plays.
    static std::shared_ptr<const SoundData> OfFile(ByteBuffer file, Format format, bool isStreamed);
    // Keeps nothing of the file in memory but what is about to be heard.
    static std::shared_ptr<const SoundData> OnDisk(const std::string& path, Format format);
    static std::shared_ptr<const SoundData> Silence(std::int64_t frames, int channels, int rate);

    virtual ~SoundData() = default;
    virtual std::unique_ptr<SoundStream> Open() const = 0;

    int Channels = 1;
    int Rate = 48000;  // frames a second
    std::int64_t Frames = 0;
};

}  // namespace Velmora::Platform

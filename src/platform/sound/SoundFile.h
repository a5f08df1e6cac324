// Reads the samples of MP3 and Ogg Vorbis files: either the whole sound at once, or piece by piece while it
// plays. A sample frame has one sample for each channel. Any thread may use these classes.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"

namespace Velmora::Platform {

// Reads a sound from its start to its end. Only one thread at a time may use a stream.
class SoundStream {
  public:
    virtual ~SoundStream() = default;
    // Reads the next sample frames and returns their number: 0 at the end of the sound, and no value if the
    // disk has not delivered them yet. Throws an IoException if the disk could not read the file. The stream
    // cannot be used any more then.
    virtual std::optional<std::size_t> Read(std::span<std::int16_t> samples) = 0;
    virtual void Seek(std::int64_t frame) = 0;  // continues to decode at this sample frame
};

// A sound that can be played any number of times, by several streams at once.
class SoundData {
  public:
    enum class Format { Mp3, OggVorbis };

    // Uses the content of a file. A streamed sound is decoded while it plays, any other one immediately.
    // Throws an InvalidDataException if the file has another format.
    static std::shared_ptr<const SoundData> FromMemory(ByteBuffer file, Format format, bool isStreamed);
    // Reads and decodes a file while it plays, so that it needs little memory. Throws an InvalidDataException
    // if the file has another format, and an IoException if the disk cannot read it.
    static std::shared_ptr<const SoundData> FromDisk(const std::string& path, Format format);
    static std::shared_ptr<const SoundData> Silence(std::int64_t frames, int channels, int rate);

    virtual ~SoundData() = default;
    // Returns a new stream from the start of the sound.
    virtual std::unique_ptr<SoundStream> Open() const = 0;

    int Channels = 1;
    int Rate = 48000;  // sample frames in a second
    std::int64_t Frames = 0;
};

}  // namespace Velmora::Platform

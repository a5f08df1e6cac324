#include "platform/sound/SoundFile.h"

#include <mpg123.h>
#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "base/Errors.h"

namespace Velmora::Platform {

namespace {

// A file in memory, as the decoders want to read it.
struct MemoryFile {
    const ByteBuffer& Bytes;
    std::size_t At = 0;

    std::size_t Read(void* into, std::size_t count) {
        count = std::min(count, Bytes.size() - At);
        if (count) std::memcpy(into, Bytes.data() + At, count);
        At += count;
        return count;
    }
    std::int64_t Seek(std::int64_t offset, int from) {
        const auto size = static_cast<std::int64_t>(Bytes.size());
        const std::int64_t base = from == SEEK_SET ? 0 : from == SEEK_CUR ? std::int64_t(At) : size;
        if (offset < -base || offset > size - base) return -1;
        At = static_cast<std::size_t>(base + offset);
        return base + offset;
    }
};

[[noreturn]] void Refuse(const char* kind) {
    throw InvalidDataException(std::string("no ") + kind + " file");
}

// ---- Decoders: each opens a file, says what it holds, and reads it

class Mp3Stream final : public SoundStream {
  public:
    explicit Mp3Stream(const ByteBuffer& file) : _file{file}, _decoder(mpg123_new(nullptr, nullptr)) {
        if (!_decoder) throw OutOfMemoryException("no MP3 decoder");
        mpg123_param(Decoder(), MPG123_ADD_FLAGS, MPG123_QUIET, 0);
        mpg123_replace_reader_handle(
            Decoder(),
            [](void* from, void* into, std::size_t count) -> ssize_t {
                return static_cast<ssize_t>(static_cast<MemoryFile*>(from)->Read(into, count));
            },
            [](void* from, off_t offset, int whence) -> off_t {
                return static_cast<MemoryFile*>(from)->Seek(offset, whence);
            },
            nullptr);
        long rate = 0;
        int encoding = 0;
        if (mpg123_open_handle(Decoder(), &_file) != MPG123_OK ||
            mpg123_getformat(Decoder(), &rate, &_channels, &encoding) != MPG123_OK)
            Refuse("MP3");
        // From here to the end, whatever later parts of the file say.
        mpg123_format_none(Decoder());
        mpg123_format(Decoder(), rate, _channels, MPG123_ENC_SIGNED_16);
        _rate = static_cast<int>(rate);
    }

    void Describe(SoundData& data) {
        mpg123_scan(Decoder());
        data.Channels = _channels;
        data.Rate = _rate;
        data.Frames = std::max<std::int64_t>(0, mpg123_length(Decoder()));
    }
    std::size_t Read(std::span<std::int16_t> samples) override {
        std::size_t bytes = 0;
        while (mpg123_read(Decoder(), reinterpret_cast<unsigned char*>(samples.data()), samples.size_bytes(),
                           &bytes) == MPG123_NEW_FORMAT) {
        }
        return bytes / 2 / static_cast<std::size_t>(_channels);
    }
    void Seek(std::int64_t frame) override { mpg123_seek(Decoder(), frame, SEEK_SET); }

  private:
    struct Closer {
        void operator()(mpg123_handle* handle) const { mpg123_delete(handle); }
    };
    mpg123_handle* Decoder() const { return _decoder.get(); }

    MemoryFile _file;
    std::unique_ptr<mpg123_handle, Closer> _decoder;
    int _channels = 0, _rate = 0;
};

class VorbisStream final : public SoundStream {
  public:
    explicit VorbisStream(const ByteBuffer& file) : _file{file} {
        const ov_callbacks callbacks{
            [](void* into, std::size_t size, std::size_t count, void* from) {
                return size ? static_cast<MemoryFile*>(from)->Read(into, size * count) / size : 0;
            },
            [](void* from, ogg_int64_t offset, int whence) {
                return static_cast<MemoryFile*>(from)->Seek(offset, whence) < 0 ? -1 : 0;
            },
            nullptr, [](void* from) { return static_cast<long>(static_cast<MemoryFile*>(from)->At); }};
        if (ov_open_callbacks(&_file, &_decoder, nullptr, 0, callbacks) != 0) Refuse("Ogg Vorbis");
        _channels = ov_info(&_decoder, 0)->channels;
    }
    ~VorbisStream() override { ov_clear(&_decoder); }
    VorbisStream(const VorbisStream&) = delete;
    VorbisStream& operator=(const VorbisStream&) = delete;

    void Describe(SoundData& data) {
        data.Channels = _channels;
        data.Rate = static_cast<int>(ov_info(&_decoder, 0)->rate);
        data.Frames = std::max<std::int64_t>(0, ov_pcm_total(&_decoder, -1));
    }
    std::size_t Read(std::span<std::int16_t> samples) override {
        long bytes = 0;
        do {
            int part = 0;
            bytes = ov_read(&_decoder, reinterpret_cast<char*>(samples.data()),
                            static_cast<int>(samples.size_bytes()), 0, 2, 1, &part);
        } while (bytes == OV_HOLE);  // a damaged stretch
        return bytes <= 0 ? 0 : static_cast<std::size_t>(bytes) / 2 / static_cast<std::size_t>(_channels);
    }
    void Seek(std::int64_t frame) override { ov_pcm_seek(&_decoder, frame); }

  private:
    MemoryFile _file;
    OggVorbis_File _decoder{};
    int _channels = 0;
};

class SampleStream final : public SoundStream {
  public:
    SampleStream(std::span<const std::int16_t> samples, int channels)
        : _samples(samples), _channels(static_cast<std::size_t>(channels)) {}

    std::size_t Read(std::span<std::int16_t> samples) override {
        const std::size_t count = std::min(samples.size() / _channels * _channels, _samples.size() - _at);
        std::ranges::copy(_samples.subspan(_at, count), samples.begin());
        _at += count;
        return count / _channels;
    }
    void Seek(std::int64_t frame) override {
        _at =
            std::min(static_cast<std::size_t>(std::max<std::int64_t>(frame, 0)) * _channels, _samples.size());
    }

  private:
    std::span<const std::int16_t> _samples;
    std::size_t _channels, _at = 0;
};

// ---- What a clip keeps

struct Samples final : SoundData {
    std::vector<std::int16_t> All;
    std::unique_ptr<SoundStream> Open() const override {
        return std::make_unique<SampleStream>(All, Channels);
    }
};

template <class Stream> struct EncodedFile final : SoundData {
    explicit EncodedFile(ByteBuffer file) : File(std::move(file)) { Stream(File).Describe(*this); }
    std::unique_ptr<SoundStream> Open() const override { return std::make_unique<Stream>(File); }
    const ByteBuffer File;
};

std::shared_ptr<const SoundData> Decoded(const SoundData& file) {
    const auto samples = std::make_shared<Samples>();
    samples->Channels = file.Channels;
    samples->Rate = file.Rate;
    const auto stream = file.Open();
    const auto channels = static_cast<std::size_t>(file.Channels);
    std::vector<std::int16_t> piece(8192 * channels);
    while (const std::size_t frames = stream->Read(piece))
        samples->All.insert(samples->All.end(), piece.begin(),
                            piece.begin() + static_cast<std::ptrdiff_t>(frames * channels));
    samples->All.shrink_to_fit();
    samples->Frames = static_cast<std::int64_t>(samples->All.size() / channels);
    return samples;
}

}  // namespace

std::shared_ptr<const SoundData> SoundData::OfFile(ByteBuffer file, Format format, bool isStreamed) {
    std::shared_ptr<const SoundData> encoded;
    if (format == Format::Mp3)
        encoded = std::make_shared<EncodedFile<Mp3Stream>>(std::move(file));
    else
        encoded = std::make_shared<EncodedFile<VorbisStream>>(std::move(file));
    // The mixer walks through every frame: a rate out of a damaged head would hold up the sound thread.
    constexpr int highestRate = 192'000;
    if (encoded->Rate > highestRate) throw InvalidDataException("no such sample rate");
    return isStreamed ? encoded : Decoded(*encoded);
}

std::shared_ptr<const SoundData> SoundData::Silence(std::int64_t frames, int channels, int rate) {
    if (frames < 0 || channels < 1 || rate < 1) throw ArgumentException("no such length of silence");
    const auto samples = std::make_shared<Samples>();
    samples->Channels = channels;
    samples->Rate = rate;
    samples->Frames = frames;
    samples->All.resize(static_cast<std::size_t>(frames) * static_cast<std::size_t>(channels));
    return samples;
}

}  // namespace Velmora::Platform

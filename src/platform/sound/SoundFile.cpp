#include "platform/sound/SoundFile.h"

#include <mpg123.h>
#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <exception>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Log.h"
#include "platform/sound/ReadAhead.h"

namespace Velmora::Platform {

namespace {

// The file that a decoder reads. It is on the disk, or in memory that must outlive this object.
class SourceFile {
  public:
    explicit SourceFile(std::span<const std::uint8_t> bytes) : _bytes(bytes), _size(std::ssize(bytes)) {}
    explicit SourceFile(const std::string& path) : _disk(path, FileHandle::Mode::Read), _size(_disk.Size()) {}

    std::int64_t Position() const { return _position; }
    std::size_t Read(void* into, std::size_t count) {
        count = std::min(count, static_cast<std::size_t>(_size - _position));
        if (count == 0) return 0;  // the end of the file needs no answer of the disk
        if (_disk)
            count = ReadDisk({static_cast<std::uint8_t*>(into), count});
        else
            std::memcpy(into, _bytes.data() + _position, count);
        _position += static_cast<std::int64_t>(count);
        return count;
    }
    std::int64_t Seek(std::int64_t offset, int from) {
        const std::int64_t base = from == SEEK_SET ? 0 : from == SEEK_CUR ? _position : _size;
        if (offset < -base || offset > _size - base) return -1;
        return _position = base + offset;
    }
    // Throws an IoException if the disk could not read a part of the file. What the decoder has found out
    // about the file may be wrong then.
    void ThrowIfUnread() const {
        if (_error) std::rethrow_exception(_error);
    }

  private:
    // Reads the file in pieces of 64 KB, because decoders ask for a few bytes at a time, and a slow disk
    // needs as long for them as for many. Decoders are C libraries, so they must not get an exception. After
    // an error, they get no more data instead, as at the end of the file.
    std::size_t ReadDisk(std::span<std::uint8_t> into) try {
        constexpr std::size_t pieceSize = 64 * 1024;
        if (_position < _pieceOffset || _position >= _pieceOffset + std::ssize(_piece)) {
            ByteBuffer piece(pieceSize);
            piece.resize(_disk.ReadAt(_position, piece));
            _piece = std::move(piece);
            _pieceOffset = _position;
        }
        const auto rest = std::span(_piece).subspan(static_cast<std::size_t>(_position - _pieceOffset));
        const std::size_t count = std::min(into.size(), rest.size());
        std::copy_n(rest.begin(), count, into.begin());
        return count;
    } catch (const IoException& error) {
        Log::Warning(std::string("sound: ") + error.what());
        _error = std::current_exception();
        return 0;
    }

    std::span<const std::uint8_t> _bytes;
    FileHandle _disk;
    std::int64_t _size, _position = 0;
    ByteBuffer _piece;              // the piece of the file that was read last
    std::int64_t _pieceOffset = 0;  // the offset of _piece in the file
    std::exception_ptr _error;      // the last error of the disk
};

// Throws the reason why a decoder cannot open a file.
[[noreturn]] void ThrowNotA(const char* kind, const SourceFile& file) {
    file.ThrowIfUnread();
    throw InvalidDataException(std::string("no ") + kind + " file");
}

// ---- Decoders. Describe() fills in the length and format of the sound.

class Mp3Stream final : public SoundStream {
  public:
    explicit Mp3Stream(SourceFile file) : _file(std::move(file)), _decoder(mpg123_new(nullptr, nullptr)) {
        if (!_decoder) throw OutOfMemoryException("no MP3 decoder");
        mpg123_param(Decoder(), MPG123_ADD_FLAGS, MPG123_QUIET, 0);
        // Otherwise, a song would end at any damage of more than 1,024 bytes.
        mpg123_param(Decoder(), MPG123_RESYNC_LIMIT, -1, 0);
        mpg123_replace_reader_handle(
            Decoder(),
            [](void* from, void* into, std::size_t count) -> ssize_t {
                return static_cast<ssize_t>(static_cast<SourceFile*>(from)->Read(into, count));
            },
            [](void* from, off_t offset, int whence) -> off_t {
                return static_cast<SourceFile*>(from)->Seek(offset, whence);
            },
            nullptr);
        long rate = 0;
        int encoding = 0;
        if (mpg123_open_handle(Decoder(), &_file) != MPG123_OK ||
            mpg123_getformat(Decoder(), &rate, &_channels, &encoding) != MPG123_OK)
            ThrowNotA("MP3", _file);
        // Keeps this output format to the end, even if later parts of the file have another.
        mpg123_format_none(Decoder());
        mpg123_format(Decoder(), rate, _channels, MPG123_ENC_SIGNED_16);
        _rate = static_cast<int>(rate);
    }

    int Channels() const { return _channels; }
    void Describe(SoundData& data) {
        mpg123_scan(Decoder());
        data.Channels = _channels;
        data.Rate = _rate;
        data.Frames = std::max<std::int64_t>(0, mpg123_length(Decoder()));
        _file.ThrowIfUnread();
    }
    std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
        std::size_t bytes = 0;
        while (mpg123_read(Decoder(), reinterpret_cast<unsigned char*>(samples.data()), samples.size_bytes(),
                           &bytes) == MPG123_NEW_FORMAT) {
        }
        _file.ThrowIfUnread();
        return bytes / 2 / static_cast<std::size_t>(_channels);
    }
    void Seek(std::int64_t frame) override { mpg123_seek(Decoder(), frame, SEEK_SET); }

  private:
    struct Closer {
        void operator()(mpg123_handle* handle) const { mpg123_delete(handle); }
    };
    mpg123_handle* Decoder() const { return _decoder.get(); }

    SourceFile _file;
    std::unique_ptr<mpg123_handle, Closer> _decoder;
    int _channels = 0, _rate = 0;
};

class VorbisStream final : public SoundStream {
  public:
    explicit VorbisStream(SourceFile file) : _file(std::move(file)) {
        const ov_callbacks callbacks{
            [](void* into, std::size_t size, std::size_t count, void* from) {
                return size ? static_cast<SourceFile*>(from)->Read(into, size * count) / size : 0;
            },
            [](void* from, ogg_int64_t offset, int whence) {
                return static_cast<SourceFile*>(from)->Seek(offset, whence) < 0 ? -1 : 0;
            },
            nullptr,
            [](void* from) { return static_cast<long>(static_cast<SourceFile*>(from)->Position()); }};
        if (ov_open_callbacks(&_file, &_decoder, nullptr, 0, callbacks) != 0) ThrowNotA("Ogg Vorbis", _file);
        _channels = ov_info(&_decoder, 0)->channels;
    }
    ~VorbisStream() override { ov_clear(&_decoder); }
    VorbisStream(const VorbisStream&) = delete;
    VorbisStream& operator=(const VorbisStream&) = delete;

    int Channels() const { return _channels; }
    void Describe(SoundData& data) {
        data.Channels = _channels;
        data.Rate = static_cast<int>(ov_info(&_decoder, 0)->rate);
        data.Frames = std::max<std::int64_t>(0, ov_pcm_total(&_decoder, -1));
        _file.ThrowIfUnread();
    }
    std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
        _file.ThrowIfUnread();  // Seek may have failed
        if (_isBroken) return 0;
        long bytes = 0;
        do {
            int part = 0;
            bytes = ov_read(&_decoder, reinterpret_cast<char*>(samples.data()),
                            static_cast<int>(samples.size_bytes()), 0, 2, 1, &part);
        } while (bytes == OV_HOLE);  // skips damaged parts
        _file.ThrowIfUnread();
        _isBroken = bytes == OV_EBADLINK;
        return static_cast<std::size_t>(std::max(bytes, 0l)) / 2 / static_cast<std::size_t>(_channels);
    }
    void Seek(std::int64_t frame) override {
        if (!_isBroken) _isBroken = ov_pcm_seek(&_decoder, frame) == OV_EBADLINK;
    }

  private:
    SourceFile _file;
    OggVorbis_File _decoder{};
    int _channels = 0;
    bool _isBroken = false;  // the decoder has found invalid headers, and would crash if it were called again
};

class SampleStream final : public SoundStream {
  public:
    SampleStream(std::span<const std::int16_t> samples, int channels)
        : _samples(samples), _channels(static_cast<std::size_t>(channels)) {}

    std::optional<std::size_t> Read(std::span<std::int16_t> samples) override {
        const std::size_t count =
            std::min(samples.size() / _channels * _channels, _samples.size() - _position);
        std::ranges::copy(_samples.subspan(_position, count), samples.begin());
        _position += count;
        return count / _channels;
    }
    void Seek(std::int64_t frame) override {
        _position =
            std::min(static_cast<std::size_t>(std::max<std::int64_t>(frame, 0)) * _channels, _samples.size());
    }

  private:
    std::span<const std::int16_t> _samples;
    std::size_t _channels, _position = 0;
};

// ---- Types of sound data

struct Samples final : SoundData {
    std::vector<std::int16_t> All;
    std::unique_ptr<SoundStream> Open() const override {
        return std::make_unique<SampleStream>(All, Channels);
    }
};

template <class Stream> struct FileInMemory final : SoundData {
    explicit FileInMemory(ByteBuffer file) : File(std::move(file)) {
        Stream(SourceFile(File)).Describe(*this);
    }
    std::unique_ptr<SoundStream> Open() const override { return std::make_unique<Stream>(SourceFile(File)); }
    const ByteBuffer File;
};

template <class Stream> struct FileOnDisk final : SoundData {
    explicit FileOnDisk(std::string path) : Path(std::move(path)) {
        Stream(SourceFile(Path)).Describe(*this);
    }
    std::unique_ptr<SoundStream> Open() const override {
        return std::make_unique<ReadAhead>(Path, Channels, [path = Path, channels = Channels] {
            if (!Files::Exists(path)) throw InvalidDataException("the file was deleted");
            auto stream = std::make_unique<Stream>(SourceFile(path));
            if (stream->Channels() != channels)
                throw InvalidDataException("another file has taken its place");
            return stream;
        });
    }
    const std::string Path;
};

// Kind is FileInMemory or FileOnDisk; `from` is the file's content or path.
template <template <class> class Kind, class From>
std::shared_ptr<const SoundData> DataOf(From from, SoundData::Format format) {
    std::shared_ptr<const SoundData> data;
    if (format == SoundData::Format::Mp3)
        data = std::make_shared<Kind<Mp3Stream>>(std::move(from));
    else
        data = std::make_shared<Kind<VorbisStream>>(std::move(from));
    // The mixer reads every sample frame, so the absurdly high rate of a damaged file would block the sound
    // thread.
    constexpr int highestRate = 192'000;
    if (data->Rate > highestRate) throw InvalidDataException("no such sample rate");
    return data;
}

std::shared_ptr<const SoundData> Decoded(const SoundData& file) {
    const auto samples = std::make_shared<Samples>();
    samples->Channels = file.Channels;
    samples->Rate = file.Rate;
    const auto stream = file.Open();
    const auto channels = static_cast<std::size_t>(file.Channels);
    std::vector<std::int16_t> piece(8192 * channels);
    while (const std::size_t frames = stream->Read(piece).value_or(0))
        samples->All.insert(samples->All.end(), piece.begin(),
                            piece.begin() + static_cast<std::ptrdiff_t>(frames * channels));
    samples->All.shrink_to_fit();
    samples->Frames = static_cast<std::int64_t>(samples->All.size() / channels);
    return samples;
}

}  // namespace

std::shared_ptr<const SoundData> SoundData::FromMemory(ByteBuffer file, Format format, bool isStreamed) {
    auto encoded = DataOf<FileInMemory>(std::move(file), format);
    return isStreamed ? encoded : Decoded(*encoded);
}

std::shared_ptr<const SoundData> SoundData::FromDisk(const std::string& path, Format format) {
    return DataOf<FileOnDisk>(path, format);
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

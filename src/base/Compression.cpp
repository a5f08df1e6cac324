#include "base/Compression.h"

#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <memory>

#include "base/Errors.h"

namespace Velmora {

namespace {

// Values for inflateInit2: a window of 2^15 bytes, and gzip data (+ 16) or raw deflate data (negative).
constexpr int GzipWindow = 15 + 16;
constexpr int RawWindow = -15;

class InflateStream {
  public:
    InflateStream(std::span<const std::uint8_t> input, int windowBits) {
        _stream.next_in = const_cast<Bytef*>(input.data());
        _stream.avail_in = static_cast<uInt>(input.size());
        if (inflateInit2(&_stream, windowBits) != Z_OK) throw OutOfMemoryException("inflate");
    }
    ~InflateStream() { inflateEnd(&_stream); }
    InflateStream(const InflateStream&) = delete;
    InflateStream& operator=(const InflateStream&) = delete;

    // Returns the number of bytes written. It is smaller than `into` only if the data has ended, completely
    // or truncated.
    std::size_t Read(std::span<std::uint8_t> into) {
        _stream.next_out = into.data();
        _stream.avail_out = static_cast<uInt>(into.size());
        while (!_ended && _stream.avail_out > 0) {
            const int result = inflate(&_stream, Z_NO_FLUSH);
            if (result == Z_BUF_ERROR) break;
            if (result == Z_STREAM_END)
                _ended = true;
            else if (result != Z_OK)
                throw InvalidDataException("damaged deflate data");
        }
        return into.size() - _stream.avail_out;
    }
    // Whether Read has reached the regular end of the data.
    bool HasEnded() const { return _ended; }

  private:
    z_stream _stream{};
    bool _ended = false;
};

}  // namespace

std::size_t InflateInto(std::span<const std::uint8_t> deflated, std::span<std::uint8_t> output) {
    thread_local const std::unique_ptr<libdeflate_decompressor, decltype(&libdeflate_free_decompressor)>
        decompressor(libdeflate_alloc_decompressor(), libdeflate_free_decompressor);
    std::size_t count = 0;
    if (libdeflate_deflate_decompress(decompressor.get(), deflated.data(), deflated.size(), output.data(),
                                      output.size(), &count) == LIBDEFLATE_SUCCESS)
        return count;
    // libdeflate fails if the result is larger than `output`; zlib returns the beginning in that case.
    return InflateStream(deflated, RawWindow).Read(output);
}

ByteBuffer Gunzip(std::span<const std::uint8_t> gzipFile, std::size_t maxSize) {
    InflateStream stream(gzipFile, GzipWindow);
    ByteBuffer bytes;
    for (std::size_t growth = 65536;; growth *= 2) {
        const std::size_t oldSize = bytes.size();
        bytes.resize(std::min(oldSize + growth, maxSize + 1));
        const std::size_t count = stream.Read(std::span(bytes).subspan(oldSize));
        if (oldSize + count > maxSize) throw InvalidDataException("too much compressed data");
        if (oldSize + count == bytes.size()) continue;
        if (!stream.HasEnded()) throw InvalidDataException("compressed data cut short");
        bytes.resize(oldSize + count);
        return bytes;
    }
}

ByteBuffer Gzip(std::span<const std::uint8_t> bytes) {
    constexpr int level = 6;
    const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
        libdeflate_alloc_compressor(level), libdeflate_free_compressor);
    ByteBuffer file(libdeflate_gzip_compress_bound(compressor.get(), bytes.size()));
    file.resize(
        libdeflate_gzip_compress(compressor.get(), bytes.data(), bytes.size(), file.data(), file.size()));
    return file;
}

}  // namespace Velmora

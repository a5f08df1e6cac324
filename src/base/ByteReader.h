// A bounds-checked reader for files and stored records. All numbers in them are little-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "base/Bytes.h"

namespace Velmora {

// Reads from memory that the caller keeps alive. A read past the end throws an EndOfDataException.
class ByteReader {
  public:
    explicit ByteReader(std::span<const std::uint8_t> data) : _data(data) {}

    std::size_t Position() const { return _position; }
    std::size_t Remaining() const { return _data.size() - _position; }

    // Returns the next `count` bytes without copying them.
    std::span<const std::uint8_t> ReadBytes(std::uint64_t count) {
        if (count > Remaining()) ThrowEndOfData(count);
        const auto bytes = _data.subspan(_position, static_cast<std::size_t>(count));
        _position += bytes.size();
        return bytes;
    }
    void Skip(std::uint64_t count) { ReadBytes(count); }

    template <class T> T Read() { return LoadLittle<T>(ReadBytes(sizeof(T)).data()); }
    std::uint8_t U8() { return Read<std::uint8_t>(); }
    std::uint16_t U16() { return Read<std::uint16_t>(); }
    std::uint32_t U32() { return Read<std::uint32_t>(); }
    std::uint64_t U64() { return Read<std::uint64_t>(); }
    std::int32_t I32() { return Read<std::int32_t>(); }
    std::int64_t I64() { return Read<std::int64_t>(); }
    float F32() { return Read<float>(); }
    // Reads a 16-bit number, and then a text of this many bytes.
    std::string ShortText() {
        const auto text = ReadBytes(U16());
        return {text.begin(), text.end()};
    }

  private:
    [[noreturn]] void ThrowEndOfData(std::uint64_t count) const;

    std::span<const std::uint8_t> _data;
    std::size_t _position = 0;
};

}  // namespace Velmora

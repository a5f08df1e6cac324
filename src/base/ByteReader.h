// Bounds-checked reader for files and stored records; all of them are little-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>

#include "base/Bytes.h"

namespace Velmora {

// Borrows the bytes. A read past the end throws EndOfDataException and leaves the position.
class ByteReader {
  public:
    explicit ByteReader(std::span<const std::uint8_t> data) : _data(data) {}

    std::size_t Position() const { return _position; }
    std::size_t Remaining() const { return _data.size() - _position; }

    std::span<const std::uint8_t> Take(std::uint64_t count) {
        if (count > Remaining()) Fail(count);
        auto taken = _data.subspan(_position, static_cast<std::size_t>(count));
        _position += taken.size();
        return taken;
    }
    void Skip(std::uint64_t count) { Take(count); }

    template <class T> T Read() { return LoadLittle<T>(Take(sizeof(T)).data()); }
    std::uint8_t U8() { return Read<std::uint8_t>(); }
    std::uint16_t U16() { return Read<std::uint16_t>(); }
    std::uint32_t U32() { return Read<std::uint32_t>(); }
    std::uint64_t U64() { return Read<std::uint64_t>(); }
    std::int32_t I32() { return Read<std::int32_t>(); }
    std::int64_t I64() { return Read<std::int64_t>(); }
    float F32() { return Read<float>(); }
    // Behind a length of 16 bits.
    std::string ShortText() {
        const auto text = Take(U16());
        return {text.begin(), text.end()};
    }

  private:
    [[noreturn]] void Fail(std::uint64_t count) const;

    std::span<const std::uint8_t> _data;
    std::size_t _position = 0;
};

}  // namespace Velmora

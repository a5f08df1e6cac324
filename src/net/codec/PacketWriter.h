// Writes the fields of a message into a buffer that grows as needed. All numbers are little-endian.
#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>

#include "base/Bytes.h"

namespace Velmora::Core::Serialization {

class PacketWriter {
  public:
    explicit PacketWriter(std::int32_t capacity)
        : _buffer(std::make_unique_for_overwrite<std::uint8_t[]>(static_cast<std::size_t>(capacity))),
          _capacity(static_cast<std::size_t>(capacity)) {}

    std::int32_t Length() const { return static_cast<std::int32_t>(_length); }
    std::span<const std::uint8_t> Written() const { return {_buffer.get(), _length}; }
    std::span<std::uint8_t> Written() { return {_buffer.get(), _length}; }
    ByteBuffer ToArray() const { return {_buffer.get(), _buffer.get() + _length}; }
    // Removes everything that was written, but keeps the buffer.
    void Clear() { _length = 0; }

    // Adds `count` bytes and returns them, so that the caller can fill them in.
    [[gnu::always_inline]] std::span<std::uint8_t> Grow(std::int32_t count) {
        const std::size_t more = static_cast<std::size_t>(count);
        if (_capacity - _length < more) [[unlikely]]
            Enlarge(more);
        _length += more;
        return {_buffer.get() + _length - more, more};
    }

    [[gnu::always_inline]] void U8(std::uint8_t v) { Value(v); }
    void Bool(bool v) { Value(static_cast<std::uint8_t>(v)); }
    [[gnu::always_inline]] void U16(std::uint16_t v) { Value(v); }
    [[gnu::always_inline]] void U32(std::uint32_t v) { Value(v); }
    void I32(std::int32_t v) { Value(v); }
    void F32(float v) { Value(v); }
    [[gnu::always_inline]] void U64(std::uint64_t v) { Value(v); }

    void Bytes(std::span<const std::uint8_t> bytes) {
        std::ranges::copy(bytes, Grow(static_cast<std::int32_t>(bytes.size())).begin());
    }
    // Writes the number of bytes as 32 bits, and then the bytes.
    void Blob(std::span<const std::uint8_t> bytes) {
        U32(static_cast<std::uint32_t>(bytes.size()));
        Bytes(bytes);
    }
    // Writes the length as 32 bits, and then the text as UTF-16. Invalid surrogates become U+FFFD.
    void WString(std::u16string_view text);
    // Writes exactly `size` bytes: cuts off a longer value, and fills up a shorter one with zeros.
    void Fixed(std::span<const std::uint8_t> value, std::int32_t size);

  private:
    template <class T> [[gnu::always_inline]] void Value(T v) { StoreLittle(Grow(sizeof(T)).data(), v); }
    // Makes room for `more` bytes after those that are already written.
    void Enlarge(std::size_t more);

    std::unique_ptr<std::uint8_t[]> _buffer;
    std::size_t _capacity;
    std::size_t _length = 0;
};

}  // namespace Velmora::Core::Serialization

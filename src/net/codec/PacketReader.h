// Reads the fields of a message from its bytes. All numbers are little-endian.
#pragma once

#include <cstdint>
#include <span>
#include <string>

#include "base/Bytes.h"
#include "base/Errors.h"

namespace Velmora::Core::Serialization {

// The exception for all malformed messages.
class PacketFormatException : public Exception {
  public:
    using Exception::Exception;
};

// Reads from bytes that it does not own. Pass it by reference: a copy has a position of its own. If too few
// bytes remain for a field, its functions throw a PacketFormatException that says what is missing.
class PacketReader {
  public:
    explicit PacketReader(std::span<const std::uint8_t> data) : _data(data) {}

    std::int32_t Position() const { return _position; }
    std::int32_t Remaining() const { return static_cast<std::int32_t>(_data.size()) - _position; }

    // Returns the next `count` bytes without copying them.
    std::span<const std::uint8_t> Take(std::int32_t count) {
        if (count < 0 || Remaining() < count) [[unlikely]]
            FailTooShort(count);
        const auto taken =
            _data.subspan(static_cast<std::size_t>(_position), static_cast<std::size_t>(count));
        _position += count;
        return taken;
    }

    [[gnu::always_inline]] std::uint8_t U8() { return Value<std::uint8_t>(); }
    bool Bool() { return U8() != 0; }
    [[gnu::always_inline]] std::uint16_t U16() { return Value<std::uint16_t>(); }
    [[gnu::always_inline]] std::uint32_t U32() { return Value<std::uint32_t>(); }
    std::int32_t I32() { return Value<std::int32_t>(); }
    float F32() { return Value<float>(); }
    [[gnu::always_inline]] std::uint64_t U64() { return Value<std::uint64_t>(); }

    ByteBuffer Bytes(std::int32_t count) {
        const auto taken = Take(count);
        return {taken.begin(), taken.end()};
    }
    // Reads a 32-bit count, and then returns that many bytes.
    ByteBuffer Blob();
    // Reads a 32-bit length, and then returns a UTF-16 text of that length. Invalid surrogates become U+FFFD.
    std::u16string WString() {
        std::u16string text;
        WString(text);
        return text;
    }
    // Reads the same kind of text into `text`, whose memory is reused.
    void WString(std::u16string& text);

  private:
    template <class T> [[gnu::always_inline]] T Value() {
        if (Remaining() < static_cast<std::int32_t>(sizeof(T))) [[unlikely]]
            FailTooShort(sizeof(T));
        const std::uint8_t* bytes = _data.data() + _position;
        _position += sizeof(T);
        return LoadLittle<T>(bytes);
    }
    [[noreturn]] void FailTooShort(std::int32_t count) const;

    std::span<const std::uint8_t> _data;
    std::int32_t _position = 0;
};

}  // namespace Velmora::Core::Serialization

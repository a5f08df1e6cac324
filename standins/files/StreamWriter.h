// Writes files of the game as tests need them.
#pragma once

#include <string_view>
#include <type_traits>

#include "base/Bytes.h"
#include "base/Text.h"
#include "formats/ObjectStream.h"

namespace Velmora::Testing {

struct StreamWriter {
    ByteBuffer Bytes;

    // Each value as it is in memory: w(std::uint16_t{3}, 0.5f).
    template <class... A> StreamWriter& operator()(const A&... values) {
        static_assert((std::is_arithmetic_v<A> && ...));
        (Raw(&values, sizeof values), ...);
        return *this;
    }
    StreamWriter& Zeros(std::size_t count) {
        Bytes.resize(Bytes.size() + count);
        return *this;
    }
    StreamWriter& Object(std::string_view className, std::uint16_t key) {
        return (*this)(std::uint16_t{0x47AA}, World::ObjectStream::ClassId(className), key);
    }
    StreamWriter& Inline(std::uint16_t key) { return (*this)(std::uint16_t{0x27AA}, key); }
    // As UTF-16, with a length of 32 bits.
    StreamWriter& Text(std::string_view text) {
        const std::u16string units = ToUtf16(text);
        (*this)(static_cast<std::uint32_t>(units.size()));
        Raw(units.data(), 2 * units.size());
        return *this;
    }
    StreamWriter& Append(const StreamWriter& other) {
        Bytes.insert(Bytes.end(), other.Bytes.begin(), other.Bytes.end());
        return *this;
    }
    // UTF-8 with a length of 16 bits, as tiles have it.
    StreamWriter& ShortText(std::string_view text) {
        (*this)(static_cast<std::uint16_t>(text.size()));
        Raw(text.data(), text.size());
        return *this;
    }

  private:
    void Raw(const void* from, std::size_t size) {
        const auto* bytes = static_cast<const std::uint8_t*>(from);
        Bytes.insert(Bytes.end(), bytes, bytes + size);
    }
};

}  // namespace Velmora::Testing

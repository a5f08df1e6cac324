// Builds the contents of binary game files, for tests and made-up game data. ObjectStream reads the same
// format.
#pragma once

#include <string_view>
#include <type_traits>

#include "base/Bytes.h"
#include "base/Text.h"
#include "formats/ObjectStream.h"

namespace Velmora::Testing {

struct StreamWriter {
    ByteBuffer Bytes;

    // Each function appends to Bytes and returns this object, so that calls can be chained. This one appends
    // numbers as they are in memory: w(std::uint16_t{3}, 0.5f).
    template <class... A> StreamWriter& operator()(const A&... values) {
        static_assert((std::is_arithmetic_v<A> && ...));
        (Raw(&values, sizeof values), ...);
        return *this;
    }
    StreamWriter& Zeros(std::size_t count) {
        Bytes.resize(Bytes.size() + count);
        return *this;
    }
    // The header of an object, whose fields must follow. `key` is the number by which the file can refer to
    // it.
    StreamWriter& Object(std::string_view className, std::uint16_t key) {
        return (*this)(std::uint16_t{0x47AA}, World::ObjectStream::ClassId(className), key);
    }
    // The header of a record inside an object. Such records have keys of their own.
    StreamWriter& Inline(std::uint16_t key) { return (*this)(std::uint16_t{0x27AA}, key); }
    // A text in UTF-16, after its length in 32 bits.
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
    // A text in UTF-8, after its length in 16 bits. Tiles contain such texts.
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

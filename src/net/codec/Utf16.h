// What both directions of the codec do with UTF-16 that is not well-formed.
#pragma once

#include <cstdint>
#include <span>

#include "base/Bytes.h"

namespace Velmora::Core::Serialization {

// Whether any unit of a text, given as its bytes, is half of a pair; four units at a time.
inline bool HasSurrogates(std::span<const std::uint8_t> text) {
    constexpr std::uint64_t lowest = 0x0001000100010001;
    const std::uint8_t* at = text.data();
    const std::uint8_t* end = at + text.size();
    for (; end - at >= 8; at += 8) {
        const auto units = LoadLittle<std::uint64_t>(at);
        const std::uint64_t zeroWhereOne = (units & 0xF800 * lowest) ^ 0xD800 * lowest;
        if ((zeroWhereOne - lowest) & ~zeroWhereOne & 0x8000 * lowest) return true;
    }
    for (; at != end; at += 2)
        if ((at[1] & 0xF8) == 0xD8) return true;
    return false;
}

// Surrogates without their other half become U+FFFD; the length stays.
inline void ReplaceLoneSurrogates(std::span<char16_t> text) {
    auto is = [&](std::size_t i, char16_t kind) { return i < text.size() && (text[i] & 0xFC00) == kind; };
    for (std::size_t i = 0; i < text.size(); ++i) {
        if ((text[i] & 0xF800) != 0xD800) continue;
        if (is(i, 0xD800) && is(i + 1, 0xDC00))
            ++i;
        else
            text[i] = 0xFFFD;
    }
}

}  // namespace Velmora::Core::Serialization

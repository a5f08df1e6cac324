// Repairs invalid UTF-16, for both reading and writing.
#pragma once

#include <cstdint>
#include <span>

#include "base/Bytes.h"

namespace Velmora::Core::Serialization {

// Returns whether a text, given as its bytes, contains surrogates (halves of characters above U+FFFF). Almost
// every text has none and must be checked to its end, so this checks four UTF-16 units at a time.
inline bool HasSurrogates(std::span<const std::uint8_t> text) {
    constexpr std::uint64_t lowest = 0x0001000100010001;  // the lowest bit of each unit
    const std::uint8_t* unit = text.data();
    const std::uint8_t* end = unit + text.size();
    for (; end - unit >= 8; unit += 8) {
        const auto units = LoadLittle<std::uint64_t>(unit);
        // A surrogate becomes 0 here. The next line is the usual test for a 0 among the four units.
        const std::uint64_t zeroIfSurrogate = (units & 0xF800 * lowest) ^ 0xD800 * lowest;
        if ((zeroIfSurrogate - lowest) & ~zeroIfSurrogate & 0x8000 * lowest) return true;
    }
    for (; unit != end; unit += 2)
        if ((unit[1] & 0xF8) == 0xD8) return true;
    return false;
}

// Replaces each surrogate that lacks its other half by U+FFFD. The length does not change.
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

// What both directions of the codec do with UTF-16 that is not well-formed.
#pragma once

#include <span>

namespace Velmora::Core::Serialization {

// Surrogates without their other half become U+FFFD; the length stays.
inline void ReplaceLoneSurrogates(std::span<char16_t> text) {
    auto is = [&](std::size_t i, char16_t kind) { return i < text.size() && (text[i] & 0xFC00) == kind; };
    for (std::size_t i = 0; i < text.size(); ++i) {
        if ((text[i] & 0xF800) != 0xD800) [[likely]]
            continue;
        if (is(i, 0xD800) && is(i + 1, 0xDC00))
            ++i;
        else
            text[i] = 0xFFFD;
    }
}

}  // namespace Velmora::Core::Serialization

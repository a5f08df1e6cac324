/*
 * Cuts text into views, which are valid only as long as the caller's text, and reads whole numbers
 * strictly.
 */
#include "data/DataText.h"

#include <charconv>

#include "base/Text.h"

namespace Velmora::World {

std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        const std::size_t end = text.find(separator);
        // Empty parts are kept: "a,,b" gives three parts, and an empty text gives one.
        parts.push_back(text.substr(0, end));
        if (end == text.npos) return parts;
        text.remove_prefix(end + 1);
    }
}

std::optional<std::int64_t> ParseNumber(std::string_view text) {
    text = Trim(text);
    std::int64_t value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    // The number must fill the whole text, so "12x" gives nothing.
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

}  // namespace Velmora::World

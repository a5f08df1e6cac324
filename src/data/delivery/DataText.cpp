#include "data/delivery/DataText.h"

#include <charconv>

#include "base/Text.h"

namespace Velmora::World {

std::optional<std::int64_t> ParseNumber(std::string_view text) {
    text = Trim(text);
    std::int64_t value;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
    return value;
}

}  // namespace Velmora::World

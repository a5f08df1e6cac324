// Whole numbers in the texts of data servers and game data.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace Velmora::World {

// The whole text, but for white space around it, or nothing.
std::optional<std::int64_t> ParseNumber(std::string_view text);

}  // namespace Velmora::World

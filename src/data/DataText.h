// The plain texts of the data servers: lines, fields and whole numbers.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace Velmora::World {

std::vector<std::string_view> Split(std::string_view text, char separator);
// The whole text, but for white space around it, or nothing.
std::optional<std::int64_t> ParseNumber(std::string_view text);

}  // namespace Velmora::World

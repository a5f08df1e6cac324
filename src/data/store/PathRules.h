// Paths of game data: relative to the data root, "/" between the parts, compared exactly.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Velmora::World {

// Whether a path that came from outside stays below the folder it is joined to.
bool IsSafePath(std::string_view path);

// The pack group that keeps the file; none for a file that stays loose.
std::optional<std::string> PackGroup(std::string_view path);

}  // namespace Velmora::World

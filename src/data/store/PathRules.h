// Rules for the paths of game data. They are relative to the data root and have "/" between their parts.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace Velmora::World {

// Whether a path from a server or a file can be joined to a folder without leaving that folder.
bool IsSafePath(std::string_view path);

// The name of the pack that a file belongs to, such as "cars" or "field_kr". Returns nothing if the file must
// be a loose one.
std::optional<std::string> PackGroup(std::string_view path);

// Whether PackGroup returns this name for any path.
bool IsPackGroup(std::string_view name);

}  // namespace Velmora::World

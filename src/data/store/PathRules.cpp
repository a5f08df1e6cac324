/*
 * Works on the text of a path alone, without asking the disk. IsSafePath refuses paths that could
 * leave their folder, while PackGroup builds a pack name from the first one or two folders and
 * does not check for safety itself.
 */
#include "data/store/PathRules.h"

#include <algorithm>
#include <array>

namespace Velmora::World {

// Each of these folders has a pack of its own, with everything in it.
static constexpr std::array<std::string_view, 12> WholeFolders = {
    "cars", "decals", "effect", "glass", "lamps", "person", "plates", "tree", "ui", "ui4x", "wheels", "xref"};

bool IsSafePath(std::string_view path) {
    constexpr std::string_view separators = "/\\";
    if (path.empty() || path.front() == '/' || path.front() == '\\' || path.find('\0') != path.npos)
        return false;
    if (path.size() > 1 && path[1] == ':') return false;  // a drive
    // Compares whole parts, so "a/../b" is refused but "a..b" passes. After a separator at the
    // end, start equals the size, which substr still accepts.
    for (std::size_t start = 0; start <= path.size();) {
        const std::size_t end = std::min(path.find_first_of(separators, start), path.size());
        if (path.substr(start, end - start) == "..") return false;
        start = end + 1;
    }
    return true;
}

std::optional<std::string> PackGroup(std::string_view path) {
    const std::size_t slash = path.find('/');
    if (slash == path.npos || slash == 0) return std::nullopt;
    const std::string_view top = path.substr(0, slash);
    if (std::ranges::find(WholeFolders, top) != WholeFolders.end()) return std::string(top);
    // In "field/kr/a.kqt", slash is 5 and second is 8, so the area is "kr". A file directly in
    // "field" has no second slash and stays loose.
    const std::size_t second = path.find('/', slash + 1);
    if (top != "field" || second == path.npos) return std::nullopt;
    const std::string_view area = path.substr(slash + 1, second - slash - 1);
    if (area == "tex" && !path.ends_with(".kqt")) return std::nullopt;
    return "field_" + std::string(area);
}

bool IsPackGroup(std::string_view name) {
    return name.starts_with("field_") || std::ranges::find(WholeFolders, name) != WholeFolders.end();
}

}  // namespace Velmora::World

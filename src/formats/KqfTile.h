// The ground of the city in squares of 512 game units: where a tile lies, what it is called, and the surfaces
// that its file holds. Works on plain numbers, on any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

class KqfTile {
  public:
    static constexpr float Size = 512;

    // One surface, in game space. A texture whose name ends in "@" is cut out, as one with the flag is.
    struct Group {
        std::string Texture, Light;  // names without folder and ending
        bool Alpha = false;
        std::vector<Platform::Vec3> Positions;
        std::vector<Platform::Vec2> Uv, Uv2;
        std::vector<std::int32_t> Indices;  // unchecked
    };
    std::vector<Group> Groups;

    // None for a file of another kind; throws for a damaged one.
    static std::optional<KqfTile> Load(std::span<const std::uint8_t> data);

    static std::string Name(const std::string& area, int tx, int ty);
    static std::pair<int, int> TileOf(float gameX, float gameY);
};

}  // namespace Velmora::World

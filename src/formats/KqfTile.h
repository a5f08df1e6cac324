// Reads the surfaces of a city tile from a ".kqf" file, and computes the names and indices of tiles. The same
// surfaces can also be in a ".zvt" file (ZvtTile), which loads faster. Any thread may use this class.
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
    static constexpr float Size = 512;  // the length of a tile's side in game space

    // A surface with one texture, in game space.
    struct Group {
        std::string Texture, Light;  // the names of the texture and the light map, without folder and ending
        // Whether the texture has holes, as that of a fence. A texture name that ends in "@" means the same.
        bool Alpha = false;
        std::vector<Platform::Vec3> Positions;
        // Positions in the texture and in the light map; some files have them in the other order. (0, 0) is
        // the upper left corner of both.
        std::vector<Platform::Vec2> Uv, Uv2;
        // Three indices into Positions for each triangle. They may be out of range.
        std::vector<std::int32_t> Indices;
    };
    std::vector<Group> Groups;

    // Returns no value if the bytes are not a ".kqf" file. Throws if the file is damaged.
    static std::optional<KqfTile> Load(std::span<const std::uint8_t> data);

    // Returns the name that the files of a tile have, such as "kr_1000_1002".
    static std::string Name(const std::string& area, int tx, int ty);
    // Returns the indices of the tile that contains this position of game space.
    static std::pair<int, int> TileOf(float gameX, float gameY);
};

}  // namespace Velmora::World

// The map of a tile of the made-up city. All tiles are alike: two roads cross in the middle, and there are
// rows of houses around them. Coordinates and lengths are in metres, from the south-west corner of the tile.
#pragma once

#include <cmath>
#include <vector>

#include "formats/KqfTile.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

struct CityPlan {
    static constexpr float Size = World::KqfTile::Size;
    static constexpr float Middle = Size / 2;
    static constexpr float Block = 64;  // width of the square plot on which each house is
    // Distances from the middle of a road: the beginning of the pavement, the trees and lamps, the end of the
    // pavement.
    static constexpr float Kerb = 9, Row = 12, Paved = 14;
    static constexpr float Floor = 4;  // height of a storey, and distance from one window to the next

    struct House {
        Vec2 Middle;
        float Half, Height;  // half of the width, and the height
        int Kind;            // chooses the texture of the walls: 0 to 2
    };
    // Returns the house on the plot that contains a position. Its height is 0 if there is no house.
    static House HouseAt(float x, float y) {
        const Vec2 middle{(std::floor(x / Block) + 0.5f) * Block, (std::floor(y / Block) + 0.5f) * Block};
        if (std::abs(middle.X - Middle) < Block && std::abs(middle.Y - Middle) < Block)
            return {middle, 0, 0, 0};
        const auto random = [&middle](int seed) { return Noise(middle.X / Size, middle.Y / Size, seed); };
        return {middle, 12 + 2 * std::floor(2.9f * random(7)),
                Floor * std::round(3 + 12 * random(5) * random(5) * random(5)),
                static_cast<int>(2.99f * random(11))};
    }

    // Calls use(along, isNorthward) for positions on both roads, from `first` on and `distance` apart.
    // `along` is measured from the south on the road that leads north, and from the west on the one that
    // leads east.
    template <class F> static void AlongRoads(float first, float distance, F use) {
        for (float along = first; along < Size; along += distance)
            for (const bool isNorthward : {true, false}) use(along, isNorthward);
    }
};

}  // namespace Velmora::Demo

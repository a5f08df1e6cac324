// Where things stand on a tile of the made-up city. All tiles are alike: two roads cross in the middle, with
// houses in rows around them.
#pragma once

#include <cmath>
#include <vector>

#include "formats/KqfTile.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

struct CityPlan {
    static constexpr float Size = World::KqfTile::Size, Middle = Size / 2, Block = 64;
    // From the middle of a road: where the pavement begins, where trees and lamps stand, and where it ends.
    static constexpr float Kerb = 9, Row = 12, Paved = 14;
    static constexpr float Floor = 4;  // of a house, and the distance of its windows

    struct House {
        Vec2 Middle;
        float Half, Height;
        int Kind;  // 0 to 2
    };
    // On whose ground a place lies; without height for a green.
    static House HouseAt(float x, float y) {
        const Vec2 at{(std::floor(x / Block) + 0.5f) * Block, (std::floor(y / Block) + 0.5f) * Block};
        if (std::abs(at.X - Middle) < Block && std::abs(at.Y - Middle) < Block) return {at, 0, 0, 0};
        const auto chance = [&at](int seed) { return Noise(at.X / Size, at.Y / Size, seed); };
        return {at, 12 + 2 * std::floor(2.9f * chance(7)),
                Floor * std::round(3 + 12 * chance(5) * chance(5) * chance(5)),
                static_cast<int>(2.99f * chance(11))};
    }

    // A row of places along both roads, as far apart.
    template <class F> static void AlongRoads(float first, float distance, F use) {
        for (float along = first; along < Size; along += distance)
            for (const bool isNorthward : {true, false}) use(along, isNorthward);
    }
};

}  // namespace Velmora::Demo

// Writes the game data of a made-up city: streets, houses, trees and street lamps, the roads of the traffic,
// and a sky for each time of day.
#pragma once

#include <string>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::Demo {

// The tile in the middle of the city, counted from the tile at the origin of the map.
struct CityPlace {
    int East = 0, North = 0;
};

// Writes the files of the area "kr" into the root folder of the game data. The city has `radius` tiles on
// each side of the tile in its middle.
void WriteCity(const std::string& folder, int radius, CityPlace place = {});

// Returns the route on which traffic drives around a block, on the right side of the road, as points in game
// space. The last point is the first one again. Blocks lie between the crossroads of the tiles: the
// south-west corner of block (x, y) is the crossroads in the middle of the tile (x, y), counted from the
// tile at the origin of the map.
std::vector<Platform::Vec3> RouteAroundBlock(int x, int y);

}  // namespace Velmora::Demo

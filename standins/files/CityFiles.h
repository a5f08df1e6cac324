// A made-up city as files of the game data: streets and houses, trees, lamps and a sky, by day and by night.
#pragma once

#include <string>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::Demo {

// For the area "kr", so many tiles to each side of its middle.
void WriteCity(const std::string& folder, int radius);

// The way of the traffic round a block, on the right side of the road; it ends where it begins. The block
// (0, 0) lies north-east of the middle of its tile.
std::vector<Platform::Vec3> RouteAroundBlock(int x, int y);

}  // namespace Velmora::Demo

// A made-up city as files of the game data: streets and houses, trees, lamps and a sky.
#pragma once

#include <string>

namespace Velmora::Demo {

// For the area "kr", so many tiles to each side of its middle.
void WriteCity(const std::string& folder, int radius);

}  // namespace Velmora::Demo

// Game data of a made-up car with all that the game can do to one: paints, decals, glass, plates, wheels,
// doors that open, lamps and a driver.
#pragma once

#include <string>

#include "formats/KqModel.h"

namespace Velmora::Demo {

// The finest body, with all mounts; or a coarse one without any.
World::KqModel RoadsterBody(int lod);
World::KqModel Wheel();

// The car "roadster", 7 in the catalogue, into the root of the game data.
void WriteCars(const std::string& root);

}  // namespace Velmora::Demo

// The whole of the made-up game data.
#pragma once

#include <map>
#include <string>

#include "base/Bytes.h"
#include "standins/files/CarImages.h"

namespace Velmora::Demo {

using FileMap = std::map<std::string, ByteBuffer>;

// By paths below the root of the game data: the city with its traffic, cars, people, effects, sound, and the
// images of the car physics.
FileMap MadeUpGame(const CarImages& images);

}  // namespace Velmora::Demo

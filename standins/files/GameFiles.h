// The complete made-up game data, which the stand-in data server offers for download.
#pragma once

#include <map>
#include <string>

#include "base/Bytes.h"
#include "standins/files/CarImages.h"
#include "standins/files/CityFiles.h"

namespace Velmora::Demo {

using FileMap = std::map<std::string, ByteBuffer>;

// Returns the contents of all files, by their paths in the game data: the city with its traffic, cars,
// people, effects, sounds, and these images of the car physics.
FileMap MadeUpGame(const CarImages& images, CityPlace city = {});

}  // namespace Velmora::Demo

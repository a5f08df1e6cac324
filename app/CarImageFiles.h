// Reads the memory images of the PC game that the car physics need.
#pragma once

#include <string>

#include "standins/files/CarImages.h"

namespace Velmora::App {

// Returns the contents of world.bin, pages.bin and aibody.bin in this folder. Throws if one of them is
// missing, or if a car cannot drive with them.
Demo::CarImages ReadCarImages(const std::string& folder);

}  // namespace Velmora::App

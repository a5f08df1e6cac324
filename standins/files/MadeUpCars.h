// Writes the game data of a made-up car, with everything that the game can show on one: paints, decals,
// windows, a number plate, wheels, doors that open, a lamp and a driver.
#pragma once

#include <string>

#include "formats/KqModel.h"

namespace Velmora::Demo {

// Measures of the made-up car, in metres. Like the game's own cars, it has its nose at -y in game space,
// which is -z in engine space.
struct Roadster {
    static constexpr float WheelHeight = 0.33f;  // height of the axles above the ground
    static constexpr float PipeSize = 0.6f;      // scale of the exhaust pipes
    // A row of the paint atlas that shows the second paint, counted from the bottom.
    static constexpr int StripeRow = 299;
};

// Returns the body: with lod 0 the finest model, which has all mounts, or else a coarse one without any
// mounts.
World::KqModel RoadsterBody(int lod);
World::KqModel RoadsterWheel();

// Writes the car into the root folder of the game data. Its folder is "roadster", its id in the catalogue
// is 7.
void WriteCars(const std::string& root);
// Writes the same car as a baked traffic car (AiBakedCars). Call WriteCars first.
void WriteBakedTraffic(const std::string& root);

}  // namespace Velmora::Demo

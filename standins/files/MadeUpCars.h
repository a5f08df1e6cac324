// Game data of a made-up car with all that the game can do to one: paints, decals, glass, plates, wheels,
// doors that open, lamps and a driver.
#pragma once

#include <string>

#include "formats/KqModel.h"

namespace Velmora::Demo {

// As the game's own cars it looks along -y, which is -z in the engine's space.
struct Roadster {
    static constexpr float WheelHeight = 0.33f;  // of the axles above the ground
    static constexpr float PipeSize = 0.6f;
    static constexpr int StripeRow = 299;  // of the atlas, from below: in the second paint
};

// The finest body, with all mounts; or a coarse one without any.
World::KqModel RoadsterBody(int lod);
World::KqModel Wheel();

// The car "roadster", 7 in the catalogue, into the root of the game data.
void WriteCars(const std::string& root);
// And, after that, the same car ready-made for traffic.
void WriteTraffic(const std::string& root);

}  // namespace Velmora::Demo

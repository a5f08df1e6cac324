// Writes traffic cars that come ready-made, as the game's files hold them.
#pragma once

#include "car/paint/PaintAtlas.h"
#include "formats/KqModel.h"

namespace Velmora::Demo {

// One mesh for the body with its wheels, and one for the windows; near and far are the same.
ByteBuffer WriteBakedCar(const World::KqModel& body, const World::KqModel& wheel, const World::Pixels& atlas);

}  // namespace Velmora::Demo

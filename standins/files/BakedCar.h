// Writes the files of baked traffic cars: models that were prepared ahead of time, so that the renderer can
// draw many of them at once (AiBakedCars).
#pragma once

#include "car/paint/PaintAtlas.h"
#include "formats/KqModel.h"

namespace Velmora::Demo {

// Returns the bytes of an ".aib" file with one mesh for the body and its wheels, and one for the windows. The
// near and far meshes are the same. `atlas` is the texture of both meshes.
ByteBuffer WriteBakedCar(const World::KqModel& body, const World::KqModel& wheel, const World::Pixels& atlas);

}  // namespace Velmora::Demo

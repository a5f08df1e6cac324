// Writes the model files of cars.
#pragma once

#include "base/Bytes.h"
#include "formats/KqModel.h"

namespace Velmora::Demo {

// Returns the bytes of a ".0m" file. It does not contain the Index of a part: the reader numbers the parts of
// each slot in their order in the file. In `model`, the indices of a submesh count from its first vertex.
ByteBuffer WriteModel(const World::KqModel& model);

}  // namespace Velmora::Demo

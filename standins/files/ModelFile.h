// Writes car models as the game's files hold them.
#pragma once

#include "base/Bytes.h"
#include "formats/KqModel.h"

namespace Velmora::Demo {

// Parts are numbered within their slots, from 0. Indices count from the piece's first vertex.
ByteBuffer WriteModel(const World::KqModel& model);

}  // namespace Velmora::Demo

// Writes textures that stand ready for the graphics chip.
#pragma once

#include "base/Bytes.h"
#include "platform/assets/Bitmap.h"

namespace Velmora::Demo {

// In ASTC blocks of 4 x 4 pixels, each with two colours and two steps between them.
ByteBuffer WriteKqt(const Platform::Bitmap& picture);

}  // namespace Velmora::Demo

// Encodes images as ".kqt" files: compressed textures that the graphics chip can use without any conversion.
#pragma once

#include "base/Bytes.h"
#include "platform/assets/Bitmap.h"

namespace Velmora::Demo {

// Returns the content of the file. It consists of ASTC blocks of 4 x 4 pixels. Each block has two colours,
// and each pixel is one of them or one of two mixtures.
ByteBuffer EncodeKqt(const Platform::Bitmap& image);

}  // namespace Velmora::Demo

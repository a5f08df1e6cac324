// Images in main memory, and the conversion from and to PNG files. Any thread may use them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "platform/core/Math.h"

namespace Velmora::Platform {

// An image. Its pixels are stored row by row, beginning with the bottom row.
struct Bitmap {
    int Width = 0, Height = 0;
    std::vector<Colour32> Pixels;
};

// Returns no image if the file is damaged or not a PNG file.
std::optional<Bitmap> DecodePng(std::span<const std::uint8_t> file);
ByteBuffer EncodePng(const Bitmap& image);

}  // namespace Velmora::Platform

// Pixels in memory, and PNG files. Any thread may use them.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "platform/core/Math.h"

namespace Velmora::Platform {

// Row by row, the bottom row first.
struct Bitmap {
    int Width = 0, Height = 0;
    std::vector<Colour32> Pixels;
};

// None for what is no whole PNG file.
std::optional<Bitmap> DecodePng(std::span<const std::uint8_t> file);
ByteBuffer EncodePng(const Bitmap& picture);

}  // namespace Velmora::Platform

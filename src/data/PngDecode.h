// Decodes PNG files into bytes, for code that works with the pixels themselves. GameData::Png makes textures.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/Bytes.h"

namespace Velmora::World {

// Supports the same kinds of PNG files as Platform::PlainPng. Any thread may call these functions.
class PngDecode {
  public:
    struct Image {
        std::int32_t Width = 0, Height = 0;
        ByteBuffer Rgba;  // 4 bytes for each pixel, beginning with the bottom row
    };

    // Returns nothing if the file is damaged or of an unsupported kind.
    static std::optional<Image> Decode(std::span<const std::uint8_t> png);
    // Like Decode, but throws an exception for some kinds of damage, such as pixels that cannot be
    // decompressed.
    static std::optional<Image> DecodeOrThrow(std::span<const std::uint8_t> png);

    // Reads a big-endian number of 4 bytes.
    static std::int32_t Be(std::span<const std::uint8_t> bytes, std::size_t position);
};

}  // namespace Velmora::World

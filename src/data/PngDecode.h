// PNG files to RGBA pictures, on any thread. Takes what the game's pictures use: 8 bits a channel, palettes
// also of 1, 2 and 4 bits, no interlacing.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/Bytes.h"

namespace Velmora::World {

class PngDecode {
  public:
    struct Image {
        std::int32_t Width = 0, Height = 0;
        ByteBuffer Rgba;  // 4 bytes a pixel; the bottom row comes first
    };

    // Nothing for a damaged picture or one of another kind.
    static std::optional<Image> Decode(std::span<const std::uint8_t> png);
    // The same, but throws for what only shows while decoding.
    static std::optional<Image> DecodeOrThrow(std::span<const std::uint8_t> png);

    static std::int32_t Be(std::span<const std::uint8_t> bytes, std::size_t position);
};

}  // namespace Velmora::World

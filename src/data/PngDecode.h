// PNG files to bytes, on any thread, for game logics and for who paints in the bytes. It takes just what
// PlainPng does; textures are made by Platform::DecodePng, which takes every kind.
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

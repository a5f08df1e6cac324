// A decoder for the kind of PNG files that the game uses, twice as fast as libpng. It supports 8 bits for
// each channel, palettes with 1, 2, 4 or 8 bits for each pixel, and no interlacing. Any thread may use it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/Bytes.h"

namespace Velmora::Platform {

class PlainPng {
  public:
    // Returns nothing if the file is of another kind or obviously damaged. Throws for some kinds of damage,
    // and if the image would need 2 GB or more. The file must stay in memory until Decode has returned.
    static std::optional<PlainPng> Open(std::span<const std::uint8_t> file);

    int Width() const { return _width; }
    int Height() const { return _height; }
    // Whether the file declares that pixels of one colour are transparent. Decode ignores this: the pixels
    // are opaque.
    bool HasTransparentColour() const;

    enum class CheckSum { Ignored, Compared };
    // Writes 4 bytes for each pixel, beginning with the bottom row; `rgba` must have exactly the right size.
    // If the data is damaged, returns false, or throws an InvalidDataException if it cannot be decompressed.
    bool Decode(std::span<std::uint8_t> rgba, CheckSum checkSum) const;

    // Reads a big-endian number, as PNG files use them.
    static std::int32_t ReadInt32(std::span<const std::uint8_t> bytes, std::size_t position);

  private:
    PlainPng() = default;
    std::size_t RowLength() const;     // the bytes of one row
    std::size_t FilteredSize() const;  // the size of the decompressed data

    std::int32_t _width = 0, _height = 0;
    int _depth = 0, _colour = 0;  // bits for each channel or palette index, and the ColourType
    std::span<const std::uint8_t> _palette, _transparency;
    ByteBuffer _compressed;
};

}  // namespace Velmora::Platform

// PNG files of the kind that the game's pictures are, decoded in half the time that libpng takes: 8 bits a
// channel, palettes also of 1, 2 and 4 bits, no interlacing. For any thread.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "base/Bytes.h"

namespace Velmora::Platform {

class PlainPng {
  public:
    // None for a file of another kind and for most damaged ones; throws for a header that is cut short and
    // for pictures of 2 GB. The file has to stay until the picture is decoded.
    static std::optional<PlainPng> Open(std::span<const std::uint8_t> file);

    int Width() const { return _width; }
    int Height() const { return _height; }
    // The file names a colour that stands for nothing there; here it stays as it is.
    bool HasTransparentColour() const;

    enum class CheckSum { Ignored, Compared };
    // Into 4 bytes a pixel, the bottom row first. False for damaged data; throws an InvalidDataException
    // where the damage shows only as it is unpacked.
    bool Decode(std::span<std::uint8_t> rgba, CheckSum checkSum) const;

    // The signed number that stands there in four bytes, as everywhere in these files.
    static std::int32_t ReadInt32(std::span<const std::uint8_t> bytes, std::size_t position);

  private:
    PlainPng() = default;
    std::size_t RowLength() const;
    std::size_t FilteredSize() const;

    std::int32_t _width = 0, _height = 0;
    int _depth = 0, _colour = 0;
    std::span<const std::uint8_t> _palette, _transparency;
    ByteBuffer _compressed;
};

}  // namespace Velmora::Platform

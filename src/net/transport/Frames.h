// How a message stands on the wire: a length word, the body, and in a keyed frame a checksum. A key of 0
// stands for plain frames; any other steps with each frame.
#pragma once

#include <cstdint>
#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Core::Net {

class Frames {
  public:
    static constexpr std::int32_t MaxLength = 1048576;
    static constexpr std::size_t HeaderSize = 4;

    // Replaces what `frame` holds.
    static void Write(const Packets::Packet& message, std::uint32_t& key, Packets::PacketWriter& frame);

    // How many bytes follow the length word; fails when no frame has such a length.
    static std::uint32_t LengthOf(std::span<const std::uint8_t> header, std::uint32_t key);
    // The body in what follows the length word, unscrambled in place; fails when the checksum is wrong.
    static std::span<const std::uint8_t> Open(std::span<std::uint8_t> content, std::uint32_t& key);
};

}  // namespace Velmora::Core::Net

// How a message stands in a datagram of the relay that carries car states between players:
//
//     u32 key in the clear | scrambled: u32 sender, u32 sender, u8 0, class id and fields | u32 checksum
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Core::Net {

class Datagrams {
  public:
    static constexpr std::size_t UdpHeaderSize = 9;  // sender to zero byte
    static constexpr std::size_t MinLength = 4 + UdpHeaderSize + 4 + 4;

    // Replaces what `datagram` holds. Each datagram has a key of its own.
    static void Write(const Packets::Packet& message, std::uint32_t sender, Packets::PacketWriter& datagram);

    struct Content {
        std::uint32_t Sender;
        std::span<const std::uint8_t> Body;
    };
    // Unscrambles in place; none when the datagram is too short or its checksum is wrong.
    static std::optional<Content> Open(std::span<std::uint8_t> datagram);
};

}  // namespace Velmora::Core::Net

// The datagrams in which the relay carries messages, mostly car states, between players:
//
//     u32 key | encrypted: u32 sender, u32 sender, u8 0, class id and fields | u32 checksum
//
// The client writes its account id as the sender.
#pragma once

#include <cstdint>
#include <optional>
#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Core::Net {

class Datagrams {
  public:
    static constexpr std::size_t UdpHeaderSize = 9;  // twice the sender, and a byte that is always 0
    static constexpr std::size_t MinLength = 4 + UdpHeaderSize + 4 + 4;  // key, header, class id, checksum

    // Writes the message into `datagram`, whose old content is lost. Each datagram gets a random key.
    static void Write(const Packets::Packet& message, std::uint32_t sender, Packets::PacketWriter& datagram);

    struct Content {
        std::uint32_t Sender;
        std::span<const std::uint8_t> Body;  // class id and fields; a view into the datagram
    };
    // Decrypts the datagram in place. Returns nothing if it is too short or its checksum is wrong.
    static std::optional<Content> Decrypt(std::span<std::uint8_t> datagram);
};

}  // namespace Velmora::Core::Net

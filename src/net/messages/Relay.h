// Messages of the UDP relay, which passes car states on between players.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The game server assigns a slot of the relay to the client.
struct MobileUdp : PacketOf<MobileUdp> {
    PACKET(MobileUdp)

    std::uint32_t Port = 0;  // a UDP port of the game server
    std::uint32_t Token = 0;
};

// The client sends this request every second, so that the slot stays open.
struct PqUdpEcho : PacketOf<PqUdpEcho> {
    PACKET(PqUdpEcho)

    std::uint32_t F10 = 0;  // account id
    std::uint32_t F14 = 0;  // MobileUdp::Token
};

// The reply to PqUdpEcho. It shows that the relay can be used.
struct PrUdpEcho : PacketOf<PrUdpEcho> {
    PACKET(PrUdpEcho)

    std::uint32_t F10 = 0;
};

}  // namespace Velmora::Protocol::GameServer

// The UDP relay that carries car states: its slot, and the echo that keeps it open.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

struct MobileUdp : PacketOf<MobileUdp> {
    PACKET(MobileUdp)

    std::uint32_t Port = 0;  // at the game server's address
    std::uint32_t Token = 0;
};

struct PqUdpEcho : PacketOf<PqUdpEcho> {
    PACKET(PqUdpEcho)

    std::uint32_t F10 = 0;  // account id
    std::uint32_t F14 = 0;  // token
};

struct PrUdpEcho : PacketOf<PrUdpEcho> {
    PACKET(PrUdpEcho)

    std::uint32_t F10 = 0;
};

}  // namespace Velmora::Protocol::GameServer

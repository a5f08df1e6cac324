// Notices about other players' connections: which players joined, changed or left.
#pragma once

#include <optional>
#include <utility>
#include <vector>

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The network addresses of another player. The client does not connect to them.
struct PeerAddress {
    template <class C> void Each(C& c) { c(NetId, PublicIp, PrivateIp, PublicPort, PrivatePort); }
    std::string ToString() const;
    bool operator==(const PeerAddress&) const = default;

    std::uint32_t NetId = 0;
    std::uint32_t PublicIp = 0;
    std::uint32_t PrivateIp = 0;
    std::uint16_t PublicPort = 0;
    std::uint16_t PrivatePort = 0;
};

// These players have joined.
struct PcAddPeer : NamedPacket<PcAddPeer> {
    PACKET_NAME(PcAddPeer)

    std::string ToString() const override;
    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    // Players with the data of their cars, if it is known. The data begins with its own 32-bit length.
    std::vector<std::pair<PeerAddress, std::optional<ByteBuffer>>> Peers;
};

// These players have left.
struct PcDelPeer : PacketOf<PcDelPeer> {
    PACKET(PcDelPeer)
    std::string ToString() const override;

    Elements<std::uint32_t> NetIds;
};

// The state of these players has changed.
struct PcUpdatePeer : PacketOf<PcUpdatePeer> {
    PACKET(PcUpdatePeer)
    std::string ToString() const override;

    Elements<std::uint32_t> NetIds;
};

}  // namespace Velmora::Protocol::GameServer

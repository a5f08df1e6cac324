/*
 * Converts the notices about players to and from packets and to short log texts. PcAddPeer has
 * hand-written code because its car data follows the whole address list, while the other two are
 * plain lists of ids.
 */
#include "net/messages/Peers.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

namespace Velmora::Protocol::GameServer {

std::string PeerAddress::ToString() const {
    return fmt::format(
        "PeerAddress {{ NetId = {}, PublicIp = {}, PrivateIp = {}, PublicPort = {}, PrivatePort = {} }}",
        NetId, PublicIp, PrivateIp, PublicPort, PrivatePort);
}

std::string PcAddPeer::ToString() const {
    std::vector<std::string> texts;
    for (const auto& [address, car] : Peers)
        texts.push_back(fmt::format("{}{}", address.NetId, car ? "+car" : ""));
    return fmt::format("PcAddPeer({})", fmt::join(texts, ", "));
}

// The message contains all addresses first, and then, for each player, a flag and the car data if the flag is
// set.
void PcAddPeer::Write(PacketWriter& writer) const {
    FieldWriter c(writer);
    c(static_cast<std::uint32_t>(Peers.size()));
    for (const auto& peer : Peers) c(peer.first);
    for (const auto& peer : Peers) {
        // The flag is sent for every player, since Read expects one per address, in the same
        // order.
        c(peer.second.has_value());
        // No length is written here, because the stored data already begins with it.
        if (peer.second) writer.Bytes(*peer.second);
    }
}

void PcAddPeer::Read(PacketReader& reader) {
    Elements<PeerAddress> addresses;
    // Takes the count and all addresses at once; the flags and car data follow.
    FieldReader{reader}(addresses);
    Peers.clear();
    for (const PeerAddress& address : addresses) {
        auto& car = Peers.emplace_back(address, std::nullopt).second;
        if (!reader.Bool()) continue;
        PacketReader block = reader;  // the stored data includes the length in front of it
        reader.Take(reader.I32());
        // The copy still stands before the length, and the reader now stands behind the data. For
        // a length of 10 the difference is 14, so the 4 length bytes are kept and Write can send
        // the block unchanged.
        car = block.Bytes(reader.Position() - block.Position());
    }
}

template <class C> void PcDelPeer::Each(C& c) { c(NetIds); }
PACKET_CODE(PcDelPeer)

std::string PcDelPeer::ToString() const { return fmt::format("PcDelPeer({})", fmt::join(NetIds, ", ")); }

template <class C> void PcUpdatePeer::Each(C& c) { c(NetIds); }
PACKET_CODE(PcUpdatePeer)

std::string PcUpdatePeer::ToString() const {
    return fmt::format("PcUpdatePeer({})", fmt::join(NetIds, ", "));
}

}  // namespace Velmora::Protocol::GameServer

/*
 * Packs one message into a datagram and unpacks it again. Each datagram carries its own key in its
 * first four bytes, so no state is kept between calls and datagrams can be read in any order.
 */
#include "net/transport/Datagrams.h"

#include "base/Random.h"
#include "net/codec/PacketRegistry.h"
#include "net/transport/PacketCipher.h"

namespace Velmora::Core::Net {

void Datagrams::Write(const Packets::Packet& message, std::uint32_t sender, Packets::PacketWriter& datagram) {
    // The lowest bit is set, so the key is never 0.
    const std::uint32_t key = static_cast<std::uint32_t>(Random::Next()) | 1;
    datagram.Clear();
    datagram.U32(key);
    datagram.U32(sender);
    datagram.U32(sender);
    datagram.U8(0);
    Packets::PacketRegistry::Serialize(message, datagram);
    // Leaves out the key, which the receiver must read before it can decrypt.
    const std::uint32_t checksum = PacketCipher::Encrypt(datagram.Written().subspan(4), key);
    datagram.U32(key ^ checksum ^ PacketCipher::UdpTrailerMask);
}

std::optional<Datagrams::Content> Datagrams::Decrypt(std::span<std::uint8_t> datagram) {
    // The minimum of 21 bytes leaves 13 in inner: header and class id.
    if (datagram.size() < MinLength) return std::nullopt;
    const auto key = LoadLittle<std::uint32_t>(datagram.data());
    const auto trailer = LoadLittle<std::uint32_t>(&datagram[datagram.size() - 4]);
    const auto inner = datagram.subspan(4, datagram.size() - 8);
    if ((key ^ PacketCipher::Decrypt(inner, key) ^ trailer) != PacketCipher::UdpTrailerMask)
        return std::nullopt;
    return Content{LoadLittle<std::uint32_t>(inner.data()), inner.subspan(UdpHeaderSize)};
}

}  // namespace Velmora::Core::Net

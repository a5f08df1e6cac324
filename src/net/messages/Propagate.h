// PcPropagate, a message that contains another complete message.
#pragma once

#include "net/codec/Fields.h"

namespace Velmora::Protocol::GameServer {

// The form in which the inner message is sent: a header, and the bytes of the message. The header consists of
// the letter S, a zero byte and a 32-bit checksum.
class PackedStream {
  public:
    static constexpr std::size_t HeaderSize = 6;
    static constexpr std::uint8_t Mark = 'S';

    // Returns the bytes of the inner message with the header in front of them.
    static ByteBuffer Wrap(std::span<const std::uint8_t> payload);
    // Like the well-known Adler-32, except that both sums start at 0.
    static std::uint32_t Adler32(std::span<const std::uint8_t> bytes);
};

struct PcPropagate : NamedPacket<PcPropagate> {
    PACKET_NAME(PcPropagate)

    void Write(PacketWriter& writer) const override;
    void Read(PacketReader& reader) override;

    std::uint8_t F10 = 0;
    std::uint32_t F14 = 0;
    std::uint8_t F18 = 0;
    std::uint32_t F1C = 0;
    Object Inner;
};

}  // namespace Velmora::Protocol::GameServer

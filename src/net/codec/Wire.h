// The three field forms of the protocol that need more than the plain codec: Latin-1 texts, embedded objects
// and the counts of lists.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

using Core::Packets::Packet;
using Core::Serialization::PacketReader;
using Core::Serialization::PacketWriter;

// ISO-8859-1; characters above U+00FF become "?".
class Latin1Text {
  public:
    static std::u16string Decode(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
    static std::uint8_t Encode(char16_t unit) { return unit > 0xFF ? '?' : static_cast<std::uint8_t>(unit); }
};

class Wire {
  public:
    static std::u16string AStr(PacketReader& reader);
    static void AStr(PacketWriter& writer, std::u16string_view text);

    // Its class decides how many bytes an object takes.
    static std::shared_ptr<Packet> Obj(PacketReader& reader);
    static void Obj(PacketWriter& writer, const Packet& message);

    // Width 1, 2 or 4; writing a count that is too large writes its low bytes.
    static std::int32_t Count(PacketReader& reader, int width);
    static void Count(PacketWriter& writer, int width, std::int32_t count);
};

}  // namespace Velmora::Protocol::GameServer

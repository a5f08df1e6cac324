// Reads and writes three kinds of fields that PacketReader and PacketWriter do not know: Latin-1 texts,
// embedded messages, and the counts of lists.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "net/codec/Packet.h"

namespace Velmora::Protocol::GameServer {

using Core::Packets::Packet;
using Core::Serialization::PacketReader;
using Core::Serialization::PacketWriter;

// Converts between Latin-1 (ISO-8859-1) and UTF-16. Characters above U+00FF become "?".
class Latin1Text {
  public:
    static std::u16string Decode(std::span<const std::uint8_t> bytes) { return {bytes.begin(), bytes.end()}; }
    static std::uint8_t Encode(char16_t unit) { return unit > 0xFF ? '?' : static_cast<std::uint8_t>(unit); }
};

class Wire {
  public:
    // Read and write a Latin-1 text with the 32-bit count of its characters in front of it.
    static std::u16string AStr(PacketReader& reader);
    static void AStr(PacketWriter& writer, std::u16string_view text);

    // Read and write an embedded message: its class id, and then its fields.
    static std::shared_ptr<Packet> Obj(PacketReader& reader);
    static void Obj(PacketWriter& writer, const Packet& message);

    // Read and write the count of a list, as an integer of `width` bytes: 1, 2 or 4. Writing keeps only the
    // lowest bytes of a count that is too large.
    static std::int32_t Count(PacketReader& reader, int width);
    static void Count(PacketWriter& writer, int width, std::int32_t count);
};

}  // namespace Velmora::Protocol::GameServer

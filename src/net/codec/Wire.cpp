/*
 * Handles fields whose size or class is known only from a number in front of them. Embedded
 * messages use the registry in both directions, with one NestingGuard for each level that is read.
 */
#include "net/codec/Wire.h"

#include <fmt/format.h>

#include "net/codec/PacketRegistry.h"

namespace Velmora::Protocol::GameServer {

using Core::Packets::NestingGuard;
using Core::Packets::PacketRegistry;
using Core::Packets::RawPacket;
using Core::Serialization::PacketFormatException;

std::u16string Wire::AStr(PacketReader& reader) {
    const std::uint32_t count = reader.U32();
    if (count > static_cast<std::uint32_t>(reader.Remaining()))
        throw PacketFormatException(fmt::format("astr of {} bytes exceeds packet", count));
    return Latin1Text::Decode(reader.Take(static_cast<std::int32_t>(count)));
}

void Wire::AStr(PacketWriter& writer, std::u16string_view text) {
    writer.U32(static_cast<std::uint32_t>(text.size()));
    std::ranges::transform(text, writer.Grow(static_cast<std::int32_t>(text.size())).begin(),
                           Latin1Text::Encode);
}

std::shared_ptr<Packet> Wire::Obj(PacketReader& reader) {
    const NestingGuard guard;
    const std::uint32_t id = reader.U32();
    const Core::Packets::PacketClass* type = PacketRegistry::Find(id);
    // A RawPacket cannot stand in here as it does in PacketRegistry::Create: an embedded message
    // has no length, so a RawPacket would swallow the fields that follow it.
    if (!type || type->IsLocal)
        throw PacketFormatException(fmt::format("embedded object of unknown class 0x{:08x}", id));
    auto message = type->Create();
    message->Read(reader);
    return message;
}

void Wire::Obj(PacketWriter& writer, const Packet& message) { PacketRegistry::Serialize(message, writer); }

std::int32_t Wire::Count(PacketReader& reader, int width) {
    const std::uint32_t count = width == 1 ? reader.U8() : width == 2 ? reader.U16() : reader.U32();
    // Relies on each element taking at least one byte: with 10 bytes left, a count of 11 cannot be
    // real. This also limits what a caller may reserve for the list.
    if (count > static_cast<std::uint32_t>(reader.Remaining()))
        throw PacketFormatException(fmt::format("list of {} elements exceeds packet", count));
    return static_cast<std::int32_t>(count);
}

void Wire::Count(PacketWriter& writer, int width, std::int32_t count) {
    if (width == 1)
        writer.U8(static_cast<std::uint8_t>(count));
    else if (width == 2)
        writer.U16(static_cast<std::uint16_t>(count));
    else
        writer.U32(static_cast<std::uint32_t>(count));
}

}  // namespace Velmora::Protocol::GameServer

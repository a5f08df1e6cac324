/*
 * Packs a complete message into another one and unpacks it again. Write serializes the inner
 * message, puts the PackedStream header in front and sends the result as a blob; Read reverses
 * these steps.
 */
#include "net/messages/Propagate.h"

#include <fmt/format.h>

#include "net/codec/PacketRegistry.h"

namespace Velmora::Protocol::GameServer {

using Core::Packets::PacketRegistry;

// For the bytes 1 and 2, a becomes 1 and then 3, b becomes 1 and then 4, and the result is
// 0x00040003.
std::uint32_t PackedStream::Adler32(std::span<const std::uint8_t> bytes) {
    std::uint32_t a = 0, b = 0;
    for (const std::uint8_t byte : bytes) {
        a = (a + byte) % 65521;
        b = (b + a) % 65521;
    }
    return a | b << 16;
}

ByteBuffer PackedStream::Wrap(std::span<const std::uint8_t> payload) {
    ByteBuffer wrapped(HeaderSize + payload.size());
    wrapped[0] = Mark;
    // The checksum fills bytes 2 to 5 and covers the payload only, not the header.
    StoreLittle(&wrapped[2], Adler32(payload));
    std::ranges::copy(payload, wrapped.begin() + HeaderSize);
    return wrapped;
}

void PcPropagate::Write(PacketWriter& writer) const {
    if (!Inner) throw InvalidOperationException("PcPropagate.Inner is required");
    FieldWriter{writer}(F10, F14, F18, F1C);
    writer.Blob(PackedStream::Wrap(PacketRegistry::Serialize(*Inner)));
}

// Also accepts an inner message with a wrong checksum, or without the header of PackedStream.
void PcPropagate::Read(PacketReader& reader) {
    std::uint32_t size;
    FieldReader{reader}(F10, F14, F18, F1C, size);
    // Compared as unsigned, so a huge size is rejected before the cast below could make it
    // negative.
    if (size > static_cast<std::uint32_t>(reader.Remaining()))
        throw Core::Serialization::PacketFormatException(
            fmt::format("blob of {} bytes exceeds packet", size));
    auto inner = reader.Take(static_cast<std::int32_t>(size));
    // The length is tested first, so an empty blob is never indexed.
    if (inner.size() >= PackedStream::HeaderSize && inner[0] == PackedStream::Mark)
        inner = inner.subspan(PackedStream::HeaderSize);
    Inner = PacketRegistry::Deserialize(inner);
}

}  // namespace Velmora::Protocol::GameServer

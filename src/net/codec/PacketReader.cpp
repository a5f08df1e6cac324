/*
 * Holds the slower paths of the reader: the failure message, and the two fields that carry their
 * own 32-bit length. Both compare that length with the remaining bytes before they allocate, so a
 * false length costs no memory.
 */
#include "net/codec/PacketReader.h"

#include <fmt/format.h>

#include "net/codec/Utf16.h"

namespace Velmora::Core::Serialization {

void PacketReader::FailTooShort(std::int32_t count) const {
    throw PacketFormatException(fmt::format("need {} bytes at {}, have {}", count, _position, Remaining()));
}

ByteBuffer PacketReader::Blob() {
    const std::uint32_t count = U32();
    if (count > static_cast<std::uint32_t>(Remaining()))
        throw PacketFormatException(fmt::format("blob of {} bytes exceeds packet", count));
    return Bytes(static_cast<std::int32_t>(count));
}

void PacketReader::WString(std::u16string& text) {
    const std::uint32_t count = U32();
    // Halves the remaining bytes instead of doubling the count, because 2 * count could wrap
    // around: 0x80000001 would become 2.
    if (count > static_cast<std::uint32_t>(Remaining()) / 2)
        throw PacketFormatException(fmt::format("string of {} chars exceeds packet", count));
    const auto units = Take(static_cast<std::int32_t>(2 * count));
    text.resize(count);
    std::memcpy(text.data(), units.data(), units.size());
    if (HasSurrogates(units)) ReplaceLoneSurrogates(text);
}

}  // namespace Velmora::Core::Serialization

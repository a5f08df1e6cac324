#include "net/codec/PacketReader.h"

#include <fmt/format.h>

#include "net/codec/Utf16.h"

namespace Velmora::Core::Serialization {

void PacketReader::FailTake(std::int32_t count) const {
    throw PacketFormatException(fmt::format("need {} bytes at {}, have {}", count, _position, Remaining()));
}

ByteBuffer PacketReader::Blob() {
    const std::uint32_t count = U32();
    if (count > static_cast<std::uint32_t>(Remaining()))
        throw PacketFormatException(fmt::format("blob of {} bytes exceeds packet", count));
    return Bytes(static_cast<std::int32_t>(count));
}

std::u16string PacketReader::WString() {
    const std::uint32_t count = U32();
    if (count > static_cast<std::uint32_t>(Remaining()) / 2)
        throw PacketFormatException(fmt::format("string of {} chars exceeds packet", count));
    std::u16string text(count, u'\0');
    if (count) std::memcpy(text.data(), Take(static_cast<std::int32_t>(2 * count)).data(), 2 * count);
    ReplaceLoneSurrogates(text);
    return text;
}

}  // namespace Velmora::Core::Serialization

/*
 * Builds and opens the network frames of a connection. Sender and receiver each advance their key
 * once per encrypted frame, so frames must be read in the order they were written, with none left
 * out. For each frame, LengthOf comes first and leaves the key unchanged, because DecryptBody
 * still needs it.
 */
#include "net/transport/Frames.h"

#include <fmt/format.h>

#include "net/codec/PacketRegistry.h"
#include "net/transport/PacketCipher.h"

namespace Velmora::Core::Net {

using Serialization::PacketFormatException;

void Frames::Write(const Packets::Packet& message, std::uint32_t& key, Packets::PacketWriter& frame) {
    frame.Clear();
    // Reserves the header, because the length is known only at the end.
    frame.U32(0);
    Packets::PacketRegistry::Serialize(message, frame);
    if (key) {
        const std::uint32_t checksum = PacketCipher::Encrypt(frame.Written().subspan(HeaderSize), key);
        frame.U32(checksum ^ key ^ PacketCipher::TrailerMask);
    }
    std::uint32_t length = static_cast<std::uint32_t>(frame.Written().size() - HeaderSize);
    if (key) {
        // The receiver unmasks the length with the key of the body, so the key advances only
        // afterwards.
        length ^= key ^ PacketCipher::LengthMask;
        key = PacketCipher::Advance(key);
    }
    StoreLittle(frame.Written().data(), length);
}

std::uint32_t Frames::LengthOf(std::span<const std::uint8_t> header, std::uint32_t key) {
    auto length = LoadLittle<std::uint32_t>(header.data());
    if (key) length ^= key ^ PacketCipher::LengthMask;
    // The minimum of 4 also keeps the subtraction in DecryptBody from wrapping around.
    if (length < 4 || length > static_cast<std::uint32_t>(MaxLength))
        throw PacketFormatException(fmt::format("bad frame length {}", length));
    return length;
}

std::span<const std::uint8_t> Frames::DecryptBody(std::span<std::uint8_t> content, std::uint32_t& key) {
    if (!key) return content;
    const auto body = content.first(content.size() - 4);
    const auto trailer = LoadLittle<std::uint32_t>(&content[body.size()]);
    if ((PacketCipher::Decrypt(body, key) ^ key ^ trailer) != PacketCipher::TrailerMask)
        throw PacketFormatException("packet wrap checksum mismatch");
    key = PacketCipher::Advance(key);
    return body;
}

}  // namespace Velmora::Core::Net

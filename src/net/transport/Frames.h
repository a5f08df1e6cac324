// Network frames, the form in which a connection sends messages:
//
//     plain:      u32 length | class id and fields
//     encrypted:  u32 length | class id and fields | u32 checksum
//
// The length counts everything after it. An encrypted frame also hides its length. A key of 0 means that
// frames are plain; every other key changes after each frame.
#pragma once

#include <cstdint>
#include <span>

#include "net/codec/Packet.h"

namespace Velmora::Core::Net {

class Frames {
  public:
    static constexpr std::int32_t MaxLength = 1048576;  // bytes after the header
    static constexpr std::size_t HeaderSize = 4;        // the length word

    // Writes the message into `frame`, whose old content is lost, and advances the key.
    static void Write(const Packets::Packet& message, std::uint32_t& key, Packets::PacketWriter& frame);

    // Returns the number of bytes that follow the header. Throws a PacketFormatException if the length is
    // impossible.
    static std::uint32_t LengthOf(std::span<const std::uint8_t> header, std::uint32_t key);
    // Decrypts the bytes after the header in place, advances the key, and returns the message without the
    // checksum. Throws a PacketFormatException if the checksum is wrong.
    static std::span<const std::uint8_t> DecryptBody(std::span<std::uint8_t> content, std::uint32_t& key);
};

}  // namespace Velmora::Core::Net

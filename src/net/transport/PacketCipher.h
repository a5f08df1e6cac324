// Encrypts network frames and relay datagrams, and calculates their keys. The cipher is a simple XOR: it
// keeps the protocol compatible, but does not keep secrets.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>

namespace Velmora::Core::Net {

class PacketCipher {
  public:
    // The client and all servers must use the same values. If your servers have others, replace them here.
    static constexpr std::uint32_t LengthMask = 0x5C1D93A7;
    static constexpr std::uint32_t TrailerMask = 0x8E42F06B;
    static constexpr std::uint32_t UdpTrailerMask = 0x37B9D815;
    static constexpr std::uint32_t KeyStep = 0x6A09E667;
    static constexpr std::uint32_t HandshakeMask = 0xC3A5C85D;
    static constexpr std::array<std::uint32_t, 4> Salt = {0x243F6A88, 0x9B05688C, 0x510E527F, 0xD1B54A35};

    // Encrypt and Decrypt change the data in place. They return the checksum of the plain bytes, which does
    // not depend on the key.
    static std::uint32_t Encrypt(std::span<std::uint8_t> data, std::uint32_t key) {
        return Transform(data, key, true);
    }
    static std::uint32_t Decrypt(std::span<std::uint8_t> data, std::uint32_t key) {
        return Transform(data, key, false);
    }
    // Does the work of Encrypt and Decrypt.
    static std::uint32_t Transform(std::span<std::uint8_t> data, std::uint32_t key, bool encrypt);

    // Returns the key of the next network frame. It is never 0, because 0 means "not encrypted".
    static std::uint32_t Advance(std::uint32_t key);
    // Returns the key of a new connection, from the fields of the PcFirstAccept with which the server begins.
    static std::uint32_t KeyFromFirstAccept(std::uint64_t v1, std::uint64_t v2, std::uint8_t shift);

    // The key that a server makes for a new connection, and the fields of the PcFirstAccept that carry it.
    struct FirstAccept {
        std::uint32_t Key;
        std::uint64_t V1, V2;
        std::uint8_t Shift;
    };
    // Makes a random key. `random` must return numbers from 0 to 2^31 - 1.
    static FirstAccept MakeFirstAccept(const std::function<std::int32_t()>& random);
    // Hides `secret` among the bits of `noise`, starting at bit 32 - shift. `shift` is from 0 to 31.
    static std::uint64_t Embed(std::uint32_t noise, std::uint32_t secret, std::uint8_t shift);
};

}  // namespace Velmora::Core::Net

// Scrambles frames and relay datagrams, and steps and derives their keys.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>

namespace Velmora::Core::Net {

class PacketCipher {
  public:
    // Every party of the protocol uses the same values; a server operator replaces them here.
    static constexpr std::uint32_t LengthMask = 0x5C1D93A7;
    static constexpr std::uint32_t TrailerMask = 0x8E42F06B;
    static constexpr std::uint32_t UdpTrailerMask = 0x37B9D815;
    static constexpr std::uint32_t KeyStep = 0x6A09E667;
    static constexpr std::uint32_t HandshakeMask = 0xC3A5C85D;
    static constexpr std::array<std::uint32_t, 4> Salt = {0x243F6A88, 0x9B05688C, 0x510E527F, 0xD1B54A35};

    // In place; both give the checksum of the plain bytes, which does not depend on the key.
    static std::uint32_t Encrypt(std::span<std::uint8_t> data, std::uint32_t key) {
        return Transform(data, key, true);
    }
    static std::uint32_t Decrypt(std::span<std::uint8_t> data, std::uint32_t key) {
        return Transform(data, key, false);
    }
    static std::uint32_t Transform(std::span<std::uint8_t> data, std::uint32_t key, bool encrypt);

    // The key of the next frame; never 0, which stands for plain frames.
    static std::uint32_t Advance(std::uint32_t key);
    static std::uint32_t KeyFromFirstAccept(std::uint64_t v1, std::uint64_t v2, std::uint8_t shift);

    // The server's side of the key exchange.
    struct FirstAccept {
        std::uint32_t Key;
        std::uint64_t V1, V2;
        std::uint8_t Shift;
    };
    // `random` gives numbers from 0 to below 2^31.
    static FirstAccept MakeFirstAccept(const std::function<std::int32_t()>& random);
    static std::uint64_t Embed(std::uint32_t noise, std::uint32_t secret, std::uint8_t shift);
};

}  // namespace Velmora::Core::Net

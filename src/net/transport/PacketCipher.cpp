#include "net/transport/PacketCipher.h"

#include <algorithm>

#include "base/Bytes.h"

namespace Velmora::Core::Net {

std::uint32_t PacketCipher::Transform(std::span<std::uint8_t> data, std::uint32_t key, bool encrypt) {
    std::array<std::uint8_t, 16> mask;
    for (std::size_t j = 0; j < 4; ++j) StoreLittle(&mask[4 * j], key ^ Salt[j]);
    const auto low = LoadLittle<std::uint64_t>(&mask[0]), high = LoadLittle<std::uint64_t>(&mask[8]);

    const std::size_t blocks = data.size() / 16;
    std::uint64_t sumLow = 0, sumHigh = 0;  // of the words as read
    std::uint8_t* at = data.data();
    for (std::size_t i = 0; i < blocks; ++i, at += 16) {
        const auto a = LoadLittle<std::uint64_t>(at), b = LoadLittle<std::uint64_t>(at + 8);
        sumLow ^= a;
        sumHigh ^= b;
        StoreLittle(at, a ^ low);
        StoreLittle(at + 8, b ^ high);
    }
    // The checksum is of the plain words. An even number of equal masks cancels out.
    std::uint64_t sum = sumLow ^ sumHigh;
    if (!encrypt && blocks % 2) sum ^= low ^ high;
    auto checksum = static_cast<std::uint32_t>(sum ^ sum >> 32);

    for (std::size_t i = 0; i < data.size() % 16; ++i) {
        const std::uint8_t scrambled = at[i] ^ mask[i];
        checksum ^= std::uint32_t{encrypt ? at[i] : scrambled} << i;
        at[i] = scrambled;
    }
    return checksum;
}

std::uint32_t PacketCipher::Advance(std::uint32_t key) { return std::max(key + KeyStep, 1u); }

std::uint32_t PacketCipher::KeyFromFirstAccept(std::uint64_t v1, std::uint64_t v2, std::uint8_t shift) {
    return static_cast<std::uint32_t>((v1 ^ v2) >> ((32u - shift) % 64)) ^ HandshakeMask;
}

std::uint64_t PacketCipher::Embed(std::uint32_t noise, std::uint32_t secret, std::uint8_t shift) {
    const std::uint64_t wide = noise;
    return wide >> shift % 64 | (shift ? wide << (64u - shift) % 64 : 0) |
           std::uint64_t{secret} << (32u - shift) % 64;
}

PacketCipher::FirstAccept PacketCipher::MakeFirstAccept(const std::function<std::int32_t()>& random) {
    auto draw = [&] { return static_cast<std::uint32_t>(random()); };
    const std::uint32_t a = draw(), b = draw(), c = draw(), d = draw();
    const auto shift = static_cast<std::uint8_t>(c & 31);
    const std::uint32_t g = std::max(b, 1u), h = std::max(a, 1u);
    return {h ^ HandshakeMask, Embed(c, g ^ h, shift), Embed(d, g, shift), shift};
}

}  // namespace Velmora::Core::Net

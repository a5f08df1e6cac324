#include "net/transport/PacketCipher.h"

#include <algorithm>

#include "base/Bytes.h"

namespace Velmora::Core::Net {

std::uint32_t PacketCipher::Transform(std::span<std::uint8_t> data, std::uint32_t key, bool encrypt) {
    std::array<std::uint8_t, 16> mask;
    for (std::size_t j = 0; j < 4; ++j) StoreLittle(&mask[4 * j], key ^ Salt[j]);
    const auto maskLow = LoadLittle<std::uint64_t>(&mask[0]);
    const auto maskHigh = LoadLittle<std::uint64_t>(&mask[8]);

    const std::size_t blocks = data.size() / 16;
    std::uint64_t sumLow = 0;  // the XOR of the first halves of all blocks, before they are changed
    std::uint64_t sumHigh = 0;
    std::uint8_t* bytes = data.data();
    for (std::size_t i = 0; i < blocks; ++i, bytes += 16) {
        const auto low = LoadLittle<std::uint64_t>(bytes);
        const auto high = LoadLittle<std::uint64_t>(bytes + 8);
        sumLow ^= low;
        sumHigh ^= high;
        StoreLittle(bytes, low ^ maskLow);
        StoreLittle(bytes + 8, high ^ maskHigh);
    }
    std::uint64_t sum = sumLow ^ sumHigh;
    // The checksum is the XOR of the plain words. When decrypting, the words read were encrypted, so the
    // masks must be removed from the sum. In an even number of blocks they cancel each other out.
    if (!encrypt && blocks % 2) sum ^= maskLow ^ maskHigh;
    auto checksum = static_cast<std::uint32_t>(sum ^ sum >> 32);

    for (std::size_t i = 0; i < data.size() % 16; ++i) {
        const std::uint8_t changed = bytes[i] ^ mask[i];
        checksum ^= std::uint32_t{encrypt ? bytes[i] : changed} << i;
        bytes[i] = changed;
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
    const std::uint32_t secret = std::max(draw(), 1u);
    const std::uint32_t blind = std::max(draw(), 1u);
    const std::uint32_t noise1 = draw();
    const std::uint32_t noise2 = draw();
    const auto shift = static_cast<std::uint8_t>(noise1 & 31);
    return {secret ^ HandshakeMask, Embed(noise1, blind ^ secret, shift), Embed(noise2, blind, shift), shift};
}

}  // namespace Velmora::Core::Net

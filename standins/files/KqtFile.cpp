#include "standins/files/KqtFile.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "platform/assets/Texture.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Demo {

using namespace Platform;

namespace {

using Pixel = std::array<float, 4>;

float Light(const Pixel& p) { return p[0] + p[1] + p[2]; }

std::array<std::uint8_t, 16> Block(const std::array<Pixel, 16>& pixels) {
    const auto less = [](const Pixel& a, const Pixel& b) {
        return Light(a) + 4 * a[3] < Light(b) + 4 * b[3];
    };
    Pixel from = *std::ranges::min_element(pixels, less), to = *std::ranges::max_element(pixels, less);
    if (Light(from) > Light(to)) std::swap(from, to);  // the other order would mean another encoding
    std::array<std::uint8_t, 16> block{};
    const auto put = [&block](int at, unsigned value, int bits) {
        for (int i = 0; i < bits; ++i)
            if (value >> i & 1) block[static_cast<std::size_t>((at + i) / 8)] |= 1 << (at + i) % 8;
    };
    constexpr unsigned fourByFourWeightsOfTwoBits = 0x42, twoColoursWithAlpha = 12;
    put(0, fourByFourWeightsOfTwoBits, 11);
    put(13, twoColoursWithAlpha, 4);
    float length = 0;
    for (std::size_t i = 0; i < 4; ++i) {
        put(17 + 16 * static_cast<int>(i), static_cast<unsigned>(from[i]), 8);
        put(25 + 16 * static_cast<int>(i), static_cast<unsigned>(to[i]), 8);
        length += (to[i] - from[i]) * (to[i] - from[i]);
    }
    // From the block's end on, each bit by bit.
    for (int k = 0; k < 16; ++k) {
        float way = 0;
        for (std::size_t i = 0; i < 4; ++i)
            way += (pixels[static_cast<std::size_t>(k)][i] - from[i]) * (to[i] - from[i]);
        const auto weight = static_cast<unsigned>(length > 0 ? std::round(3 * way / length) : 0);
        put(127 - 2 * k, weight & 1, 1);
        put(126 - 2 * k, weight >> 1, 1);
    }
    return block;
}

}  // namespace

ByteBuffer WriteKqt(const Bitmap& picture) {
    Texture2D texture(1, 1);
    texture.SetImage(picture);
    Testing::StreamWriter w;
    w('K', 'Q', 'T', '1', static_cast<std::uint16_t>(texture.Width()),
      static_cast<std::uint16_t>(texture.Height()), static_cast<int>(TextureFormat::Astc4x4),
      static_cast<std::uint8_t>(texture.GetShape().Levels));
    for (int level = 0; level < texture.GetShape().Levels; ++level) {
        const int width = std::max(texture.Width() >> level, 1),
                  height = std::max(texture.Height() >> level, 1);
        const auto bytes = texture.Level(0, level);
        for (int y = 0; y < height; y += 4)
            for (int x = 0; x < width; x += 4) {
                std::array<Pixel, 16> pixels;
                for (int i = 0; i < 16; ++i) {
                    const int at = std::min(y + i / 4, height - 1) * width + std::min(x + i % 4, width - 1);
                    std::copy_n(&bytes[static_cast<std::size_t>(4 * at)], 4,
                                pixels[static_cast<std::size_t>(i)].begin());
                }
                for (const std::uint8_t byte : Block(pixels)) w(byte);
            }
    }
    return w.Bytes;
}

}  // namespace Velmora::Demo

#include "standins/files/KqtFile.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>
#include <utility>

#include "platform/assets/Texture.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Demo {

using namespace Platform;

namespace {

using Pixel = std::array<float, 4>;  // red, green, blue and alpha, from 0 to 255

float Brightness(const Pixel& p) { return p[0] + p[1] + p[2]; }

float Dot(const Pixel& a, const Pixel& b) { return std::inner_product(a.begin(), a.end(), b.begin(), 0.0f); }

// Returns the two colours of a block, between which the colours of all its pixels are interpolated. The line
// between the two goes through the mean of the pixels, so that the block looks right from afar, and through
// the pixel that differs most from that mean.
std::pair<Pixel, Pixel> LineThrough(const std::array<Pixel, 16>& pixels) {
    Pixel mean{};
    for (const Pixel& pixel : pixels)
        for (std::size_t i = 0; i < 4; ++i) mean[i] += pixel[i] / 16;
    const auto fromMean = [&mean](const Pixel& pixel) {
        return Pixel{pixel[0] - mean[0], pixel[1] - mean[1], pixel[2] - mean[2], pixel[3] - mean[3]};
    };
    Pixel direction{};
    for (const Pixel& pixel : pixels)
        if (const Pixel way = fromMean(pixel); Dot(way, way) > Dot(direction, direction)) direction = way;
    float least = 0;
    float most = 0;
    for (const Pixel& pixel : pixels) {
        const float part = Dot(fromMean(pixel), direction) / std::max(Dot(direction, direction), 1.0f);
        least = std::min(least, part);
        most = std::max(most, part);
    }
    const auto at = [&](float part) {
        Pixel point;
        for (std::size_t i = 0; i < 4; ++i)
            point[i] = std::clamp(std::round(mean[i] + part * direction[i]), 0.0f, 255.0f);
        return point;
    };
    return {at(least), at(most)};
}

std::array<std::uint8_t, 16> EncodeBlock(const std::array<Pixel, 16>& pixels) {
    auto [from, to] = LineThrough(pixels);
    // The darker colour must be the first one: the other order selects another encoding of the colours.
    if (Brightness(from) > Brightness(to)) std::swap(from, to);
    std::array<std::uint8_t, 16> block{};
    const auto putBits = [&block](int offset, unsigned value, int count) {
        for (int i = 0; i < count; ++i)
            if (value >> i & 1) block[static_cast<std::size_t>((offset + i) / 8)] |= 1 << (offset + i) % 8;
    };
    constexpr unsigned fourByFourWeightsOfTwoBits = 0x42, twoColoursWithAlpha = 12;
    putBits(0, fourByFourWeightsOfTwoBits, 11);
    putBits(13, twoColoursWithAlpha, 4);
    float squaredLength = 0;  // squared length of the line between the two colours
    for (std::size_t i = 0; i < 4; ++i) {
        putBits(17 + 16 * static_cast<int>(i), static_cast<unsigned>(from[i]), 8);
        putBits(25 + 16 * static_cast<int>(i), static_cast<unsigned>(to[i]), 8);
        squaredLength += (to[i] - from[i]) * (to[i] - from[i]);
    }
    // The weights of the pixels, 0 for the first colour to 3 for the second one. They start at the end of the
    // block, and their bits are in reverse order.
    for (int k = 0; k < 16; ++k) {
        float projection = 0;  // projection of the pixel onto the line between the two colours
        for (std::size_t i = 0; i < 4; ++i)
            projection += (pixels[static_cast<std::size_t>(k)][i] - from[i]) * (to[i] - from[i]);
        // The projection of a pixel can be beyond the ends of the line.
        const auto weight = static_cast<unsigned>(
            squaredLength > 0 ? std::clamp(std::round(3 * projection / squaredLength), 0.0f, 3.0f) : 0);
        putBits(127 - 2 * k, weight & 1, 1);
        putBits(126 - 2 * k, weight >> 1, 1);
    }
    return block;
}

}  // namespace

ByteBuffer EncodeKqt(const Bitmap& image) {
    Texture2D texture(1, 1);  // makes the mip levels
    texture.SetImage(image);
    Testing::StreamWriter w;
    w('K', 'Q', 'T', '1', static_cast<std::uint16_t>(texture.Width()),
      static_cast<std::uint16_t>(texture.Height()), static_cast<int>(TextureFormat::Astc4x4),
      static_cast<std::uint8_t>(texture.GetShape().Levels));
    for (int level = 0; level < texture.GetShape().Levels; ++level) {
        const int width = std::max(texture.Width() >> level, 1);
        const int height = std::max(texture.Height() >> level, 1);
        const auto bytes = texture.Level(0, level);
        for (int y = 0; y < height; y += 4)
            for (int x = 0; x < width; x += 4) {
                std::array<Pixel, 16> pixels;
                for (int i = 0; i < 16; ++i) {
                    // Blocks that reach over the edge repeat the last column and row.
                    const int row = std::min(y + i / 4, height - 1);
                    const int column = std::min(x + i % 4, width - 1);
                    std::copy_n(&bytes[static_cast<std::size_t>(4 * (row * width + column))], 4,
                                pixels[static_cast<std::size_t>(i)].begin());
                }
                for (const std::uint8_t byte : EncodeBlock(pixels)) w(byte);
            }
    }
    return w.Bytes;
}

}  // namespace Velmora::Demo

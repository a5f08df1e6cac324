#include "data/PngDecode.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <functional>

#include "base/Errors.h"

namespace Velmora::World {
namespace {

struct Picture {
    int Width = 5, Height = 6, Depth = 8, Colour = 6;
    int Filter = -1;  // a row's own number where it is less than 0
    ByteBuffer Pixels;
};

std::size_t RowLength(const Picture& picture) {
    constexpr int channels[] = {1, 0, 3, 1, 2, 0, 4};
    return static_cast<std::size_t>((picture.Width * picture.Depth * channels[picture.Colour] + 7) / 8);
}

void Fill(Picture& picture) {
    picture.Pixels.resize(RowLength(picture) * static_cast<std::size_t>(picture.Height));
    unsigned seed = 1;
    for (auto& byte : picture.Pixels)
        byte = static_cast<std::uint8_t>((seed = seed * 1103515245 + 12345) >> 16);
}

std::uint8_t Predict(int filter, int left, int up, int corner) {
    if (filter == 1) return static_cast<std::uint8_t>(left);
    if (filter == 2) return static_cast<std::uint8_t>(up);
    if (filter == 3) return static_cast<std::uint8_t>((left + up) / 2);
    if (filter != 4) return 0;
    const int p = left + up - corner, a = std::abs(p - left), b = std::abs(p - up), c = std::abs(p - corner);
    return static_cast<std::uint8_t>(a <= b && a <= c ? left : b <= c ? up : corner);
}

void PutBe(ByteBuffer& to, std::size_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) to.push_back(static_cast<std::uint8_t>(value >> shift));
}

void PutChunk(ByteBuffer& to, std::string_view type, std::span<const std::uint8_t> data) {
    PutBe(to, data.size());
    to.insert(to.end(), type.begin(), type.end());
    to.insert(to.end(), data.begin(), data.end());
    PutBe(to, 0x12345678);  // nobody checks it
}

// The compressed data stands in two chunks.
ByteBuffer Encode(const Picture& picture, const std::function<void(ByteBuffer&)>& moreChunks = {}) {
    const std::size_t length = RowLength(picture),
                      step = std::max<std::size_t>(1, length / static_cast<std::size_t>(picture.Width));
    ByteBuffer rows;
    for (int y = 0; y < picture.Height; ++y) {
        const int filter = picture.Filter < 0 ? y % 5 : picture.Filter;
        const std::uint8_t* row = &picture.Pixels[static_cast<std::size_t>(y) * length];
        rows.push_back(static_cast<std::uint8_t>(filter));
        for (std::size_t i = 0; i < length; ++i) {
            const int left = i < step ? 0 : row[i - step], up = y == 0 ? 0 : (row - length)[i],
                      corner = i < step || y == 0 ? 0 : (row - length)[i - step];
            rows.push_back(static_cast<std::uint8_t>(row[i] - Predict(filter, left, up, corner)));
        }
    }
    uLongf size = compressBound(rows.size());
    ByteBuffer compressed(size);
    compress(compressed.data(), &size, rows.data(), rows.size());

    ByteBuffer png = {0x89, 'P', 'N', 'G', 1, 2, 3, 4}, header;
    PutBe(header, static_cast<std::size_t>(picture.Width));
    PutBe(header, static_cast<std::size_t>(picture.Height));
    header.insert(header.end(), {static_cast<std::uint8_t>(picture.Depth),
                                 static_cast<std::uint8_t>(picture.Colour), 0, 0, 0});
    PutChunk(png, "IHDR", header);
    if (moreChunks) moreChunks(png);
    PutChunk(png, "IDAT", std::span(compressed).first(size / 2));
    PutChunk(png, "IDAT", std::span(compressed).first(size).subspan(size / 2));
    PutChunk(png, "IEND", {});
    return png;
}

TEST(PngDecode, GivesEveryFilterAndKindBottomUp) {
    for (const int colour : {0, 2, 4, 6}) {
        Picture picture{.Colour = colour};
        Fill(picture);
        const auto image = PngDecode::Decode(Encode(picture));
        ASSERT_TRUE(image) << colour;
        for (int y = 0; y < picture.Height; ++y)
            for (int x = 0; x < picture.Width; ++x) {
                const int channels = static_cast<int>(RowLength(picture)) / picture.Width;
                const std::uint8_t* in =
                    &picture.Pixels[static_cast<std::size_t>((y * picture.Width + x) * channels)];
                const std::uint8_t* out =
                    &image
                         ->Rgba[static_cast<std::size_t>(((picture.Height - 1 - y) * picture.Width + x) * 4)];
                const bool isGrey = colour == 0 || colour == 4, hasAlpha = colour == 4 || colour == 6;
                for (int i = 0; i < 3; ++i) EXPECT_EQ(out[i], in[isGrey ? 0 : i]) << colour;
                EXPECT_EQ(out[3], hasAlpha ? in[channels - 1] : 255) << colour;
            }
    }
}

TEST(PngDecode, LooksUpPalettes) {
    const ByteBuffer rgb = {10, 11, 12, 20, 21, 22, 30, 31, 32}, alpha = {77, 0};
    for (const int depth : {1, 2, 4, 8}) {
        Picture picture{.Width = 4, .Height = 1, .Depth = depth, .Colour = 3};
        const int indexes[] = {1, 0, depth > 1 ? 2 : 1, depth > 1 ? 3 : 0};
        picture.Pixels.resize(RowLength(picture));
        for (int x = 0; x < 4; ++x)
            picture.Pixels[static_cast<std::size_t>(x * depth / 8)] |=
                static_cast<std::uint8_t>(indexes[x] << (8 - depth - x * depth % 8));
        const auto image = PngDecode::Decode(Encode(picture, [&](ByteBuffer& png) {
            PutChunk(png, "PLTE", rgb);
            PutChunk(png, "tRNS", alpha);
        }));
        ASSERT_TRUE(image) << depth;
        for (int x = 0; x < 4; ++x) {
            const int i = indexes[x];
            const ByteBuffer expected = i < 3 ? ByteBuffer{rgb[static_cast<std::size_t>(3 * i)],
                                                           rgb[static_cast<std::size_t>(3 * i + 1)],
                                                           rgb[static_cast<std::size_t>(3 * i + 2)],
                                                           static_cast<std::uint8_t>(i == 0   ? 77
                                                                                     : i == 1 ? 0
                                                                                              : 255)}
                                              : ByteBuffer{0, 0, 0, 255};
            EXPECT_TRUE(
                std::equal(expected.begin(), expected.end(), &image->Rgba[static_cast<std::size_t>(4 * x)]))
                << depth << " " << x;
        }
    }
}

TEST(PngDecode, RefusesWhatItCannotShow) {
    Picture good;
    Fill(good);
    const ByteBuffer png = Encode(good);
    constexpr std::size_t header = 16;
    const auto changed = [&](std::size_t at, std::uint8_t value) {
        ByteBuffer bytes = png;
        bytes[at] = value;
        return bytes;
    };
    EXPECT_TRUE(PngDecode::DecodeOrThrow(png));
    const std::vector<std::pair<const char*, ByteBuffer>> refused = {
        {"signature", changed(1, 'Q')},
        {"interlaced", changed(header + 12, 1)},
        {"16 bits", changed(header + 8, 16)},
        {"4 bits without palette", changed(header + 8, 4)},
        {"palette missing", changed(header + 9, 3)},
        {"no such colour", changed(header + 9, 5)},
        {"no width", changed(header + 3, 0)},
        {"more rows than data", changed(header + 7, 60)},
        {"a huge promise", changed(header + 1, 255)},
        {"chunk past the end", changed(33 + 1, 1)},
        {"chunk of negative length", changed(33, 0x80)},
        {"cut short", ByteBuffer(png.begin(), png.end() - 60)},
    };
    for (const auto& [what, bytes] : refused) {
        std::optional<PngDecode::Image> image;
        EXPECT_NO_THROW(image = PngDecode::DecodeOrThrow(bytes)) << what;
        EXPECT_FALSE(image) << what;
    }
    Picture wrongFilter = good;
    wrongFilter.Filter = 5;
    EXPECT_FALSE(PngDecode::DecodeOrThrow(Encode(wrongFilter)));

    ByteBuffer corrupt = png;
    corrupt[33 + 8 + 2] = 0xFF;
    EXPECT_THROW(PngDecode::DecodeOrThrow(corrupt), InvalidDataException);
    EXPECT_FALSE(PngDecode::Decode(corrupt));
    EXPECT_FALSE(PngDecode::Decode({}));
}

}  // namespace
}  // namespace Velmora::World

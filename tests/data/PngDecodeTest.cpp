/*
 * Builds small PNG files in memory, decodes them with PngDecode and compares the result with the
 * pixels that went in. A TestImage holds raw rows, Encode filters and compresses them and wraps
 * them in chunks, and the tests then check the decoded RGBA bytes. The encoder is written here, so
 * a test can also produce files that a normal encoder would not, such as one with an unknown
 * filter. The last test changes single bytes at fixed offsets, so it depends on the exact layout
 * that Encode writes.
 */
#include "data/PngDecode.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <functional>

#include "base/Errors.h"

namespace Velmora::World {
namespace {

// Pixels holds the unfiltered rows, top row first, without filter bytes. Width and height differ
// so that mixing them up shows. Six rows are enough for a Filter of -1 to use the filters 0 to 4
// and then 0 again.
struct TestImage {
    int Width = 5, Height = 6;
    int Depth = 8;    // bits for each channel
    int Colour = 6;   // the colour type of PNG files: 0 grey, 2 RGB, 3 palette, 4 grey with alpha, 6 RGBA
    int Filter = -1;  // the filter of all rows, or -1 for a different one in each row
    ByteBuffer Pixels;
};

std::size_t RowLength(const TestImage& image) {
    // Indexed by colour type. The types 1 and 5 do not exist and have no channels.
    constexpr int channels[] = {1, 0, 3, 1, 2, 0, 4};
    // Rounds up to whole bytes, because each row starts at a new byte: 4 pixels of 1 bit take (4 +
    // 7) / 8 = 1 byte.
    return static_cast<std::size_t>((image.Width * image.Depth * channels[image.Colour] + 7) / 8);
}

void FillWithRandomPixels(TestImage& image) {
    image.Pixels.resize(RowLength(image) * static_cast<std::size_t>(image.Height));
    // The fixed seed gives the same pixels in each run, so a failure can be repeated. Unsigned
    // overflow wraps, which the generator relies on.
    unsigned seed = 1;
    for (auto& byte : image.Pixels)
        byte = static_cast<std::uint8_t>((seed = seed * 1103515245 + 12345) >> 16);
}

// The value that the filter subtracts from a byte.
std::uint8_t Predict(int filter, int left, int up, int corner) {
    if (filter == 1) return static_cast<std::uint8_t>(left);
    if (filter == 2) return static_cast<std::uint8_t>(up);
    // The sum is an int, so it does not wrap at 256: 200 and 100 give 150.
    if (filter == 3) return static_cast<std::uint8_t>((left + up) / 2);
    // Filter 0 predicts nothing, and neither does an unknown one such as 5. Rows with filter 5
    // thus hold plain bytes, and only the filter number is wrong.
    if (filter != 4) return 0;
    // Picks the neighbour closest to the estimate, and on a tie prefers left, then up. With left
    // 10, up 20 and corner 12 the estimate is 18, the distances are 8, 2 and 6, and the result is
    // 20.
    const int estimate = left + up - corner;
    const int toLeft = std::abs(estimate - left);
    const int toUp = std::abs(estimate - up);
    const int toCorner = std::abs(estimate - corner);
    return static_cast<std::uint8_t>(toLeft <= toUp && toLeft <= toCorner ? left
                                     : toUp <= toCorner                   ? up
                                                                          : corner);
}

// Writes the low 32 bits of the value, highest byte first.
void PutBigEndian(ByteBuffer& to, std::size_t value) {
    for (int shift = 24; shift >= 0; shift -= 8) to.push_back(static_cast<std::uint8_t>(value >> shift));
}

// The length counts only the data, so a chunk takes 12 bytes more than its data.
void PutChunk(ByteBuffer& to, std::string_view type, std::span<const std::uint8_t> data) {
    PutBigEndian(to, data.size());
    to.insert(to.end(), type.begin(), type.end());
    to.insert(to.end(), data.begin(), data.end());
    PutBigEndian(to, 0x12345678);  // a wrong checksum, which the decoder must ignore
}

// Encodes the image as a PNG file. Splits the compressed data into two chunks, as some encoders do.
ByteBuffer Encode(const TestImage& image, const std::function<void(ByteBuffer&)>& moreChunks = {}) {
    const std::size_t length = RowLength(image);
    // The distance to the same channel of the pixel on the left. Packed pixels smaller than a byte
    // use the previous byte, hence the minimum of 1.
    const std::size_t pixelSize = std::max<std::size_t>(1, length / static_cast<std::size_t>(image.Width));
    ByteBuffer rows;
    for (int y = 0; y < image.Height; ++y) {
        const int filter = image.Filter < 0 ? y % 5 : image.Filter;
        const std::uint8_t* row = &image.Pixels[static_cast<std::size_t>(y) * length];
        rows.push_back(static_cast<std::uint8_t>(filter));
        for (std::size_t i = 0; i < length; ++i) {
            // Neighbours outside the image count as 0. All neighbours come from the unfiltered
            // pixels, as the decoder has those again by the time it needs them.
            const int left = i < pixelSize ? 0 : row[i - pixelSize];
            const int up = y == 0 ? 0 : (row - length)[i];
            const int corner = i < pixelSize || y == 0 ? 0 : (row - length)[i - pixelSize];
            // The difference wraps modulo 256: 5 - 10 is stored as 251, and adding 10 gives 5
            // again.
            rows.push_back(static_cast<std::uint8_t>(row[i] - Predict(filter, left, up, corner)));
        }
    }
    // The upper limit for the buffer. compress then sets size to the real length, so only the
    // first size bytes may go into the file.
    uLongf size = compressBound(rows.size());
    ByteBuffer compressed(size);
    compress(compressed.data(), &size, rows.data(), rows.size());

    ByteBuffer png = {0x89, 'P', 'N', 'G', 1, 2, 3, 4}, header;
    PutBigEndian(header, static_cast<std::size_t>(image.Width));
    PutBigEndian(header, static_cast<std::size_t>(image.Height));
    // These five bytes follow 8 bytes of width and height: depth at offset 8, colour type at 9 and
    // interlacing at 12. The test of damaged files changes them there.
    header.insert(header.end(),
                  {static_cast<std::uint8_t>(image.Depth), static_cast<std::uint8_t>(image.Colour), 0, 0, 0});
    PutChunk(png, "IHDR", header);
    // Palette chunks must come before the image data.
    if (moreChunks) moreChunks(png);
    PutChunk(png, "IDAT", std::span(compressed).first(size / 2));
    PutChunk(png, "IDAT", std::span(compressed).first(size).subspan(size / 2));
    PutChunk(png, "IEND", {});
    return png;
}

TEST(PngDecode, DecodesAllFiltersAndColourTypesBottomRowFirst) {
    // Type 3 has a test of its own, because its pixels are indexes instead of colours.
    for (const int colour : {0, 2, 4, 6}) {
        TestImage source{.Colour = colour};
        FillWithRandomPixels(source);
        const auto image = PngDecode::Decode(Encode(source));
        ASSERT_TRUE(image) << colour;
        for (int y = 0; y < source.Height; ++y)
            for (int x = 0; x < source.Width; ++x) {
                const int channels = static_cast<int>(RowLength(source)) / source.Width;
                const std::uint8_t* in =
                    &source.Pixels[static_cast<std::size_t>((y * source.Width + x) * channels)];
                // The decoded image starts with the bottom row: the first pixel of the top row, y
                // = 0, is expected at (6 - 1) * 5 = 25.
                const int pixel = (source.Height - 1 - y) * source.Width + x;
                const std::uint8_t* out = &image->Rgba[static_cast<std::size_t>(pixel * 4)];
                const bool isGrey = colour == 0 || colour == 4;
                const bool hasAlpha = colour == 4 || colour == 6;
                for (int i = 0; i < 3; ++i) EXPECT_EQ(out[i], in[isGrey ? 0 : i]) << colour;
                EXPECT_EQ(out[3], hasAlpha ? in[channels - 1] : 255) << colour;
            }
    }
}

TEST(PngDecode, DecodesPalettesOfAllSizes) {
    // Three colours but only two alpha values, so the third colour must be opaque.
    const ByteBuffer rgb = {10, 11, 12, 20, 21, 22, 30, 31, 32};
    const ByteBuffer alpha = {77, 0};
    for (const int depth : {1, 2, 4, 8}) {
        TestImage source{.Width = 4, .Height = 1, .Depth = depth, .Colour = 3};
        // One bit can only hold the indexes 0 and 1. With more bits, index 3 lies past the end of
        // the palette and must give opaque black.
        const int indexes[] = {1, 0, depth > 1 ? 2 : 1, depth > 1 ? 3 : 0};
        source.Pixels.resize(RowLength(source));
        // The leftmost pixel goes into the highest bits. At 2 bits, the indexes 1, 0, 2, 3 become
        // 01 00 10 11, which is 0x4B.
        for (int x = 0; x < 4; ++x)
            source.Pixels[static_cast<std::size_t>(x * depth / 8)] |=
                static_cast<std::uint8_t>(indexes[x] << (8 - depth - x * depth % 8));
        const auto image = PngDecode::Decode(Encode(source, [&](ByteBuffer& png) {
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

TEST(PngDecode, RejectsDamagedAndUnsupportedFiles) {
    TestImage good;
    FillWithRandomPixels(good);
    const ByteBuffer png = Encode(good);
    // Where the data of IHDR starts: 8 bytes of signature, 4 of length and 4 of type. With its 13
    // bytes and the checksum, the first IDAT chunk starts at 33.
    constexpr std::size_t header = 16;
    const auto changed = [&](std::size_t offset, std::uint8_t value) {
        ByteBuffer bytes = png;
        bytes[offset] = value;
        return bytes;
    };
    // Shows that the unchanged file is fine, so each refusal below is due to its change.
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
        {"a huge width", changed(header + 1, 255)},
        {"chunk past the end", changed(33 + 1, 1)},
        {"chunk of negative length", changed(33, 0x80)},
        {"cut short", ByteBuffer(png.begin(), png.end() - 60)},
    };
    for (const auto& [what, bytes] : refused) {
        std::optional<PngDecode::Image> image;
        // These files must give an empty result even from DecodeOrThrow. Only broken compressed
        // data, below, throws.
        EXPECT_NO_THROW(image = PngDecode::DecodeOrThrow(bytes)) << what;
        EXPECT_FALSE(image) << what;
    }
    TestImage wrongFilter = good;
    wrongFilter.Filter = 5;
    EXPECT_FALSE(PngDecode::DecodeOrThrow(Encode(wrongFilter)));

    ByteBuffer corrupt = png;
    // Skips the chunk's length and type and the two bytes of the zlib header. The low bits of 0xFF
    // then announce a block of the reserved type 3, which zlib refuses.
    corrupt[33 + 8 + 2] = 0xFF;
    EXPECT_THROW(PngDecode::DecodeOrThrow(corrupt), InvalidDataException);
    EXPECT_FALSE(PngDecode::Decode(corrupt));
    EXPECT_FALSE(PngDecode::Decode({}));
}

}  // namespace
}  // namespace Velmora::World

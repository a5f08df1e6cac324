#include "data/PngDecode.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "base/Compression.h"
#include "base/Errors.h"

namespace Velmora::World {

namespace {

using Bytes = std::span<const std::uint8_t>;

enum ColourType { Grey = 0, Rgb = 2, Palette = 3, GreyAlpha = 4, Rgba = 6 };

struct Chunks {
    std::int32_t Width = 0, Height = 0;
    int Depth = 0, Colour = 0, Interlace = 0;
    Bytes PaletteRgb, PaletteAlpha;
    ByteBuffer Compressed;
};

int Channels(int colour) {
    constexpr std::array<int, 7> channels = {1, 0, 3, 1, 2, 0, 4};
    return colour < 7 ? channels[static_cast<std::size_t>(colour)] : 0;
}

std::optional<Chunks> ReadChunks(Bytes png) {
    constexpr std::array<std::uint8_t, 4> signature = {0x89, 'P', 'N', 'G'};
    constexpr std::size_t headerEnd = 33;
    if (png.size() < headerEnd || !std::ranges::equal(png.first(4), signature)) return std::nullopt;
    Chunks chunks;
    chunks.Compressed.reserve(png.size());
    for (std::size_t at = 8; at + 8 <= png.size();) {
        const std::int32_t length = PngDecode::Be(png, at);
        const std::string_view type(reinterpret_cast<const char*>(&png[at + 4]), 4);
        at += 8;
        if (length < 0 || static_cast<std::size_t>(length) > png.size() - at) return std::nullopt;
        const Bytes data = png.subspan(at, static_cast<std::size_t>(length));
        if (type == "IHDR") {
            if (png.size() - at < 13) throw IndexException("PNG header cut short");
            chunks.Width = PngDecode::Be(png, at);
            chunks.Height = PngDecode::Be(png, at + 4);
            chunks.Depth = png[at + 8];
            chunks.Colour = png[at + 9];
            chunks.Interlace = png[at + 12];
        } else if (type == "PLTE") {
            chunks.PaletteRgb = data;
        } else if (type == "tRNS") {
            chunks.PaletteAlpha = data;
        } else if (type == "IDAT") {
            chunks.Compressed.insert(chunks.Compressed.end(), data.begin(), data.end());
        } else if (type == "IEND") {
            break;
        }
        at += data.size() + 4;  // past the check sum
    }
    return chunks;
}

bool IsSupported(const Chunks& chunks) {
    if (chunks.Width < 1 || chunks.Height < 1 || chunks.Interlace != 0 || chunks.Compressed.size() < 2)
        return false;
    if (Channels(chunks.Colour) == 0) return false;
    if (chunks.Colour != Palette) return chunks.Depth == 8;
    return (chunks.Depth == 8 || chunks.Depth == 4 || chunks.Depth == 2 || chunks.Depth == 1) &&
           !chunks.PaletteRgb.empty();
}

// The channels of one pixel side by side: filters depend on the pixel before, so this is all that can be done
// at once.
using Pixel = std::int16_t __attribute__((vector_size(8)));
using PixelBytes = std::uint8_t __attribute__((vector_size(4)));

template <int Step> Pixel Load(const std::uint8_t* from) {
    PixelBytes bytes{};
    std::memcpy(&bytes, from, Step);
    return __builtin_convertvector(bytes, Pixel);
}

template <int Step> Pixel StoreSum(std::uint8_t* to, Pixel a, Pixel b) {
    const Pixel sum = (a + b) & 0xFF;
    const PixelBytes bytes = __builtin_convertvector(sum, PixelBytes);
    std::memcpy(to, &bytes, Step);
    return sum;
}

Pixel Distance(Pixel a) { return a < 0 ? -a : a; }

// Undoes the filter of one row. False for a filter that does not exist.
template <int Step>
bool Unfilter(int filter, const std::uint8_t* in, const std::uint8_t* above, std::uint8_t* out,
              std::size_t length) {
    Pixel left{}, upLeft{};
    switch (filter) {
        case 0: std::memcpy(out, in, length); return true;
        case 1:
            for (std::size_t i = 0; i < length; i += Step)
                left = StoreSum<Step>(out + i, Load<Step>(in + i), left);
            return true;
        case 2:
            for (std::size_t i = 0; i < length; ++i) out[i] = static_cast<std::uint8_t>(in[i] + above[i]);
            return true;
        case 3:
            for (std::size_t i = 0; i < length; i += Step)
                left = StoreSum<Step>(out + i, Load<Step>(in + i), (left + Load<Step>(above + i)) >> 1);
            return true;
        case 4:
            for (std::size_t i = 0; i < length; i += Step) {
                const Pixel up = Load<Step>(above + i);
                const Pixel toLeft = Distance(up - upLeft), toUp = Distance(left - upLeft),
                            toUpLeft = Distance(left + up - upLeft - upLeft);
                const Pixel upOrCorner = toUp <= toUpLeft ? up : upLeft;
                const Pixel predicted = (toLeft <= toUp) & (toLeft <= toUpLeft) ? left : upOrCorner;
                left = StoreSum<Step>(out + i, Load<Step>(in + i), predicted);
                upLeft = up;
            }
            return true;
        default: return false;
    }
}

constexpr std::array Unfilters = {Unfilter<1>, Unfilter<2>, Unfilter<3>, Unfilter<4>};

std::array<std::array<std::uint8_t, 4>, 256> PaletteColours(const Chunks& chunks) {
    std::array<std::array<std::uint8_t, 4>, 256> colours{};
    for (std::size_t i = 0; i < colours.size(); ++i) {
        if (3 * i + 2 < chunks.PaletteRgb.size())
            std::copy_n(&chunks.PaletteRgb[3 * i], 3, colours[i].begin());
        colours[i][3] = i < chunks.PaletteAlpha.size() ? chunks.PaletteAlpha[i] : 255;
    }
    return colours;
}

}  // namespace

std::int32_t PngDecode::Be(Bytes bytes, std::size_t position) {
    if (position > bytes.size() || bytes.size() - position < 4) throw IndexException("no four bytes there");
    return static_cast<std::int32_t>(std::uint32_t{bytes[position]} << 24 |
                                     std::uint32_t{bytes[position + 1]} << 16 |
                                     std::uint32_t{bytes[position + 2]} << 8 | bytes[position + 3]);
}

std::optional<PngDecode::Image> PngDecode::Decode(Bytes png) try {
    return DecodeOrThrow(png);
} catch (const std::exception&) {
    return std::nullopt;
}

std::optional<PngDecode::Image> PngDecode::DecodeOrThrow(Bytes png) {
    const auto read = ReadChunks(png);
    if (!read || !IsSupported(*read)) return std::nullopt;
    const Chunks& chunks = *read;

    constexpr std::int64_t mostExpansion = 1032;  // deflate cannot do more
    const std::int64_t bitsPerPixel = Channels(chunks.Colour) * chunks.Depth;
    const auto rowLength = static_cast<std::size_t>((chunks.Width * bitsPerPixel + 7) / 8);
    const auto height = static_cast<std::size_t>(chunks.Height),
               width = static_cast<std::size_t>(chunks.Width);
    const std::size_t filteredSize = (rowLength + 1) * height;
    if (filteredSize / mostExpansion > chunks.Compressed.size()) return std::nullopt;
    if (width * height * 4 > INT32_MAX) throw OutOfMemoryException("picture too large");

    const auto filtered = std::make_unique_for_overwrite<std::uint8_t[]>(filteredSize);
    // Past the zlib header, which nobody needs.
    if (InflateInto(Bytes(chunks.Compressed).subspan(2), {filtered.get(), filteredSize}) < filteredSize)
        return std::nullopt;

    Image image{chunks.Width, chunks.Height, ByteBuffer(width * height * 4)};
    const auto unfilter =
        Unfilters[static_cast<std::size_t>(std::max<std::int64_t>(1, bitsPerPixel / 8)) - 1];
    const auto palette = PaletteColours(chunks);
    ByteBuffer rows(2 * rowLength);
    const std::uint8_t* above = rows.data();  // all zero
    for (std::size_t y = 0; y < height; ++y) {
        const std::uint8_t* in = filtered.get() + y * (rowLength + 1);
        std::uint8_t* out = &image.Rgba[(height - 1 - y) * width * 4];
        std::uint8_t* row = chunks.Colour == Rgba ? out : &rows[y % 2 == 0 ? rowLength : 0];
        if (!unfilter(in[0], in + 1, above, row, rowLength)) return std::nullopt;
        above = row;
        switch (chunks.Colour) {
            case Grey:
                for (std::size_t x = 0; x < width; ++x, out += 4) {
                    out[0] = out[1] = out[2] = row[x];
                    out[3] = 255;
                }
                break;
            case Rgb:
                for (std::size_t x = 0; x < width; ++x, out += 4) {
                    std::copy_n(row + 3 * x, 3, out);
                    out[3] = 255;
                }
                break;
            case GreyAlpha:
                for (std::size_t x = 0; x < width; ++x, out += 4) {
                    out[0] = out[1] = out[2] = row[2 * x];
                    out[3] = row[2 * x + 1];
                }
                break;
            case Palette: {
                const auto depth = static_cast<std::size_t>(chunks.Depth);
                const std::size_t mask = (1u << depth) - 1;
                for (std::size_t x = 0; x < width; ++x, out += 4) {
                    const std::size_t bit = x * depth;
                    const std::size_t index = row[bit / 8] >> (8 - depth - bit % 8) & mask;
                    std::copy_n(palette[index].begin(), 4, out);
                }
                break;
            }
        }
    }
    return image;
}

}  // namespace Velmora::World

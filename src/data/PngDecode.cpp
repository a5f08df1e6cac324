#include "data/PngDecode.h"

#include <algorithm>
#include <array>
#include <cstring>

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

void AddAbove(const std::uint8_t* in, const std::uint8_t* above, std::uint8_t* out, std::size_t length) {
    using Block = std::uint8_t __attribute__((vector_size(16)));
    std::size_t i = 0;
    for (; i + sizeof(Block) <= length; i += sizeof(Block)) {
        Block a, b;
        std::memcpy(&a, in + i, sizeof a);
        std::memcpy(&b, above + i, sizeof b);
        a += b;
        std::memcpy(out + i, &a, sizeof a);
    }
    for (; i < length; ++i) out[i] = static_cast<std::uint8_t>(in[i] + above[i]);
}

// Undoes the filter of one row; `out` may lie before `in` and overlap it. False for a filter that does not
// exist.
template <int Step>
bool Unfilter(int filter, const std::uint8_t* in, const std::uint8_t* above, std::uint8_t* out,
              std::size_t length) {
    Pixel left{}, upLeft{};
    switch (filter) {
        case 0: std::memmove(out, in, length); return true;
        case 1:
            for (std::size_t i = 0; i < length; i += Step)
                left = StoreSum<Step>(out + i, Load<Step>(in + i), left);
            return true;
        case 2: AddAbove(in, above, out, length); return true;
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

// The last row first.
ByteBuffer TurnedOver(ByteBuffer rows, std::size_t rowLength) {
    ByteBuffer kept(rowLength);
    std::uint8_t *top = rows.data(), *bottom = top + rows.size() - rowLength;
    for (; top < bottom; top += rowLength, bottom -= rowLength) {
        std::memcpy(kept.data(), top, rowLength);
        std::memcpy(top, bottom, rowLength);
        std::memcpy(bottom, kept.data(), rowLength);
    }
    return rows;
}

ByteBuffer ToRgba(const ByteBuffer& rows, std::size_t rowLength, const Chunks& chunks) {
    const auto width = static_cast<std::size_t>(chunks.Width), depth = static_cast<std::size_t>(chunks.Depth);
    const auto palette = PaletteColours(chunks);
    ByteBuffer pixels(rows.size() / rowLength * width * 4);
    std::uint8_t* out = pixels.data();
    for (const std::uint8_t* row = rows.data() + rows.size(); row > rows.data();) {
        row -= rowLength;
        for (std::size_t x = 0; x < width; ++x, out += 4) switch (chunks.Colour) {
                case Grey:
                    out[0] = out[1] = out[2] = row[x];
                    out[3] = 255;
                    break;
                case GreyAlpha:
                    out[0] = out[1] = out[2] = row[2 * x];
                    out[3] = row[2 * x + 1];
                    break;
                case Rgb:
                    std::copy_n(row + 3 * x, 3, out);
                    out[3] = 255;
                    break;
                case Palette: {
                    const std::size_t bit = x * depth, mask = (1u << depth) - 1;
                    const std::size_t index = row[bit / 8] >> (8 - depth - bit % 8) & mask;
                    std::copy_n(palette[index].begin(), 4, out);
                    break;
                }
            }
    }
    return pixels;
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

    ByteBuffer rows(filteredSize);
    // Past the zlib header, which nobody needs.
    if (InflateInto(Bytes(chunks.Compressed).subspan(2), rows) < filteredSize) return std::nullopt;

    // Each row loses the byte that names its filter, so all of them move to the front.
    const auto unfilter =
        Unfilters[static_cast<std::size_t>(std::max<std::int64_t>(1, bitsPerPixel / 8)) - 1];
    const ByteBuffer zeros(rowLength);
    const std::uint8_t* above = zeros.data();
    for (std::size_t y = 0; y < height; ++y) {
        const std::uint8_t* in = &rows[y * (rowLength + 1)];
        std::uint8_t* out = &rows[y * rowLength];
        if (!unfilter(in[0], in + 1, above, out, rowLength)) return std::nullopt;
        above = out;
    }
    rows.resize(rowLength * height);
    return Image{
        chunks.Width, chunks.Height,
        chunks.Colour == Rgba ? TurnedOver(std::move(rows), rowLength) : ToRgba(rows, rowLength, chunks)};
}

}  // namespace Velmora::World

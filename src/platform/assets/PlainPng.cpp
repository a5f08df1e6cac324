/*
 * Turns a PNG file into rows of four bytes per pixel, bottom row first. Open walks through the
 * chunks, joins the compressed data and refuses what Decode cannot handle, so Decode relies on its
 * limits for depth, channels and size. Decode inflates everything at once, then undoes the filter
 * of each row from the top, since a row may depend on the one above, and converts it unless it
 * already is RGBA. The palette and transparency stay views into the file, while the compressed
 * data is a copy.
 */
#include "platform/assets/PlainPng.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>

#include "base/Compression.h"
#include "base/Errors.h"

namespace Velmora::Platform {

namespace {

using Bytes = std::span<const std::uint8_t>;

// These are the numbers that the PNG header uses, so they must not be changed.
enum ColourType { Grey = 0, Rgb = 2, Palette = 3, GreyAlpha = 4, Rgba = 6 };

// Returns 0 for numbers that are no colour type, such as 1 and 5, which makes Open refuse the
// file.
int Channels(int colour) {
    constexpr std::array<int, 7> channels = {1, 0, 3, 1, 2, 0, 4};
    return colour < 7 ? channels[static_cast<std::size_t>(colour)] : 0;
}

// The channels of one pixel, which are processed together. More is not possible at once, because most filters
// need the result for the pixel to the left.
using Pixel = std::int16_t __attribute__((vector_size(8)));
using PixelBytes = std::uint8_t __attribute__((vector_size(4)));

// `Step` is the number of bytes of a pixel.
template <int Step> Pixel Load(const std::uint8_t* from) {
    PixelBytes bytes{};
    // Copies just the bytes of this pixel, so the last one of a row does not read past its end.
    // Unused channels stay 0.
    std::memcpy(&bytes, from, Step);
    return __builtin_convertvector(bytes, Pixel);
}

// Stores a + b, each channel modulo 256, and returns it.
template <int Step> Pixel StoreSum(std::uint8_t* to, Pixel a, Pixel b) {
    // For example, 200 + 100 = 300 is stored as 44. The returned value is the finished pixel,
    // which the next one needs as its left neighbour.
    const Pixel sum = (a + b) & 0xFF;
    const PixelBytes bytes = __builtin_convertvector(sum, PixelBytes);
    std::memcpy(to, &bytes, Step);
    return sum;
}

Pixel Distance(Pixel a) { return a < 0 ? -a : a; }

// This filter does not depend on the pixel to the left, so 16 bytes can be added at once; a row of
// 20 takes one block and four single bytes. Both inputs are loaded before the result is stored,
// which lets `out` be `in`.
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

// Undoes the filter of one row. `out` may be the same memory as `in`. Returns false if there is no such
// filter.
template <int Step>
bool Unfilter(int filter, const std::uint8_t* in, const std::uint8_t* above, std::uint8_t* out,
              std::size_t length) {
    // Pixels left of the row count as 0. `above` must already be unfiltered.
    Pixel left{}, upLeft{};
    switch (filter) {
        // memmove, because memcpy does not allow both to be the same memory.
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
                // The estimate is left + up - upLeft, and the neighbour closest to it is the
                // prediction. Its distance to left is therefore |up - upLeft|, and so on. With
                // left 50, up 60 and upLeft 58, the estimate is 52 and the distances are 2, 8 and
                // 6, so left is chosen.
                const Pixel toLeft = Distance(up - upLeft);
                const Pixel toUp = Distance(left - upLeft);
                const Pixel toUpLeft = Distance(left + up - upLeft - upLeft);
                const Pixel upOrCorner = toUp <= toUpLeft ? up : upLeft;
                // Ties go to left, then up, then the corner, as the format demands; another order
                // would decode wrong colours. The comparisons give a mask for each channel, hence
                // & and not &&.
                const Pixel predicted = ((toLeft <= toUp) & (toLeft <= toUpLeft)) ? left : upOrCorner;
                left = StoreSum<Step>(out + i, Load<Step>(in + i), predicted);
                upLeft = up;
            }
            return true;
        default: return false;
    }
}

// The function for pixels of n bytes is at index n - 1.
constexpr std::array Unfilters = {Unfilter<1>, Unfilter<2>, Unfilter<3>, Unfilter<4>};

using Colours = std::array<std::array<std::uint8_t, 4>, 256>;

// The table has 256 entries however short the palette is, so an index of up to 8 bits stays inside
// it. Entries without a colour are black, and those without an alpha value are opaque.
Colours PaletteColours(Bytes rgb, Bytes alpha) {
    Colours colours{};
    for (std::size_t i = 0; i < colours.size(); ++i) {
        if (3 * i + 2 < rgb.size()) std::copy_n(&rgb[3 * i], 3, colours[i].begin());
        colours[i][3] = i < alpha.size() ? alpha[i] : 255;
    }
    return colours;
}

// Converts one row to four bytes for each pixel.
void ToRgba(const std::uint8_t* row, std::size_t width, int colour, int bits, const Colours& palette,
            std::uint8_t* out) {
    const auto depth = static_cast<std::size_t>(bits);
    // Rgba has no case, because Decode unfilters such rows straight into the output.
    for (std::size_t x = 0; x < width; ++x, out += 4) switch (colour) {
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
                const std::size_t bit = x * depth;
                const std::size_t mask = (1u << depth) - 1;
                // The first pixel is in the highest bits of a byte. With 2 bits, pixel 5 begins at
                // bit 10: byte 1 is shifted right by 8 - 2 - 2 = 4 and masked with 3.
                const std::size_t index = row[bit / 8] >> (8 - depth - bit % 8) & mask;
                std::copy_n(palette[index].begin(), 4, out);
                break;
            }
        }
}

}  // namespace

std::int32_t PlainPng::ReadInt32(Bytes bytes, std::size_t position) {
    if (position > bytes.size() || bytes.size() - position < 4) throw IndexException("no four bytes there");
    // Shifting as unsigned keeps a first byte of 128 or more from overflowing an int. Such numbers
    // come out negative, which Open rejects for lengths and dimensions.
    return static_cast<std::int32_t>(std::uint32_t{bytes[position]} << 24 |
                                     std::uint32_t{bytes[position + 1]} << 16 |
                                     std::uint32_t{bytes[position + 2]} << 8 | bytes[position + 3]);
}

std::optional<PlainPng> PlainPng::Open(Bytes file) {
    constexpr std::array<std::uint8_t, 4> signature = {0x89, 'P', 'N', 'G'};
    // The signature has 8 bytes; the header chunk has 4 for its length, 4 for its type, 13 of data
    // and 4 for its checksum.
    constexpr std::size_t headerEnd = 33;
    if (file.size() < headerEnd || !std::ranges::equal(file.first(4), signature)) return std::nullopt;
    PlainPng png;
    int interlace = 0;
    png._compressed.reserve(file.size());
    for (std::size_t offset = 8; offset + 8 <= file.size();) {
        const std::int32_t length = ReadInt32(file, offset);
        const std::string_view type(reinterpret_cast<const char*>(&file[offset + 4]), 4);
        offset += 8;
        // Compared with what is left of the file, so that the subspan below stays inside it.
        if (length < 0 || static_cast<std::size_t>(length) > file.size() - offset) return std::nullopt;
        const Bytes data = file.subspan(offset, static_cast<std::size_t>(length));
        if (type == "IHDR") {
            if (file.size() - offset < 13) throw IndexException("PNG header cut short");
            png._width = ReadInt32(file, offset);
            png._height = ReadInt32(file, offset + 4);
            png._depth = file[offset + 8];
            png._colour = file[offset + 9];
            interlace = file[offset + 12];
        } else if (type == "PLTE") {
            png._palette = data;
        } else if (type == "tRNS") {
            png._transparency = data;
        } else if (type == "IDAT") {
            // The chunks are pieces of a single zlib stream and can only be inflated when joined
            // in file order.
            png._compressed.insert(png._compressed.end(), data.begin(), data.end());
        } else if (type == "IEND") {
            break;
        }
        offset += data.size() + 4;  // past the checksum
    }
    // Decode skips the first two compressed bytes, so there must be at least that many.
    if (png._width < 1 || png._height < 1 || interlace != 0 || png._compressed.size() < 2)
        return std::nullopt;
    const int bits = png._depth, colour = png._colour;
    const bool isPalette = colour == Palette && !png._palette.empty();
    if (Channels(colour) == 0 || (colour == Palette && !isPalette)) return std::nullopt;
    // Less than 8 bits are accepted only for palettes. Together with the channel check, this
    // limits a pixel to 4 bytes, the largest that Unfilters has a function for.
    if (bits != 8 && !(isPalette && (bits == 4 || bits == 2 || bits == 1))) return std::nullopt;
    // This is the highest compression ratio of deflate. A header that asks for more is damaged.
    constexpr std::size_t mostExpansion = 1032;
    // Keeps a small file from causing a huge allocation. An RGBA picture of 1000 x 1000 has
    // 4001000 filtered bytes and so needs at least 3876 compressed ones.
    if (png.FilteredSize() / mostExpansion > png._compressed.size()) return std::nullopt;
    // Calculated in 64 bits, since the product may not fit an int. A square of 23170 pixels just
    // passes; 23171 is too large.
    if (std::int64_t{4} * png._width * png._height > INT32_MAX)
        throw OutOfMemoryException("picture too large");
    return png;
}

// In a palette picture the same chunk holds alpha values for the entries, and Decode does use
// those.
bool PlainPng::HasTransparentColour() const { return _colour != Palette && !_transparency.empty(); }

std::size_t PlainPng::RowLength() const {
    // Rounds up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2 bytes.
    return (static_cast<std::size_t>(_width) * static_cast<std::size_t>(Channels(_colour) * _depth) + 7) / 8;
}

std::size_t PlainPng::FilteredSize() const {
    // Before each row is one byte with the number of its filter.
    return (RowLength() + 1) * static_cast<std::size_t>(_height);
}

bool PlainPng::Decode(std::span<std::uint8_t> rgba, CheckSum checkSum) const {
    const std::size_t size = FilteredSize();
    const std::size_t length = RowLength();
    const auto width = static_cast<std::size_t>(_width);
    // The rows are written from the end of `rgba` backwards, so only the exact size makes the last
    // one end at its beginning.
    if (rgba.size() != 4 * width * static_cast<std::size_t>(_height))
        throw ArgumentException("no room for just this picture");
    // Left uninitialised, because the rows are read only if inflating has filled all of them.
    const auto rows = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    // Skips the two bytes of the zlib header.
    if (InflateInto(Bytes(_compressed).subspan(2), {rows.get(), size}) < size) return false;
    if (checkSum == CheckSum::Compared &&
        static_cast<std::int32_t>(libdeflate_adler32(1, rows.get(), size)) !=
            ReadInt32(_compressed, _compressed.size() - 4))
        return false;

    const auto unfilter =
        Unfilters[static_cast<std::size_t>(std::max(1, Channels(_colour) * _depth / 8)) - 1];
    const Colours palette = PaletteColours(_palette, _transparency);
    // The format treats the row above the first one as zeros.
    const ByteBuffer zeros(length);
    const std::uint8_t* above = zeros.data();
    std::uint8_t* out = rgba.data() + rgba.size();
    for (std::uint8_t* in = rows.get(); in < rows.get() + size; in += length + 1) {
        out -= 4 * width;
        // RGBA rows go directly to their final place. Others are unfiltered where they are and
        // converted afterwards, because the next row needs the bytes from before the conversion as
        // `above`.
        std::uint8_t* const row = _colour == Rgba ? out : in + 1;
        // Fails for a filter number above 4. The rows written until then remain in `rgba`.
        if (!unfilter(in[0], in + 1, above, row, length)) return false;
        if (_colour != Rgba) ToRgba(row, width, _colour, _depth, palette, out);
        above = row;
    }
    return true;
}

}  // namespace Velmora::Platform

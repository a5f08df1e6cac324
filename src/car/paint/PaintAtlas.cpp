/*
 * Mixes a mask, three paints and decals into the pixels of a car's body texture. Compose rents a
 * buffer, fills it in bands on the shared worker pool, and then pastes the images of parts over
 * the result. It relies on a mask of exactly Size pixels, which MaskTo512 provides. Pixels are
 * stored from the bottom row up while positions count from the top, and PasteOnto converts between
 * the two. TextureWithImageAt uses the same pasting for textures with a single image, and caches
 * them by image and position.
 */
#include "car/paint/PaintAtlas.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <tuple>

#include "base/Forever.h"
#include "base/LastUses.h"
#include "base/WorkerPool.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Free holds only buffers that are not empty, at most Capacity of them. Hold Mutex for any access
// to it.
struct Pool {
    std::mutex Mutex;
    std::vector<Pixels> Free;
};
Pool& SharedPool() {
    static Pool& pool = Forever<Pool>();
    return pool;
}

}  // namespace

// ---- The pool

Pixels PixelPool::Rent(std::size_t count) {
    {
        // The lock covers only the search. A new buffer is allocated after this block, so that
        // other threads need not wait for it.
        const std::scoped_lock lock(SharedPool().Mutex);
        auto& free = SharedPool().Free;
        while (!free.empty()) {
            Pixels px = std::move(free.back());
            free.pop_back();
            // A buffer of another size is not put back but freed, so leftovers of a size no longer
            // wanted do not fill up the pool.
            if (px.size() == count) return px;
        }
    }
    return Pixels(count);
}

void PixelPool::Return(Pixels px) {
    const std::scoped_lock lock(SharedPool().Mutex);
    // Empty buffers would take up places without being of use. When the pool is full, the buffer
    // is simply freed.
    if (!px.empty() && SharedPool().Free.size() < Capacity) SharedPool().Free.push_back(std::move(px));
}

// ---- Masks

Pixels PaintAtlas::MaskTo512(Bitmap image) {
    const int width = image.Width;
    // A width of 1024 passes and gives blocks of 2 x 2 pixels; 256 is too small, and 768 is not a
    // multiple of 512.
    if (image.Height != width || width < Edge || width % Edge != 0) return {};
    if (width == Edge) return std::move(image.Pixels);
    const int block = width / Edge;
    const std::span<const Colour32> source = image.Pixels;
    Pixels px(Size);
    auto target = px.begin();
    for (int row = 0; row < Edge; ++row)
        for (int column = 0; column < Edge; ++column) {
            int r = 0, g = 0, b = 0, a = 0;
            for (int y = row * block; y < (row + 1) * block; ++y) {
                // Index of the block's first pixel in source row y. With a width of 1024, target
                // row 1 and column 3 cover source rows 2 and 3, columns 6 and 7, so the first
                // start is 2 * 1024 + 6 = 2054.
                const auto start = static_cast<std::size_t>(y * width + column * block);
                for (const Colour32& c : source.subspan(start, static_cast<std::size_t>(block))) {
                    r += c.R;
                    g += c.G;
                    b += c.B;
                    a += c.A;
                }
            }
            // The division rounds down: in a block of 4 pixels a sum of 1019 becomes 254.
            const auto mean = [count = block * block](int sum) {
                return static_cast<std::uint8_t>(sum / count);
            };
            *target++ = {mean(r), mean(g), mean(b), mean(a)};
        }
    return px;
}

// ---- Composing

Pixels PaintAtlas::Compose() const {
    // A rented buffer may still hold an older atlas, so both branches below must write every
    // pixel.
    Pixels px = PixelPool::Rent(Size);
    if (Mask.empty()) {
        // Alpha is the gloss, so the black body has full gloss.
        std::ranges::fill(px, Colour32{0, 0, 0, 255});
    } else {
        // Must divide Size without a remainder, or the last pixels would stay unwritten. Eight
        // bands have 32768 pixels each, which is 64 rows. They do not overlap, so the threads can
        // write to the same buffer without a lock.
        constexpr int bands = 8;
        constexpr std::size_t bandSize = Size / bands;
        WorkerPool::Shared().ForEach(bands, [&](int band) {
            const std::size_t from = bandSize * static_cast<std::size_t>(band);
            const std::size_t to = from + bandSize;
            Decals.empty() ? MixPaints(from, to, px) : MixPaintsAndDecals(from, to, px);
        });
    }
    // Must come after the mixing, which would otherwise overwrite the images. A later image covers
    // an earlier one.
    for (const Paste& image : Pastes) PasteOnto(px, image);
    return px;
}

// Mixes the paints of a car without decals, which is the usual case. Computes with integers, which is faster
// but rounds down, so that colours may differ by 1 from those of MixPaintsAndDecals.
void PaintAtlas::MixPaints(std::size_t from, std::size_t to, Pixels& px) const {
    // Each sum contains two mask bytes as factors, its alpha and an amount, so dividing by 255 *
    // 255 brings it back to the range of a byte.
    constexpr std::uint32_t full = 255 * 255;
    // The largest sum that still gives 255 after the division. Larger ones occur when the amounts
    // add up to more than 255, and are capped. Even the largest possible sum, 3 * 255 * 255 * 255,
    // fits into 32 bits.
    constexpr std::uint32_t most = full * 256 - 1;
    std::array<Colour32, 3> paints;
    for (std::size_t i = 0; i < 3; ++i) {
        paints[i] = ToBytes(Paints[i]);
        // The gloss takes the place of the paint's alpha, so that it is mixed like a fourth colour
        // channel.
        paints[i].A = ToByte(Glosses[i]);
    }
    const auto& [a, b, c] = paints;
    for (std::size_t i = from; i < to; ++i) {
        const Colour32 mask = Mask[i];
        const auto mix = [&mask](std::uint32_t first, std::uint32_t second, std::uint32_t third) {
            // With alpha 255, amounts 128 and 127, and paint values 200 and 100, the sum is 255 *
            // 38300 = 9766500, which gives 150.
            const std::uint32_t sum = mask.A * (mask.R * first + mask.G * second + mask.B * third);
            return static_cast<std::uint8_t>(sum > most ? 255 : sum / full);
        };
        px[i] = {mix(a.R, b.R, c.R), mix(a.G, b.G, c.G), mix(a.B, b.B, c.B), mix(a.A, b.A, c.A)};
    }
}

void PaintAtlas::MixPaintsAndDecals(std::size_t from, std::size_t to, Pixels& px) const {
    const auto fraction = [](std::uint8_t byte) { return static_cast<float>(byte) / 255; };
    // Adds up the three colours, each times its weight and the amount. The result has no alpha.
    const auto mix = [&fraction](const Colour32& weights, const Colours& colours, float amount) {
        const float r = fraction(weights.R);
        const float g = fraction(weights.G);
        const float b = fraction(weights.B);
        return Colour{amount * (r * colours[0].R + g * colours[1].R + b * colours[2].R),
                      amount * (r * colours[0].G + g * colours[1].G + b * colours[2].G),
                      amount * (r * colours[0].B + g * colours[1].B + b * colours[2].B), 0};
    };
    // With these as paints, mix returns the decal's own red, green and blue, times the amount.
    constexpr Colours redGreenBlue{{{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}}};
    for (std::size_t i = from; i < to; ++i) {
        const Colour32 mask = Mask[i];
        const float amount = fraction(mask.A);
        Colour colour = mix(mask, Paints, amount);
        for (const Decal& decal : Decals) {
            const Colour32 d = decal.Px[i];
            const Colour decalColour = mix(d, decal.Paints.value_or(redGreenBlue), amount);
            // A painted decal covers as much as its amounts add up to: 0.2 red and 0.2 green under
            // a mask alpha of 1 give 0.4. Otherwise the decal's own alpha decides, without the
            // mask's.
            const float weight =
                decal.Paints ? std::min(amount * (fraction(d.R) + fraction(d.G) + fraction(d.B)), 1.0f)
                             : fraction(d.A);
            colour = Mix(colour, decalColour, weight);
        }
        // Set after the decals, because the colours from mix have no alpha. The gloss thus depends
        // on the mask alone, even under a decal.
        colour.A = amount * (fraction(mask.R) * Glosses[0] + fraction(mask.G) * Glosses[1] +
                             fraction(mask.B) * Glosses[2]);
        px[i] = ToBytes(colour);
    }
}

// ---- Images on an atlas

void PaintAtlas::PasteOnto(std::span<Colour32> atlas, const Paste& image) {
    // Clips the columns to the atlas. An image 64 wide at X = -10 fills columns 0 to 53, and its
    // copy starts at image column 10.
    const int left = std::max(image.X, 0);
    const int right = std::min(image.X + image.Width, Edge);
    if (left >= right) return;
    for (int imageRow = 0; imageRow < image.Height; ++imageRow) {
        // Turns a position from the top into a row from the bottom. An image 64 high at Y = 384
        // has its lowest row at 512 - 384 - 64 = 64.
        const int row = Edge - image.Y - image.Height + imageRow;
        if (row < 0 || row >= Edge) continue;
        std::copy_n(image.Px.begin() + imageRow * image.Width + (left - image.X), right - left,
                    atlas.begin() + row * Edge + left);
    }
}

static Asset<Texture2D> MakeTexture(const Asset<Texture2D>& image, int x, int y) {
    constexpr int edge = PaintAtlas::Edge;
    auto texture =
        Make<Texture2D>(Texture::Shape{.Width = edge, .Height = edge, .Levels = Texture::AllLevels});
    const std::span<const Colour32> px = image->Pixels();
    PaintAtlas::PasteOnto(texture->Pixels(), {x, y, image->Width(), image->Height(), {px.begin(), px.end()}});
    texture->Upload();
    // The pixels in main memory can go once they are uploaded; Recreate makes them anew from the
    // image.
    texture->DropPixels();
    return texture;
}

Asset<Texture2D> PaintAtlas::TextureWithImageAt(const Asset<Texture2D>& image, int x, int y) {
    using ImageAndPosition = std::tuple<std::uint64_t, int, int>;
    static auto& textures = Forever<std::map<ImageAndPosition, Asset<Texture2D>>>();
    static auto& uses = Forever<LastUses<ImageAndPosition>>();
    const ImageAndPosition key{image.Id(), x, y};
    const auto known = textures.find(key);
    Asset<Texture2D> texture = known == textures.end() ? nullptr : known->second;
    if (!texture) {
        texture = textures[key] = MakeTexture(image, x, y);
        // The function holds its own reference to the image, so the image lives at least as long
        // as this texture and can be pasted again.
        texture->Recreate = [=] { return MakeTexture(image, x, y); };
    }
    uses.Add(key);
    constexpr std::size_t mostUnused = 16;
    // A texture whose one owner is the map belongs to no car. The local variable is a second owner
    // of the texture being returned, which keeps it from being dropped here.
    uses.DropUnused(
        mostUnused, [](const ImageAndPosition& other) { return textures.at(other).HasOneOwner(); },
        [](const ImageAndPosition& other) { textures.erase(other); });
    return texture;
}

}  // namespace Velmora::World

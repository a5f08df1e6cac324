#include "car/paint/PaintAtlas.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <tuple>

#include "base/Forever.h"
#include "base/WorkerPool.h"

namespace Velmora::World {

using namespace Platform;

namespace {

constexpr int bands = 8;

struct Pool {
    std::mutex Gate;
    std::vector<Pixels> Free;
};
Pool& ThePool() {
    static Pool& pool = Forever<Pool>();
    return pool;
}

}  // namespace

// ---- The pool

Pixels PixelPool::Rent(std::size_t count) {
    {
        const std::scoped_lock lock(ThePool().Gate);
        auto& free = ThePool().Free;
        while (!free.empty()) {
            Pixels px = std::move(free.back());
            free.pop_back();
            if (px.size() == count) return px;
        }
    }
    return Pixels(count);
}

void PixelPool::Return(Pixels px) {
    const std::scoped_lock lock(ThePool().Gate);
    if (!px.empty() && ThePool().Free.size() < Most) ThePool().Free.push_back(std::move(px));
}

// ---- Masks

Pixels PaintAtlas::CopyPx(const Asset<Texture2D>& picture) {
    const std::span<const Colour32> from = picture->Pixels();
    Pixels px = PixelPool::Rent(from.size());
    std::ranges::copy(from, px.begin());
    return px;
}

Pixels PaintAtlas::MaskTo512(const Asset<Texture2D>& picture) {
    const int width = picture->Width();
    if (picture->Height() != width || width < 2 * Edge || width % Edge != 0) return {};
    const int a = width / Edge;
    const std::span<const Colour32> from = picture->Pixels();
    Pixels px = PixelPool::Rent(Size);
    auto into = px.begin();
    for (int i = 0; i < Edge; ++i)
        for (int j = 0; j < Edge; ++j) {
            int r = 0, g = 0, b = 0, alpha = 0;
            for (int y = i * a; y < (i + 1) * a; ++y)
                for (const Colour32& c :
                     from.subspan(static_cast<std::size_t>(y * width + j * a), static_cast<std::size_t>(a)))
                    r += c.R, g += c.G, b += c.B, alpha += c.A;
            const auto mean = [count = a * a](int sum) { return static_cast<std::uint8_t>(sum / count); };
            *into++ = {mean(r), mean(g), mean(b), mean(alpha)};
        }
    return px;
}

// ---- Composing

Pixels PaintAtlas::Compose() {
    Pixels px = PixelPool::Rent(Size);
    if (Mask.empty()) {
        std::ranges::fill(px, Colour32{0, 0, 0, 255});
    } else {
        WorkerPool::Shared().ForEach(bands, [&](int band) {
            const std::size_t from = Size / bands * static_cast<std::size_t>(band), to = from + Size / bands;
            Decals.empty() ? MixPaints(from, to, px) : MixDecals(from, to, px);
        });
    }
    for (const Paste& paste : Pastes) Put(px, paste);
    PixelPool::Return(std::move(Mask));
    for (Decal& decal : Decals) PixelPool::Return(std::move(decal.Px));
    return px;
}

void PaintAtlas::MixPaints(std::size_t from, std::size_t to, Pixels& px) const {
    constexpr std::uint32_t full = 255 * 255, most = full * 256 - 1;
    std::array<Colour32, 3> paints;
    for (std::size_t i = 0; i < 3; ++i) {
        paints[i] = ToBytes(Paints[i]);
        paints[i].A = ToByte(Glosses[i]);
    }
    const auto& [a, b, c] = paints;
    for (std::size_t i = from; i < to; ++i) {
        const Colour32 m = Mask[i];
        const auto mix = [&m](std::uint32_t first, std::uint32_t second, std::uint32_t third) {
            const std::uint32_t sum = m.A * (m.R * first + m.G * second + m.B * third);
            return static_cast<std::uint8_t>(sum > most ? 255 : sum / full);
        };
        px[i] = {mix(a.R, b.R, c.R), mix(a.G, b.G, c.G), mix(a.B, b.B, c.B), mix(a.A, b.A, c.A)};
    }
}

void PaintAtlas::MixDecals(std::size_t from, std::size_t to, Pixels& px) const {
    const auto share = [](std::uint8_t byte) { return static_cast<float>(byte) / 255; };
    // So much of each colour, without the alpha.
    const auto mix = [&share](const Colour32& weights, const Colours& of, float amount) {
        const float r = share(weights.R), g = share(weights.G), b = share(weights.B);
        return Colour{amount * (r * of[0].R + g * of[1].R + b * of[2].R),
                      amount * (r * of[0].G + g * of[1].G + b * of[2].G),
                      amount * (r * of[0].B + g * of[1].B + b * of[2].B), 0};
    };
    constexpr Colours own{{{1, 0, 0, 1}, {0, 1, 0, 1}, {0, 0, 1, 1}}};
    for (std::size_t i = from; i < to; ++i) {
        const Colour32 mask = Mask[i];
        const float amount = share(mask.A);
        Colour colour = mix(mask, Paints, amount);
        for (const Decal& decal : Decals) {
            const Colour32 d = decal.Px[i];
            const Colour over = mix(d, decal.Paints.value_or(own), amount);
            const float weight =
                decal.Paints ? std::min(amount * (share(d.R) + share(d.G) + share(d.B)), 1.0f) : share(d.A);
            colour = Mix(colour, over, weight);
        }
        colour.A =
            amount * (share(mask.R) * Glosses[0] + share(mask.G) * Glosses[1] + share(mask.B) * Glosses[2]);
        px[i] = ToBytes(colour);
    }
}

// ---- Pictures on an atlas

void PaintAtlas::Put(std::span<Colour32> atlas, const Paste& paste) {
    const int left = std::max(paste.X, 0), right = std::min(paste.X + paste.Width, Edge);
    if (left >= right) return;
    for (int j = 0; j < paste.Height; ++j) {
        const int row = Edge - paste.Y - paste.Height + j;
        if (row < 0 || row >= Edge) continue;
        std::copy_n(paste.Px.begin() + j * paste.Width + (left - paste.X), right - left,
                    atlas.begin() + row * Edge + left);
    }
}

static Asset<Texture2D> MakeSheet(const Asset<Texture2D>& picture, int x, int y) {
    constexpr int edge = PaintAtlas::Edge;
    auto sheet = Make<Texture2D>(Texture::Shape{.Width = edge, .Height = edge, .Levels = Texture::AllLevels});
    const std::span<const Colour32> px = picture->Pixels();
    PaintAtlas::Put(sheet->Pixels(), {x, y, picture->Width(), picture->Height(), {px.begin(), px.end()}});
    sheet->Upload();
    sheet->DropPixels();
    return sheet;
}

Asset<Texture2D> PaintAtlas::Sheet(const Asset<Texture2D>& picture, int x, int y) {
    static auto& sheets = Forever<std::map<std::tuple<std::uint64_t, int, int>, Asset<Texture2D>>>();
    Asset<Texture2D>& sheet = sheets[{picture.Id(), x, y}];
    if (sheet) return sheet;
    sheet = MakeSheet(picture, x, y);
    sheet->Recreate = [=] { return MakeSheet(picture, x, y); };
    return sheet;
}

}  // namespace Velmora::World

#include "platform/canvas/Graphic.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "platform/canvas/TextLayout.h"

namespace Velmora::Platform {

Colour32 ToBytes(const Colour& colour) {
    const auto byte = [](float part) {
        return static_cast<std::uint8_t>(std::lround(std::clamp(part, 0.0f, 1.0f) * 255));
    };
    return {byte(colour.R), byte(colour.G), byte(colour.B), byte(colour.A)};
}

// ---- Shapes

void UiShape::Use(const Asset<Texture>& picture) {
    if (picture && _next.Picture == picture) return;
    if (picture)
        _next.Picture = picture;
    else
        _next.Picture = Texture2D::White();
    _isNew = true;
}

std::uint32_t UiShape::Vertex(Vec2 at, Vec2 uv, Colour32 tint) {
    if (_solid) tint = ToBytes(*_solid * Colour{1, 1, 1, static_cast<float>(tint.A) / 255});
    _vertices.push_back({_place.ToPixels(at), tint, uv});
    return static_cast<std::uint32_t>(_vertices.size() - 1);
}

void UiShape::Triangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    if (std::exchange(_isNew, false)) {
        const CanvasDraw* last = _draws.empty() ? nullptr : &_draws.back();
        if (!last || last->Picture != _next.Picture || last->Look != _next.Look || last->Clip != _next.Clip) {
            _draws.push_back(_next);
            _draws.back().FirstIndex = _indices.size();
        }
    }
    _indices.insert(_indices.end(), {a, b, c});
    _draws.back().IndexCount += 3;
}

void UiShape::Quad(const Rect& at, const Rect& uv, Colour32 tint) {
    const float right = at.X + at.Width, top = at.Y + at.Height;
    const float u = uv.X + uv.Width, v = uv.Y + uv.Height;
    const std::uint32_t first = Vertex({at.X, at.Y}, {uv.X, uv.Y}, tint);
    Vertex({at.X, top}, {uv.X, v}, tint);
    Vertex({right, top}, {u, v}, tint);
    Vertex({right, at.Y}, {u, uv.Y}, tint);
    Triangle(first, first + 1, first + 2);
    Triangle(first, first + 2, first + 3);
}

// ---- Images

void Image::Fill(UiShape& into) {
    const Rect& box = into.Place().Box;
    const Colour32 tint = ToBytes(TintNow());
    into.Use(Shown.Picture);
    if (!Shown.Picture || Shown.Border <= 0) return into.Quad(box, Shown.Part, tint);

    // Where three columns, or rows, begin and end: on the canvas and in the texture.
    const auto cut = [&](float start, float length, float uv, float uvLength, int texels) {
        const float border = std::min(Shown.Border, length / 2);
        const float part = Shown.Border / static_cast<float>(texels);
        return std::array<Vec2, 4>{{{start, uv},
                                    {start + border, uv + part},
                                    {start + length - border, uv + uvLength - part},
                                    {start + length, uv + uvLength}}};
    };
    const Rect& part = Shown.Part;
    const auto columns = cut(box.X, box.Width, part.X, part.Width, Shown.Picture->Width());
    const auto rows = cut(box.Y, box.Height, part.Y, part.Height, Shown.Picture->Height());
    for (std::size_t y = 0; y < 3; ++y)
        for (std::size_t x = 0; x < 3; ++x) {
            const Vec2 size{columns[x + 1].X - columns[x].X, rows[y + 1].X - rows[y].X};
            if (size.X <= 0 || size.Y <= 0) continue;
            into.Quad({columns[x].X, rows[y].X, size.X, size.Y},
                      {columns[x].Y, rows[y].Y, columns[x + 1].Y - columns[x].Y, rows[y + 1].Y - rows[y].Y},
                      tint);
        }
}

// ---- Texts

Label::Label() : _layout(std::make_unique<TextLayout>()) {}
Label::~Label() = default;

const TextLayout& Label::Layout(const Rect& box) const {
    _layout->Set(Text, Style, {box.Width, box.Height});
    return *_layout;
}

void Label::Fill(UiShape& into) {
    if (!Text.empty()) Layout(into.Place().Box).Fill(into, into.Place().Box, TintNow());
}

}  // namespace Velmora::Platform

/*
 * Turns images and texts into vertices, indices and draw calls. A graphic's AddTriangles sets a
 * texture on the UiMesh and adds quads or triangles; BeginDraw starts a new draw call only if
 * texture, material or clip rectangle differ from the last one. Append joins a finished mesh to
 * another in the same way. Image adds one quad, or up to nine if it has a border, while Label
 * leaves line breaking and glyphs to its TextLayout, which it updates before each use.
 */
#include "platform/canvas/Graphic.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <utility>

#include "platform/canvas/TextLayout.h"

namespace Velmora::Platform {

// ---- Collecting triangles

void UiMesh::Clear() {
    _vertices.clear();
    _indices.clear();
    _draws.clear();
    _next = {};  // it holds a texture and a material
}

void UiMesh::SetTexture(Asset<Texture> texture) {
    // BeginDraw compares the textures later, so setting the same texture again does not cost a
    // draw call.
    _next.Texture = std::move(texture);
    _hasNextChanged = true;
}

std::uint32_t UiMesh::AddVertex(Vec2 position, Vec2 uv, Colour32 tint) {
    // Converts to pixels here, whereas AddQuads takes corners that are already in pixels.
    _vertices.push_back({_placement.ToPixels(position), tint, uv});
    return static_cast<std::uint32_t>(_vertices.size() - 1);
}

void UiMesh::BeginDraw() {
    if (!std::exchange(_hasNextChanged, false)) return;
    if (!_next.Texture) _next.Texture = Texture2D::White();
    const CanvasDraw* last = _draws.empty() ? nullptr : &_draws.back();
    if (last && last->Texture == _next.Texture && last->Material == _next.Material &&
        last->Clip == _next.Clip)
        return;
    // The new call starts at the present end of _indices, so BeginDraw has to run before indices
    // are added. The callers then raise IndexCount.
    _draws.emplace_back(std::move(_next.Texture), _next.Material, _next.Clip, _indices.size());
}

void UiMesh::AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    BeginDraw();
    _indices.insert(_indices.end(), {a, b, c});
    _draws.back().IndexCount += 3;
}

void UiMesh::AddQuads(std::span<const CanvasVertex> corners) {
    // Returns before BeginDraw, which could otherwise leave a draw call without triangles.
    if (corners.empty()) return;
    BeginDraw();
    auto first = static_cast<std::uint32_t>(_vertices.size());
    _vertices.insert(_vertices.end(), corners.begin(), corners.end());
    const std::size_t start = _indices.size();
    // The number of corners should be a multiple of 4: 8 corners give 12 indices, but with 6 the
    // last two would not be drawn.
    const std::size_t count = corners.size() / 4 * 6;  // two triangles for each rectangle
    _indices.resize(start + count);
    for (std::size_t i = start; i < _indices.size(); i += 6, first += 4) {
        std::uint32_t* index = &_indices[i];
        // The triangles are 0, 1, 2 and 0, 2, 3, counted from `first`, and share the diagonal from
        // the lower left to the upper right corner.
        index[0] = index[3] = first;
        index[1] = first + 1;
        index[2] = index[4] = first + 2;
        index[5] = first + 3;
    }
    _draws.back().IndexCount += count;
}

void UiMesh::AddQuad(const Rect& area, const Rect& uv, Colour32 tint) {
    // Only two opposite corners are converted. The other two combine their coordinates, so the
    // sides are always parallel to the axes.
    const Vec2 low = _placement.ToPixels({area.X, area.Y});
    const Vec2 high = _placement.ToPixels({area.X + area.Width, area.Y + area.Height});
    const float u = uv.X + uv.Width;
    const float v = uv.Y + uv.Height;
    const std::array<CanvasVertex, 4> corners{{{low, tint, {uv.X, uv.Y}},
                                               {{low.X, high.Y}, tint, {uv.X, v}},
                                               {high, tint, {u, v}},
                                               {{high.X, low.Y}, tint, {u, uv.Y}}}};
    AddQuads(corners);
}

void UiMesh::Append(const UiMesh& other, Vec2 offset, const Colour* tint) {
    // The other mesh counts its vertices from 0. If this one already has 40, index 2 becomes 42.
    // The number has to be read before the vertices are added.
    const auto first = static_cast<std::uint32_t>(_vertices.size());
    for (CanvasVertex vertex : other._vertices) {
        vertex.Position = vertex.Position + offset;
        // A vertex with alpha 128 and a tint with alpha 0.5 give about 0.25, so the soft edges of
        // glyphs survive in an outline.
        if (tint) vertex.Tint = ToBytes(*tint * Colour{1, 1, 1, static_cast<float>(vertex.Tint.A) / 255});
        _vertices.push_back(vertex);
    }
    // Goes call by call to keep the order of drawing. The first one may merge with the last call
    // of this mesh.
    for (const CanvasDraw& draw : other._draws) {
        _next = {.Texture = draw.Texture, .Material = draw.Material, .Clip = draw.Clip};
        _hasNextChanged = true;
        BeginDraw();
        for (std::size_t i = 0; i < draw.IndexCount; ++i)
            _indices.push_back(first + other._indices[draw.FirstIndex + i]);
        _draws.back().IndexCount += draw.IndexCount;
    }
}

// ---- Images

// Whether a part of the rectangle is inside of the other one. Its width and height are negative if it is
// mirrored.
static bool IsPartlyIn(const Rect& clip, const Rect& rect) {
    // With X = 100 and a width of -50, left is 50 and right is 100. The braces make minmax return
    // copies; references to these temporary sums would dangle.
    const auto [left, right] = std::minmax({rect.X, rect.X + rect.Width});
    const auto [low, high] = std::minmax({rect.Y, rect.Y + rect.Height});
    return right > clip.X && left < clip.X + clip.Width && high > clip.Y && low < clip.Y + clip.Height;
}

void Image::AddTriangles(UiMesh& into) {
    // An image that was scrolled out of a list would only cost draw calls. Its outline may still be visible.
    if (!Edge && !IsPartlyIn(into.Clip(), into.Placement().Pixels())) return;
    const Rect& box = into.Placement().Box;
    const Colour32 tint = ToBytes(CurrentTint());
    into.SetTexture(Shown.Texture);
    // Past this line there is a texture, which the division below needs for its size in texels.
    if (!Shown.Texture || Shown.Border <= 0) return into.AddQuad(box, Shown.Part, tint);

    // Divides the image into three columns or rows: the border, the middle and the border. Returns where they
    // begin and end on the canvas (X) and in the texture (Y).
    const auto divide = [&](float start, float length, float uv, float uvLength, int texels) {
        // Two borders of 10 do not fit into a length of 12, so each shrinks to 6 and the middle
        // vanishes. The texture's border is not cut but squeezed.
        const float border = std::min(Shown.Border, length / 2);
        const float uvBorder = Shown.Border / static_cast<float>(texels);
        return std::array<Vec2, 4>{{{start, uv},
                                    {start + border, uv + uvBorder},
                                    {start + length - border, uv + uvLength - uvBorder},
                                    {start + length, uv + uvLength}}};
    };
    const Rect& part = Shown.Part;
    // With a box from 100 to 300, a border of 16 and a whole texture 64 texels wide, the columns
    // are at 100, 116, 284 and 300, and at 0, 0.25, 0.75 and 1 in the texture.
    const auto columns = divide(box.X, box.Width, part.X, part.Width, Shown.Texture->Width());
    const auto rows = divide(box.Y, box.Height, part.Y, part.Height, Shown.Texture->Height());
    for (std::size_t y = 0; y < 3; ++y)
        for (std::size_t x = 0; x < 3; ++x) {
            const Vec2 size{columns[x + 1].X - columns[x].X, rows[y + 1].X - rows[y].X};
            if (size.X <= 0 || size.Y <= 0) continue;
            into.AddQuad(
                {columns[x].X, rows[y].X, size.X, size.Y},
                {columns[x].Y, rows[y].Y, columns[x + 1].Y - columns[x].Y, rows[y + 1].Y - rows[y].Y}, tint);
        }
}

// ---- Texts

Label::Label() : _layout(std::make_unique<TextLayout>()) {}
// Defined here because unique_ptr can only delete a TextLayout where that type is complete.
Label::~Label() = default;

// All callers share one TextLayout, so the next call with another size or text changes what the
// returned reference shows.
const TextLayout& Label::Layout(const Rect& box) const {
    _layout->Update(Text, Style, {box.Width, box.Height});
    return *_layout;
}

float Label::HeightAt(float width) const {
    // The infinite height keeps the label's present height from affecting the result.
    return Layout({0, 0, width, std::numeric_limits<float>::infinity()}).Height();
}

float Label::TextWidth() const { return Layout(Box()->Placement().Box).Width(); }

void Label::AddTriangles(UiMesh& into) {
    if (Text.empty()) return;
    Rect box = into.Placement().Box;
    // Brings _layout up to date with the text and style. Shift moves only the box afterwards, so
    // scrolling does not change the size that the layout depends on.
    Layout(box);
    box.X += Shift;
    _layout->AddTriangles(into, box, CurrentTint());
}

}  // namespace Velmora::Platform

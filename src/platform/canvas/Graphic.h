// Everything that is visible on a canvas: images, texts, and shapes that you draw in a class derived from
// Graphic.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/canvas/Canvas.h"
#include "platform/canvas/TextStyle.h"
#include "platform/drawing/Drawing.h"

namespace Velmora::Platform {

class TextLayout;

// Collects the triangles of a graphic. Except where pixels are mentioned, positions are in units of the
// canvas, relative to the pivot of the graphic's rectangle.
class UiMesh {
  public:
    const UiPlacement& Placement() const { return _placement; }  // where the graphic's rectangle is
    const Rect& Clip() const { return _next.Clip; }              // the visible area, in pixels

    // Sets the texture of the triangles that are added from now on. An empty handle makes them white.
    void SetTexture(Asset<Texture> texture);
    // Returns the number of the vertex, for AddTriangle.
    std::uint32_t AddVertex(Vec2 position, Vec2 uv, Colour32 tint);
    void AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c);
    // Adds a rectangle that shows the part `uv` of the texture.
    void AddQuad(const Rect& area, const Rect& uv, Colour32 tint);
    // Adds rectangles. Each has four corners, clockwise from the lower left one, with positions in pixels.
    void AddQuads(std::span<const CanvasVertex> corners);

  private:
    friend class UiPainter;
    // Begins a new draw call if the last one has another texture, material or clip rectangle.
    void BeginDraw();
    // Adds all triangles of another mesh, moved by `offset` pixels. If `tint` is not nullptr, it replaces
    // their colours, and its alpha is multiplied by theirs.
    void Append(const UiMesh& other, Vec2 offset, const Colour* tint);
    void Clear();

    std::vector<CanvasVertex> _vertices;
    std::vector<std::uint32_t> _indices;
    std::vector<CanvasDraw> _draws;
    UiPlacement _placement;
    // The texture, material and clip rectangle of the triangles that come next. BeginDraw moves the texture
    // into a new draw call.
    CanvasDraw _next;
    bool _hasNextChanged = true;  // whether _next has changed since the last call of BeginDraw
};

// The base class of everything that is visible on a canvas. It covers the rectangle (UiRect) of its object.
class Graphic : public Component {
  public:
    Colour Tint;
    bool CatchesClicks = true;           // prevents clicks from reaching the graphics below this one
    Asset<Platform::Material> Material;  // if it is empty, the texture is drawn with the tint

    // An outline consists of four copies behind the graphic. They are moved diagonally by the offset.
    struct Outline {
        Colour Tint = Colour::Black();
        Vec2 Offset{1, -1};
    };
    std::optional<Outline> Edge;

    // Returns the rectangle that the graphic covers.
    Ref<UiRect> Box() const { return Object()->Get<UiRect>(); }

    // Adds the triangles of the graphic to `into`. This is called in every frame while the graphic is on.
    virtual void AddTriangles(UiMesh& into) = 0;

    // A control multiplies the tint of its graphic by this one to show its state, for example that it is
    // pressed.
    Colour StateTint;
    Colour CurrentTint() const { return Tint * StateTint; }
};

// A texture, or a part of one.
struct Sprite {
    Asset<Platform::Texture> Texture;  // if it is empty, the sprite is white
    // The width of the texture's border in texels. The border is drawn with the same width in units, so that
    // only the middle of the texture is stretched.
    float Border = 0;
    Rect Part{0, 0, 1, 1};  // in texture coordinates
};

class Image : public Graphic {
  public:
    Sprite Shown;
    void AddTriangles(UiMesh& into) override;
};

// Shows a text. Emoji keep their own colours; only the alpha of the tint changes them.
class Label : public Graphic {
  public:
    Label();
    ~Label() override;

    std::string Text;
    TextStyle Style;
    // How far the text is to the right of the place that Style.Align gives it, in units. TextInput scrolls
    // long texts with it. Only for use within this library.
    float Shift = 0;

    // Returns how high the label has to be to show all lines of its text if it is this wide, in units.
    float HeightAt(float width) const;
    // Returns the width of the text in units. If it has several lines, that is the width of the longest one.
    float TextWidth() const;
    void AddTriangles(UiMesh& into) override;
    // Returns the layout of the text in a rectangle of this size. Only for use within this library.
    const TextLayout& Layout(const Rect& box) const;

  private:
    std::unique_ptr<TextLayout> _layout;
};

}  // namespace Velmora::Platform

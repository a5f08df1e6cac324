// What is seen on a canvas: images, texts, and shapes that a class of its own draws.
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

// Takes the triangles of a graphic. Lengths are in units of the canvas from the pivot of the rectangle.
class UiMesh {
  public:
    const UiPlacement& Placement() const { return _place; }
    const Rect& Clip() const { return _next.Clip; }  // what shows, in pixels

    // For the triangles that follow; white when there is none.
    void SetTexture(const Asset<Texture>& texture);
    // Gives its number.
    std::uint32_t AddVertex(Vec2 at, Vec2 uv, Colour32 tint);
    void AddTriangle(std::uint32_t a, std::uint32_t b, std::uint32_t c);
    void AddQuad(const Rect& at, const Rect& uv, Colour32 tint);
    // Corners in pixels, four each, clockwise from the lower left one.
    void AddQuads(std::span<const CanvasVertex> corners);

  private:
    friend class UiPainter;
    void BeginDraw();
    // All of another shape, moved by so many pixels, and in one colour where one is given.
    void Append(const UiMesh& other, Vec2 offset, const Colour* tint);
    void Clear() { _vertices.clear(), _indices.clear(), _draws.clear(); }

    std::vector<CanvasVertex> _vertices;
    std::vector<std::uint32_t> _indices;
    std::vector<CanvasDraw> _draws;
    UiPlacement _place;
    CanvasDraw _next;    // what the next triangle needs
    bool _isNew = true;  // the last draw may lack it
};

class Graphic : public Component {
  public:
    Colour Tint;
    bool CatchesClicks = true;
    Asset<Platform::Material> Material;  // none for the plain one

    // Drawn around it, at the offset to all four sides.
    struct Outline {
        Colour Tint = Colour::Black();
        Vec2 Offset{1, -1};
    };
    std::optional<Outline> Edge;

    Ref<UiRect> Box() const { return Object()->Get<UiRect>(); }

    // Called in every frame in which it shows.
    virtual void AddTriangles(UiMesh& into) = 0;

    // How a control shows what state it is in.
    Colour State;
    Colour CurrentTint() const { return Tint * State; }
};

// A texture or a part of it. The border, in texels, keeps its size when the rest is stretched.
struct Sprite {
    Asset<Platform::Texture> Texture;  // white when there is none
    float Border = 0;
    Rect Part{0, 0, 1, 1};
};

class Image : public Graphic {
  public:
    Sprite Shown;
    void AddTriangles(UiMesh& into) override;
};

class Label : public Graphic {
  public:
    Label();
    ~Label() override;

    std::string Text;
    TextStyle Style;

    void AddTriangles(UiMesh& into) override;
    // As it stands in such a rectangle; for the sources of this room.
    const TextLayout& Layout(const Rect& box) const;

  private:
    std::unique_ptr<TextLayout> _layout;
};

}  // namespace Velmora::Platform

/*
 * Walks the object trees of the canvases and turns their graphics into one mesh for the renderer.
 * Drawing and the search for a clicked graphic share Visit, so they agree on order, placement and
 * clipping. CollectTriangles and CollectGuiTriangles append to _collected, where later triangles
 * lie over earlier ones. DrawCollected must follow them: it submits the mesh and empties it for
 * the next camera or the screen.
 */
#include "platform/canvas/UiPainter.h"

#include <algorithm>
#include <utility>

#include "platform/canvas/FontFace.h"
#include "platform/canvas/GlyphAtlas.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/TextLayout.h"
#include "platform/drawing/SceneDrawing.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

// Rectangles that do not meet give a size of 0 instead of a negative one: for x from 0 to 10 and
// from 20 to 30, the width is max(0, 10 - 20) = 0. Such a rectangle contains no pixel.
static Rect Intersection(const Rect& a, const Rect& b) {
    const float x = std::max(a.X, b.X);
    const float y = std::max(a.Y, b.Y);
    return {x, y, std::max(0.0f, std::min(a.X + a.Width, b.X + b.Width) - x),
            std::max(0.0f, std::min(a.Y + a.Height, b.Y + b.Height) - y)};
}

UiPainter& UiPainter::Get() {
    static UiPainter painter;
    return painter;
}

UiPainter::UiPainter() {
    SceneDrawing::Get().DrawCanvases = [this](const Camera& camera) { DrawCanvasesOf(camera); };
}

// ---- Finding graphics

template <class F>
void UiPainter::Visit(SceneObject& object, const UiPlacement& placement, const Rect& clip, F& visit) {
    object.ForEachComponent<Graphic>([&](Graphic& graphic) {
        if (graphic.IsOn()) visit(graphic, placement, clip);
    });
    for (std::size_t i = 0; i < object.ChildCount(); ++i) {
        const Ref<SceneObject> child = object.Child(i);
        if (!child || !child->IsActive()) continue;  // a graphic may destroy objects while it is drawn
        UiRect* const rect = child->Get<UiRect>().OrNull();
        // A canvas below another one has its own entry in Canvases, so entering it here would
        // visit its graphics twice. A child without a UiRect is skipped together with everything
        // below it.
        if (!rect || CastTo<Canvas>(rect)) continue;
        // Comes before PlacementIn, so that what Arrange changes in the rectangle already counts
        // in this pass.
        Scene::CallAndLogErrors(*rect, "Arrange", [&] { rect->Arrange(); });
        if (!rect->Exists()) continue;  // its memory is only released at the end of the frame
        const UiPlacement childPlacement = rect->PlacementIn(placement);
        // The clip can only shrink on the way down. It also applies to the graphics of the
        // clipping object itself.
        const Rect childClip = rect->ClipsChildren ? Intersection(clip, childPlacement.Pixels()) : clip;
        Visit(*child, childPlacement, childClip, visit);
    }
}

template <class F> void UiPainter::Visit(const Camera* seenBy, F visit) {
    // The id decides between canvases of equal order, so that they do not swap places from frame
    // to frame.
    std::ranges::sort(Canvases, {},
                      [](const Canvas* canvas) { return std::pair(canvas->Order, canvas->Id()); });
    for (std::size_t i = 0; i < Canvases.size(); ++i) {  // `visit` may add canvases
        const Canvas& canvas = *Canvases[i];
        if (!canvas.Exists() || canvas.SeenBy.Id() != (seenBy ? seenBy->Id() : 0)) continue;
        const UiPlacement placement = canvas.Placement();
        Visit(*canvas.Object(), placement, placement.Pixels(), visit);
    }
}

Ref<Graphic> UiPainter::GraphicAt(Vec2 pixel) {
    Ref<Graphic> found;
    Visit(nullptr, [&](Graphic& graphic, const UiPlacement& placement, const Rect& clip) {
        // Later graphics lie on top, so each hit replaces the one before. A part that is clipped
        // away catches nothing.
        if (graphic.CatchesClicks && Intersection(placement.Pixels(), clip).Contains(pixel)) found = &graphic;
    });
    return found;
}

// ---- Drawing them

void UiPainter::CollectTriangles(Graphic& graphic, const UiPlacement& placement, const Rect& clip) {
    const std::optional<Graphic::Outline> edge = graphic.Edge;  // a copy, because AddTriangles may change it
    UiMesh& mesh = edge ? _outlined : _collected;
    mesh._placement = placement;
    mesh._next = {.Material = graphic.Material, .Clip = clip};  // white, unless the graphic sets a texture
    mesh._hasNextChanged = true;
    Scene::CallAndLogErrors(graphic, "AddTriangles", [&] { graphic.AddTriangles(mesh); });
    if (!edge) return;
    // From units to pixels: an offset of (1, 1) at a scale of 2 puts the copies 2 pixels away in
    // both directions.
    const Vec2 offset = edge->Offset * placement.Scale;
    for (const Vec2 direction : {Vec2{1, 1}, Vec2{1, -1}, Vec2{-1, 1}, Vec2{-1, -1}})
        _collected.Append(_outlined, offset * direction, &edge->Tint);
    // The original comes last, so that it covers the middle of its four tinted copies.
    _collected.Append(_outlined, {}, nullptr);
    _outlined.Clear();
}

void UiPainter::DrawCollected() {
    // Must precede DrawCanvas, so that glyphs which entered the atlas during collecting are there
    // when they are drawn.
    GlyphAtlas::Get().Upload();
    if (!_collected._draws.empty())
        Drawing::Current().DrawCanvas({_collected._vertices, _collected._indices, _collected._draws});
    _collected.Clear();
}

void UiPainter::DrawCanvasesOf(const Camera& camera) {
    Visit(&camera, [&](auto&... arguments) { CollectTriangles(arguments...); });
    DrawCollected();
}

void UiPainter::DrawScreen() {
    PrepareSystemFonts();  // early, so that the first emoji hardly has to wait
    Gui::CollectItems();   // first, because DrawGui may show or change a canvas
    Visit(nullptr, [&](auto&... arguments) { CollectTriangles(arguments...); });
    CollectGuiTriangles();
    DrawCollected();
}

void UiPainter::CollectGuiTriangles() {
    // Kept between frames and matched only by position: the third text of a frame gets the layout
    // that the third one had before.
    static std::vector<TextLayout> layouts;  // of the texts, in their order
    std::size_t texts = 0;
    const auto [width, height] = Screen::Size();
    const Rect whole{0, 0, static_cast<float>(width), static_cast<float>(height)};
    _collected._placement = {.Scale = {1, 1}, .Box = whole};
    _collected._next = {.Clip = whole};
    _collected._hasNextChanged = true;
    // On a screen 1080 pixels high, an item with Y = 10 and a height of 20 gets the lower edge
    // 1080 - 10 - 20 = 1050.
    for (const Gui::Item& item : Gui::Drawn()) {
        // The GUI counts from the upper left corner of the screen, the renderer from the lower left one.
        const Rect box{item.Area.X, whole.Height - item.Area.Y - item.Area.Height, item.Area.Width,
                       item.Area.Height};
        if (item.Text.empty()) {
            // A text before this item may have left its own texture set.
            _collected.SetTexture({});
            _collected.AddQuad(box, {}, ToBytes(item.Tint));
        } else {
            if (texts == layouts.size()) layouts.emplace_back();
            TextLayout& layout = layouts[texts++];
            layout.Update(item.Text, item.Style, {box.Width, box.Height});
            layout.AddTriangles(_collected, box, item.Tint);
        }
    }
    // Drops the layouts that this frame did not need: after 5 texts and then 3, the last two go.
    layouts.resize(texts);
}

}  // namespace Velmora::Platform

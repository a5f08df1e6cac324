#include "platform/canvas/UiPainter.h"

#include <algorithm>
#include <utility>

#include "platform/canvas/GlyphAtlas.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/TextLayout.h"
#include "platform/drawing/SceneDrawing.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

static Rect Common(const Rect& a, const Rect& b) {
    const float x = std::max(a.X, b.X), y = std::max(a.Y, b.Y);
    return {x, y, std::max(0.0f, std::min(a.X + a.Width, b.X + b.Width) - x),
            std::max(0.0f, std::min(a.Y + a.Height, b.Y + b.Height) - y)};
}

UiPainter& UiPainter::Get() {
    static UiPainter painter;
    return painter;
}

UiPainter::UiPainter() {
    SceneDrawing::Get().Canvases = [this](const Camera& camera) { DrawFor(camera); };
}

// ---- The tree

template <class F>
void UiPainter::Visit(SceneObject& object, const UiPlacement& place, const Rect& clip, F& visit) {
    object.ForEachComponent<Graphic>([&](Graphic& graphic) {
        if (graphic.IsOn()) visit(graphic, place, clip);
    });
    for (std::size_t i = 0; i < object.ChildCount(); ++i) {
        const Ref<SceneObject> child = object.Child(i);
        if (!child || !child->IsActive()) continue;  // what is drawn may destroy anything
        const Ref<UiRect> rect = child->Get<UiRect>();
        if (!rect || dynamic_cast<Canvas*>(&*rect)) continue;
        Scene::CallAndLogErrors("Arrange", [&] { rect->Arrange(); });
        if (!rect) continue;
        const UiPlacement below = rect->PlacementIn(place);
        Visit(*child, below, rect->ClipsChildren ? Common(clip, below.Pixels()) : clip, visit);
    }
}

template <class F> void UiPainter::Visit(const Camera* seenBy, F visit) {
    std::ranges::sort(Canvases, {},
                      [](const Canvas* canvas) { return std::pair(canvas->Order, canvas->Id()); });
    for (std::size_t i = 0; i < Canvases.size(); ++i) {  // a visit may add some
        const Canvas& canvas = *Canvases[i];
        if (!canvas.Exists() || canvas.SeenBy.Id() != (seenBy ? seenBy->Id() : 0)) continue;
        const UiPlacement place = canvas.Placement();
        Visit(*canvas.Object(), place, place.Pixels(), visit);
    }
}

Ref<Graphic> UiPainter::At(Vec2 pixel) {
    Ref<Graphic> found;
    Visit(nullptr, [&](Graphic& graphic, const UiPlacement& place, const Rect& clip) {
        if (graphic.CatchesClicks && Common(place.Pixels(), clip).Contains(pixel)) found = &graphic;
    });
    return found;
}

// ---- Drawing

void UiPainter::Fill(Graphic& graphic, const UiPlacement& place, const Rect& clip) {
    const std::optional<Graphic::Outline> edge = graphic.Edge;  // it may change while it is drawn
    UiMesh& shape = edge ? _edged : _shape;
    shape._place = place;
    shape._next = {.Material = graphic.Material, .Clip = clip};
    shape.SetTexture({});  // until it says otherwise
    Scene::CallAndLogErrors("graphic", [&] { graphic.AddTriangles(shape); });
    if (!edge) return;
    const Vec2 offset = edge->Offset * place.Scale;
    for (const Vec2 side : {Vec2{1, 1}, Vec2{1, -1}, Vec2{-1, 1}, Vec2{-1, -1}})
        _shape.Append(_edged, offset * side, &edge->Tint);
    _shape.Append(_edged, {}, nullptr);
    _edged.Clear();
}

void UiPainter::Send() {
    GlyphAtlas::Get().Upload();
    if (!_shape._draws.empty())
        Drawing::Current().DrawCanvas({_shape._vertices, _shape._indices, _shape._draws});
    _shape.Clear();
}

void UiPainter::DrawFor(const Camera& camera) {
    Visit(&camera, [&](auto&... what) { Fill(what...); });
    Send();
}

void UiPainter::DrawScreen() {
    Visit(nullptr, [&](auto&... what) { Fill(what...); });
    Gui::Run();
    FillGui();
    Send();
}

// Its lengths are pixels from the upper left corner.
void UiPainter::FillGui() {
    static TextLayout layout;
    const auto [width, height] = Screen::Size();
    const Rect whole{0, 0, static_cast<float>(width), static_cast<float>(height)};
    _shape._place = {.Scale = {1, 1}, .Box = whole};
    _shape._next = {.Clip = whole};
    for (const Gui::Item& item : Gui::Drawn()) {
        const Rect box{item.At.X, whole.Height - item.At.Y - item.At.Height, item.At.Width, item.At.Height};
        if (item.Text.empty()) {
            _shape.SetTexture({});
            _shape.AddQuad(box, {}, ToBytes(item.Tint));
        } else {
            layout.Set(item.Text, item.Style, {box.Width, box.Height});
            layout.AddTriangles(_shape, box, item.Tint);
        }
    }
}

}  // namespace Velmora::Platform

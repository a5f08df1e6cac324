/*
 * Turns rectangles into pixel placements. Each call to Placement climbs through the parents to the
 * canvas, which starts from the target's size, and PlacementIn then applies one level after the
 * other on the way back. Nothing is cached.
 */
#include "platform/canvas/Canvas.h"

#include <cmath>

#include "platform/canvas/UiPainter.h"

namespace Velmora::Platform {

Rect UiPlacement::Pixels() const {
    const Vec2 low = ToPixels({Box.X, Box.Y});
    return {low.X, low.Y, Box.Width * Scale.X, Box.Height * Scale.Y};
}

void UiRect::SetOffsets(Vec2 lowerLeft, Vec2 upperRight) {
    Size = upperRight - lowerLeft;
    // PlacementIn takes Pivot * Size off again, so set Pivot before calling this; changing it
    // later moves the corners.
    Position = lowerLeft + Size * Pivot;
}

UiPlacement UiRect::PlacementIn(const UiPlacement& parent) const {
    const Vec2 whole{parent.Box.Width, parent.Box.Height};
    const Vec2 low = Vec2{parent.Box.X, parent.Box.Y} + AnchorMin * whole;
    const Vec2 anchorSize = (AnchorMax - AnchorMin) * whole;
    const Vec2 size = anchorSize + Size;
    const Vec3& scale = Object()->LocalScale();
    // The object's scale enters Scale but not Box, so children laid out in this Box grow with it.
    return {.Pivot = parent.ToPixels(low + anchorSize * Pivot + Position),
            .Scale = parent.Scale * Vec2{scale.X, scale.Y},
            .Box = {-Pivot.X * size.X, -Pivot.Y * size.Y, size.X, size.Y}};
}

UiPlacement UiRect::Placement() const {
    const Ref<SceneObject> parent = Object()->Parent();
    const Ref<UiRect> parentRect = parent ? parent->Get<UiRect>() : nullptr;
    if (!parentRect) throw InvalidOperationException(Object()->Name + " lies on no canvas");
    return PlacementIn(parentRect->Placement());
}

Vec2 Canvas::TargetSize() const {
    const PixelSize size = SeenBy ? SeenBy->TargetSize() : Screen::Size();
    return {static_cast<float>(size.Width), static_cast<float>(size.Height)};
}

float Canvas::Scale() const {
    const Vec2 size = TargetSize();
    // Averages the ratios as logarithms, so that opposite ones cancel out: 2 and 0.5 with Match =
    // 0.5 give 1, not 1.25.
    return std::exp2((1 - Match) * std::log2(size.X / Reference.X) + Match * std::log2(size.Y / Reference.Y));
}

UiPlacement Canvas::Placement() const {
    const Vec2 size = TargetSize();
    const float scale = Scale();
    return {.Scale = {scale, scale}, .Box = {0, 0, size.X / scale, size.Y / scale}};
}

void Canvas::OnEnabled() { UiPainter::Get().Canvases.push_back(this); }
void Canvas::OnDisabled() { std::erase(UiPainter::Get().Canvases, this); }

}  // namespace Velmora::Platform

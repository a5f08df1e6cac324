// Rectangles of the user interface, and the canvases that they lie on.
//
//     auto canvas = SceneObject::Create("menu")->Add<Canvas>();
//     auto panel = canvas->NewChild("panel");
//     panel->AnchorMin = panel->AnchorMax = panel->Pivot = {0, 1};  // in the upper left corner
//     panel->Size = {300, 200};
//     panel->Object()->Add<Image>()->Tint = Colour::Black();
//
// Children lie over their parents, and later children over earlier ones.
#pragma once

#include "platform/drawing/Camera.h"

namespace Velmora::Platform {

// Where a rectangle came to lie.
struct UiPlacement {
    Vec2 Pivot;  // in pixels, origin bottom-left
    Vec2 Scale;  // pixels to a unit
    Rect Box;    // in units from the pivot
    bool operator==(const UiPlacement&) const = default;

    Vec2 ToPixels(Vec2 at) const { return Pivot + at * Scale; }
    Vec2 ToUnits(Vec2 pixel) const { return {(pixel.X - Pivot.X) / Scale.X, (pixel.Y - Pivot.Y) / Scale.Y}; }
    Rect Pixels() const;
};

// Lengths are in units of the canvas, y goes up. The scale of its object scales it about its pivot.
class UiRect : public Component {
  public:
    // The part of the parent that it spans: (0, 0) is the lower left corner, (1, 1) the upper right one.
    Vec2 AnchorMin{0.5f, 0.5f}, AnchorMax{0.5f, 0.5f};
    Vec2 Pivot{0.5f, 0.5f};      // the point of its own that Position moves
    Vec2 Position;               // from the same point of what it spans
    Vec2 Size{100, 100};         // beyond what it spans
    bool ClipsChildren = false;  // what it holds shows within it alone

    // Distances of its lower left and upper right corners from those of what it spans.
    void SetOffsets(Vec2 lowerLeft, Vec2 upperRight);

    template <std::derived_from<UiRect> T = UiRect> Ref<T> NewChild(std::string name) {
        return SceneObject::Create(std::move(name), Object())->Add<T>();
    }

    virtual UiPlacement Placement() const;
    UiPlacement PlacementIn(const UiPlacement& parent) const;

    // Brings what it holds in order, right before it is drawn.
    virtual void Arrange() {}
};

// Fills the screen, or what a camera draws; its own anchors do not count.
class Canvas : public UiRect {
  public:
    int Order = 0;       // canvases on the screen lie over those with lower numbers
    Ref<Camera> SeenBy;  // in place of the screen; such a canvas takes no clicks

    // The screen counts as this many units, by its width (0), by its height (1) or by a mean of both.
    Vec2 Reference{1920, 1080};
    float Match = 0;
    float Scale() const;  // pixels to a unit

    UiPlacement Placement() const override;
    void OnEnabled() override;
    void OnDisabled() override;

  private:
    Vec2 TargetSize() const;
};

}  // namespace Velmora::Platform

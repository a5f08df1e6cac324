// Canvases, and the rectangles on them, from which the user interface is built:
//
//     auto canvas = SceneObject::Create("menu")->Add<Canvas>();
//     auto panel = canvas->NewChild("panel");
//     panel->AnchorMin = panel->AnchorMax = panel->Pivot = {0, 1};  // in the upper left corner
//     panel->Size = {300, 200};
//     panel->Object()->Add<Image>()->Tint = Colour::Black();
//
// Children are drawn over their parents, and later children over earlier ones.
#pragma once

#include "platform/drawing/Camera.h"

namespace Velmora::Platform {

// Where a rectangle is on the screen, or on the texture to which a camera draws.
struct UiPlacement {
    Vec2 Pivot;  // in pixels, from the lower left corner of the screen
    Vec2 Scale;  // the number of pixels in a unit of the rectangle
    Rect Box;    // the rectangle in units, relative to its pivot
    bool operator==(const UiPlacement&) const = default;

    // Converts a position in units, relative to the pivot, to pixels.
    Vec2 ToPixels(Vec2 position) const { return Pivot + position * Scale; }
    // Converts a position in pixels to units relative to the pivot.
    Vec2 ToUnits(Vec2 pixel) const { return {(pixel.X - Pivot.X) / Scale.X, (pixel.Y - Pivot.Y) / Scale.Y}; }
    // The rectangle in pixels.
    Rect Pixels() const;
};

// A rectangle on a canvas. Lengths are in units of the canvas; y points up. To enlarge or shrink a rectangle
// with everything in it, change the scale of its object; the pivot then stays where it is. The position and
// the rotation of the object have no effect. For a turned arrow, derive a class from Graphic that adds turned
// triangles.
class UiRect : public Component {
  public:
    // The rectangle follows a part of its parent, the anchor area: from AnchorMin to AnchorMax, where (0, 0)
    // is the parent's lower left corner and (1, 1) its upper right one. If both are equal, the area is a
    // single point.
    Vec2 AnchorMin{0.5f, 0.5f}, AnchorMax{0.5f, 0.5f};
    // The point of the rectangle that Position moves: (0, 0) is its lower left corner, (1, 1) its upper right
    // one.
    Vec2 Pivot{0.5f, 0.5f};
    Vec2 Position;        // the distance of the pivot from the corresponding point of the anchor area
    Vec2 Size{100, 100};  // how much larger than the anchor area the rectangle is
    // Hides everything that the rectangle's graphics and children would draw outside of it.
    bool ClipsChildren = false;

    // Sets Position and Size by the distances of the rectangle's corners from those of the anchor area.
    void SetOffsets(Vec2 lowerLeft, Vec2 upperRight);

    // Creates an object below this one, with a rectangle of its own.
    template <std::derived_from<UiRect> T = UiRect> Ref<T> NewChild(std::string name) {
        return SceneObject::Create(std::move(name), Object())->Add<T>();
    }

    // Throws if the rectangle is not on a canvas.
    virtual UiPlacement Placement() const;
    // Returns the placement that the rectangle has if its parent has the given one.
    UiPlacement PlacementIn(const UiPlacement& parent) const;

    // Called before the rectangle is drawn or searched for a click, but never for a Canvas. Override it to
    // arrange the children.
    virtual void Arrange() {}
};

// A rectangle that fills the screen or the image of a camera. Its anchors, position and size have no effect.
class Canvas : public UiRect {
  public:
    int Order = 0;  // canvases with higher numbers are drawn over those with lower ones
    // The camera that shows the canvas in its image. Without a camera, the canvas is on the screen. Only
    // canvases on the screen receive clicks.
    Ref<Camera> SeenBy;

    // The size of a unit depends on the size of the screen. With Match = 0, the screen is always Reference.X
    // units wide; with Match = 1, it is always Reference.Y units high. Values in between are a compromise.
    Vec2 Reference{1920, 1080};
    float Match = 0;
    float Scale() const;  // the number of pixels in a unit

    UiPlacement Placement() const override;
    void OnEnabled() override;
    void OnDisabled() override;

  private:
    Vec2 TargetSize() const;  // in pixels
};

}  // namespace Velmora::Platform

#include "platform/canvas/TextMovement.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/core/Time.h"

namespace Velmora::Platform {

// Returns the whole number of pixels by which to shift a text that has moved by `exact` pixels. `last` is its
// shift in the last frame, which stays as it is while it is less than 3/4 of a pixel away. If it always were
// the nearest one, a text that trembles by a small part of a pixel, such as a name above a car, could jump to
// and fro by a whole pixel.
static float NextShift(float last, float exact) {
    return std::abs(exact - last) < 0.75f ? last : std::round(exact);
}

const TextMovement::Place& TextMovement::NextPlace(const UiPlacement& placement, const Rect& box,
                                                   float fontSize) {
    const std::uint64_t frame = Time::FrameNumber();
    if (std::exchange(_lastDrawn, frame) != frame) _drawsInFrame = 0;
    if (_drawsInFrame == _views.size()) _views.emplace_back();
    View& view = _views[_drawsInFrame++];
    Place& place = view.Last;

    const bool wasDrawn = place.Pixels > 0 && view.FrameNumber + 1 == frame;
    const float pixels = fontSize * placement.Scale.Y;
    const Vec2 corner = placement.ToPixels({box.X, box.Y});
    const Vec2 step = corner - view.Corner;
    const float distance = std::max(std::abs(step.X), std::abs(step.Y));
    const bool isSameSize = pixels == place.Pixels && placement.Scale == place.Placement.Scale &&
                            box.Width == place.Box.Width && box.Height == place.Box.Height;
    const bool wasMoving = std::exchange(view.IsMoving, wasDrawn && distance > 0);
    view.Corner = corner;
    view.FrameNumber = frame;
    // Most texts are at rest, and stay where they are.
    if (wasDrawn && isSameSize && distance == 0 && !place.IsResizing) return place;

    // A text may grow or shrink in only some of the frames, for example with a car that gets a new position
    // in every second one.
    constexpr std::uint64_t longestPause = 4;  // in frames
    const bool isResized = wasDrawn && pixels != place.Pixels;
    const bool wasResized = view.LastResize && frame - *view.LastResize <= longestPause;
    const bool isResizing = wasResized && (isResized || place.IsResizing);
    if (isResized) view.LastResize = frame;
    // If a text was at rest and is suddenly somewhere else, treat it like a new text.
    if (wasDrawn && isSameSize && !isResizing && (wasMoving || distance < pixels)) {
        const Vec2 moved = corner - place.Placement.ToPixels({place.Box.X, place.Box.Y});
        place.Shift = {NextShift(place.Shift.X, moved.X), NextShift(place.Shift.Y, moved.Y)};
        place.IsResizing = false;
    } else {
        place = {placement, box, {}, pixels, isResizing};
    }
    return place;
}

}  // namespace Velmora::Platform

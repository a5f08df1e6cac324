// Remembers how a text moves over the screen, so that its letters stay sharp and do not tremble. Only for use
// within this library.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/canvas/Canvas.h"

namespace Velmora::Platform {

// Glyphs are only sharp at whole pixels, so each one is moved to the nearest. If this were done anew in each
// frame of a moving text, its glyphs would tremble, because each one reaches the next pixel at another
// moment. So it is done once, and then all glyphs of the text are shifted by the same number of pixels.
class TextMovement {
  public:
    struct Place {
        UiPlacement Placement;    // where the text was when its glyphs were moved to whole pixels
        Rect Box;                 // its box at that time
        Vec2 Shift;               // how far it has moved since then, in whole pixels
        float Pixels = 0;         // the font size in pixels
        bool IsResizing = false;  // whether the text is growing or shrinking gradually
        bool operator==(const Place&) const = default;
    };
    // Returns where to draw the text if it is in this box now, with a font size in units. Call it once for
    // each time that the text is drawn. The result is valid until the next call.
    const Place& NextPlace(const UiPlacement& placement, const Rect& box, float fontSize);

  private:
    // Where the text was drawn last. A text that is drawn several times in a frame, for example into the
    // images of two cameras, has several views.
    struct View {
        Place Last;
        Vec2 Corner;  // the exact position of the box's lower left corner in pixels
        bool IsMoving = false;
        std::uint64_t FrameNumber = 0;
        std::optional<std::uint64_t> LastResize;  // the number of the last frame with a new size
    };
    std::vector<View> _views;
    std::size_t _drawsInFrame = 0;  // how many of the views have been drawn in the current frame
    std::uint64_t _lastDrawn = 0;   // the number of the last frame in which the text was drawn
};

}  // namespace Velmora::Platform

// A simple user interface without objects: a component draws rectangles, texts and buttons anew in each
// frame, in its callback DrawGui. Lengths are in pixels from the upper left corner of the screen; y points
// down.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/canvas/TextStyle.h"
#include "platform/core/Math.h"

namespace Velmora::Platform {

class Gui {
  public:
    // DrawGui can set this to change what its component draws over: lower numbers are drawn over higher ones.
    // It is 0 at the start of each DrawGui.
    static inline int Depth = 0;
    // Sets the font for text styles without a font.
    static void SetFont(const Asset<Font>& font);
    // Returns the font that SetFont has set, or an empty handle.
    static Asset<Font> CurrentFont();

    static void Fill(const Rect& area, const Colour& colour);  // draws a rectangle of one colour
    static void Text(const Rect& area, std::string_view text, const TextStyle& style,
                     const Colour& colour = Colour::White());
    // Draws a button with the text in its middle, whatever style.Align says. Returns true in the frame in
    // which the player has clicked it. A finger that was already on the screen when the button appeared does
    // not click it.
    static bool Button(const Rect& area, std::string_view text, const TextStyle& style);

    // ---- For tests

    struct Item {
        Rect Area;
        Colour Tint;
        std::string Text;  // empty for a filled rectangle
        TextStyle Style;
        bool IsButton;
        int Depth;
    };
    // Everything that was drawn in the last frame, from the lowest to the topmost item.
    static const std::vector<Item>& Drawn();
    // Clicks the button with this text in the next frame.
    static void Press(std::string text);

    // ---- Only for use within this library

    // Calls DrawGui on all components and keeps what they draw for Drawn().
    static void CollectItems();
    // Whether a button, or a filled rectangle that is more than half opaque, keeps touches at this position
    // from the canvases below. The position counts from the lower left corner of the screen.
    static bool Covers(Vec2 pixel);
};

}  // namespace Velmora::Platform

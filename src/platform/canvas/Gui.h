// A plain interface that is drawn anew in each frame, out of a component's Gui(). Lengths are in pixels from
// the upper left corner of the screen; y goes down.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/canvas/TextStyle.h"
#include "platform/core/Math.h"

namespace Velmora::Platform {

class Gui {
  public:
    // Of the Gui() that is running, 0 at first: those with lower numbers lie on top.
    static inline int Depth = 0;
    // For styles without one.
    static void SetFont(const Asset<Font>& font);
    static Asset<Font> CurrentFont();

    static void Fill(const Rect& at, const Colour& colour);
    static void Text(const Rect& at, std::string_view text, const TextStyle& style,
                     const Colour& colour = Colour::White());
    // True once for each press.
    static bool Button(const Rect& at, std::string_view text, const TextStyle& style);

    // ---- For tests

    struct Item {
        Rect At;
        Colour Tint;
        std::string Text;  // empty for a filled rectangle
        TextStyle Style;
        bool IsButton;
        int Depth;
    };
    // What the last frame has drawn, from the bottom to the top.
    static const std::vector<Item>& Drawn();
    // The button of that text counts as pressed in the next frame.
    static void Press(std::string text);

    // ---- For the sources of this room

    static void Run();
    // Whether a click there is for a button.
    static bool IsButtonAt(Vec2 pixel);
};

}  // namespace Velmora::Platform

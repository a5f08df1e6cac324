// The font, size and alignment of a text, on a canvas and in the immediate-mode GUI (Gui.h).
#pragma once

#include "platform/canvas/Font.h"

namespace Velmora::Platform {

enum class TextAlign {
    UpperLeft,
    UpperCentre,
    UpperRight,
    MiddleLeft,
    MiddleCentre,
    MiddleRight,
    LowerLeft,
    LowerCentre,
    LowerRight
};

struct TextStyle {
    // If it is empty, the immediate-mode GUI uses the font of Gui::SetFont, and a canvas one of the system.
    Asset<Font> Face;
    float Size = 14;
    float SmallestSize = 0;  // if it is not 0, a text that does not fit is shrunk down to this size
    bool IsBold = false, IsItalic = false;
    TextAlign Align = TextAlign::UpperLeft;
    bool Wraps = true;      // breaks lines at the right edge; otherwise, they continue beyond it
    bool IsCutOff = false;  // omits the lines at the end that do not fit
    float LineSpacing = 1;  // a factor for the distance between lines
    // Interprets the tags <b>, <i> and <color=#rrggbb>, and their end tags. To show a text that contains
    // names or messages of players, put an invisible space (U+200B) behind each "<" in these. Otherwise,
    // players can use tags, too.
    bool HasMarkup = true;

    bool operator==(const TextStyle&) const = default;
};

}  // namespace Velmora::Platform

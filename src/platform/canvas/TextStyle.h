// How a text is written: on the canvas and in the immediate GUI alike.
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
    Asset<Font> Face;  // none for the system's
    float Size = 14;
    float SmallestSize = 0;  // above 0 it shrinks down to this until the text fits
    bool IsBold = false, IsItalic = false;
    TextAlign Align = TextAlign::UpperLeft;
    bool Wraps = true;      // else it runs on over the right edge
    bool IsCutOff = false;  // leaves out the lines that reach below the lower edge
    float LineSpacing = 1;
    bool HasMarkup = true;  // knows <b>, <i> and <color=#rrggbb> with their ends

    bool operator==(const TextStyle&) const = default;
};

}  // namespace Velmora::Platform

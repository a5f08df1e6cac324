// Draws the glyphs of fonts with coloured pictures, such as emoji. Only for use within this library.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "platform/assets/Bitmap.h"
#include "platform/canvas/FontFace.h"

namespace Velmora::Platform {

// Returns how many coloured glyphs the font needs for a text, such as an emoji of several characters. Returns
// 0 if it cannot draw all of them in colour.
int CountColouredGlyphs(const FontFace& face, std::u16string_view text);

struct ColouredGlyph {
    Bitmap Image;
    // The area that the image covers, in pixels relative to the glyph's origin on the baseline. It is larger
    // than the image if the font's pictures are too small for this font size.
    Rect Box;
};
// Draws a glyph with this font size in pixels. Returns no value if the glyph has no colours, or if they are
// stored in a way that FreeType cannot draw.
std::optional<ColouredGlyph> DrawInColour(const FontFace& face, std::uint32_t glyph, float size);

}  // namespace Velmora::Platform

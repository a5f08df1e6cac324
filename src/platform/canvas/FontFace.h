// A font as FreeType and HarfBuzz have opened it. FreeType draws its glyphs, and HarfBuzz chooses and
// positions the glyphs for a text. Only for use within this library.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include <hb.h>

#include "base/Bytes.h"

namespace Velmora::Platform {

struct FontFace {
    FontFace(ByteBuffer file, int number);
    ~FontFace();
    FontFace(const FontFace&) = delete;
    FontFace& operator=(const FontFace&) = delete;

    bool Has(char32_t character) const { return FT_Get_Char_Index(Glyphs, character) != 0; }

    const ByteBuffer File;  // FreeType and HarfBuzz read from it as long as the font is open
    FT_Face Glyphs = nullptr;
    hb_font_t* Shaper = nullptr;
    // Lengths relative to the font size. `Unit` is the length of one unit of the font file.
    float Unit, Ascent, LineHeight;
};

}  // namespace Velmora::Platform

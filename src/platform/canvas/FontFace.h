// What FreeType and HarfBuzz know of a font. For the sources of this room.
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

    const ByteBuffer File;  // both read on in it
    FT_Face Glyphs = nullptr;
    hb_font_t* Shaper = nullptr;
    // In parts of the font's size.
    float Unit, Ascent, LineHeight;
};

}  // namespace Velmora::Platform

// A font as FreeType and HarfBuzz have opened it. FreeType draws its glyphs, and HarfBuzz chooses and
// positions the glyphs for a text. Only for use within this library.
#pragma once

#include <ft2build.h>
#include FT_FREETYPE_H
#include FT_OUTLINE_H
#include <hb.h>

#include <string>
#include <string_view>

#include "base/Bytes.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

class Font;

struct FontFace {
    FontFace(ByteBuffer file, int number);
    // Maps the file into memory instead of reading it, because fonts with emoji or Chinese characters have
    // more than 10 MB. Throws an IoException if the file cannot be opened.
    FontFace(const std::string& path, int number);
    ~FontFace();
    FontFace(const FontFace&) = delete;
    FontFace& operator=(const FontFace&) = delete;

    bool Has(char32_t character) const { return FT_Get_Char_Index(Glyphs, character) != 0; }
    // Whether the font contains coloured glyphs, such as emoji.
    bool IsColoured() const { return FT_HAS_COLOR(Glyphs); }

    FT_Face Glyphs = nullptr;
    hb_font_t* Shaper = nullptr;
    // Lengths relative to the font size. `Unit` is the length of one unit of the font file.
    float Unit, Ascent, LineHeight;
    // Whether FreeType has read a coloured picture of this font. It cannot read all formats.
    mutable bool CanReadPictures = false;

  private:
    // Opens the font in _file. Throws an InvalidDataException if it is neither scalable nor coloured.
    void Open(int number);

    const ByteBuffer _bytes;     // empty if the file is mapped
    hb_blob_t* _file = nullptr;  // FreeType and HarfBuzz read from it as long as the font is open
};

// Starts to look through the fonts of the system on a worker thread, if that has not been done for the
// current Device::FontFolder. This takes long. The first text that needs a font of the system waits for the
// result.
void PrepareSystemFonts();

// Returns the best font for a character, or for an emoji of several characters (EmojiLength): one that has a
// coloured glyph for it. If there is none, returns an empty handle, or a font without colours that has all
// characters of the emoji.
Asset<Font> FontWithEmoji(std::u16string_view emoji);

}  // namespace Velmora::Platform

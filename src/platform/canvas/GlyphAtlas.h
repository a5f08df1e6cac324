// Pictures of letters, gathered in a few textures. For the sources of this room.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "platform/assets/Texture.h"
#include "platform/canvas/Font.h"

namespace Velmora::Platform {

struct GlyphKey {
    std::uint64_t Font;
    std::uint32_t Glyph;
    std::uint16_t Size;  // in quarters of a pixel
    bool IsBold, IsItalic;
    bool operator==(const GlyphKey&) const = default;
};

class GlyphAtlas {
  public:
    static GlyphAtlas& Get();
    static constexpr float LargestSize = 400;  // in pixels; larger letters are stretched

    struct Glyph {
        std::size_t Page;
        Rect Uv;
        Rect Box;  // in pixels from the letter's place on its line; nothing for a space
    };
    // Null when this frame has no room left for it.
    const Glyph* Find(const Font& font, std::uint32_t glyph, float pixels, bool isBold, bool isItalic);
    // Whoever draws from a page asks for it in every frame, which keeps its letters.
    const Asset<Texture2D>& Page(std::size_t number);
    // Grows when a page begins anew: letters may have moved.
    int Age() const { return _age; }
    // Shows what has come since the last time.
    void Upload();

  private:
    static constexpr int Edge = 1024;
    struct Sheet {
        Asset<Texture2D> Picture;
        int X = 0, Y = 0, RowHeight = 0;  // where the next one goes
        std::uint64_t LastUse = 0;        // frame
        int FirstNew = 0, EndNew = 0;     // rows
    };
    struct Hash {
        std::size_t operator()(const GlyphKey& key) const;
    };

    std::optional<Glyph> Draw(const Font& font, const GlyphKey& key);
    std::optional<std::size_t> PageFor(int width, int height);
    static bool MakeRoom(Sheet& page, int width, int height);

    std::vector<Sheet> _pages;
    int _age = 0;
    std::optional<std::uint64_t> _fullIn;  // frame
    std::unordered_map<GlyphKey, Glyph, Hash> _glyphs;
};

}  // namespace Velmora::Platform

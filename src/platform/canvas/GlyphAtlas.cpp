/*
 * Draws glyphs on demand, packs their images into shared texture pages and remembers where each
 * one lies. Find looks a glyph up by font, number, size and style; on a miss, Draw renders it, and
 * Add copies the pixels to the page that PageWithSpace chooses. If the frame has no space or has
 * drawn its share of coloured glyphs, a coloured image of another size may stand in. LastUse
 * decides which page can be cleared. New pixels reach the textures only through Upload, so it has
 * to run before the pages are drawn.
 */
#include "platform/canvas/GlyphAtlas.h"

#include <algorithm>
#include <cmath>

#include "platform/canvas/ColouredGlyph.h"
#include "platform/canvas/FontFace.h"
#include "platform/core/Time.h"

namespace Velmora::Platform {

GlyphAtlas& GlyphAtlas::Get() {
    static GlyphAtlas atlas;
    return atlas;
}

std::size_t GlyphAtlas::Hash::operator()(const GlyphKey& key) const {
    // Size and style go above the 32 bits of the glyph number, so that they do not overlap. Bold
    // text of 16 pixels has Size 64 and gives 64 * 4 + 2 = 258.
    const std::uint64_t style = key.Size * 4u + key.IsBold * 2u + key.IsItalic;
    return std::hash<std::uint64_t>()((key.Font * 0x9E3779B97F4A7C15u) ^ (style << 32) ^ key.Glyph);
}

std::optional<GlyphAtlas::Glyph> GlyphAtlas::Find(const Font& font, std::uint32_t glyph, float pixels,
                                                  bool isBold, bool isItalic) {
    // Nearly equal sizes share an image: 16.1 pixels give 64, just as 16 do. The lower limit makes
    // 4 the smallest size, which leaves 0 free for KeyOfAnySize.
    const auto size = static_cast<std::uint16_t>(std::lround(4 * std::clamp(pixels, 1.0f, LargestSize)));
    const GlyphKey key{font.Id(), glyph, size, isBold, isItalic};
    auto found = _glyphs.find(key);
    if (found == _glyphs.end()) {
        std::optional<Glyph> drawn;
        if (_fullFrame != Time::FrameNumber()) drawn = Draw(font, key);  // may remove glyphs from _glyphs
        if (!drawn) return FindOtherSize(key);
        // Empty glyphs are stored too, so that a space or a glyph that FreeType cannot load is not
        // tried again in every frame.
        found = _glyphs.emplace(key, *drawn).first;
    }
    // An empty glyph has the default Page 0 without lying on it, and there may be no page yet.
    if (found->second.Box.Width > 0) _pages[found->second.Page].LastUse = Time::FrameNumber();
    return found->second;
}

// The key of the last image of a coloured glyph, whatever its size was. The box of this entry is relative to
// the font size.
static GlyphKey KeyOfAnySize(GlyphKey key) {
    key.Size = 0;
    return key;
}

static Rect Scaled(const Rect& box, float factor) {
    return {box.X * factor, box.Y * factor, box.Width * factor, box.Height * factor};
}

std::optional<GlyphAtlas::Glyph> GlyphAtlas::FindOtherSize(const GlyphKey& key) {
    const auto found = _glyphs.find(KeyOfAnySize(key));
    if (found == _glyphs.end()) return {};
    Glyph glyph = found->second;
    // The stored box belongs to a font size of one pixel. At Size 96, which is 24 pixels, a width
    // of 1.25 becomes 30.
    glyph.Box = Scaled(glyph.Box, static_cast<float>(key.Size) / 4);
    glyph.HasOtherSize = true;
    _pages[glyph.Page].LastUse = Time::FrameNumber();
    return glyph;
}

// The reference points into _pages, so it must not be kept across a call of Find, which may add a
// page.
const Asset<Texture2D>& GlyphAtlas::PageTexture(std::size_t page) {
    _pages[page].LastUse = Time::FrameNumber();
    return _pages[page].Texture;
}

bool GlyphAtlas::FindSpaceOn(Page& page, int width, int height) {
    // At X = 1000, an image 30 pixels wide would end at 1030, so it goes to a new row. The row
    // stays closed even if the page then proves too low for the image.
    if (page.X + width > PageSize) {
        page.X = 0;
        page.Y += page.RowHeight;
        page.RowHeight = 0;
    }
    return page.Y + height <= PageSize;
}

// If all pages are full, adds one while there are few, or if this frame uses all of them. Otherwise, clears
// the page that was used least recently.
std::optional<std::size_t> GlyphAtlas::PageWithSpace(int width, int height) {
    constexpr std::size_t few = 4;   // from this number on, pages are cleared instead of added
    constexpr std::size_t most = 8;  // the limit if a single frame uses all pages
    for (std::size_t i = 0; i < _pages.size(); ++i)
        if (FindSpaceOn(_pages[i], width, height)) return i;
    const auto oldest = std::ranges::min_element(_pages, {}, &Page::LastUse);
    // If even the least recently used page was used in this frame, all of them were, and clearing
    // one would destroy glyphs that are still to be drawn.
    const bool areAllUsed = oldest == _pages.end() || oldest->LastUse == Time::FrameNumber();
    if (areAllUsed && _pages.size() == most) {
        _fullFrame = Time::FrameNumber();
        return {};
    }
    if (areAllUsed || _pages.size() < few) {
        _pages.push_back({.Texture = Make<Texture2D>(PageSize, PageSize)});
        _pages.back().Texture->Wrap = WrapMode::Clamp;
        std::ranges::fill(_pages.back().Texture->Pixels(), Colour32{255, 255, 255, 0});
        // Marks all rows as new, so that the next Upload also sends the transparent pixels around
        // the glyphs.
        _pages.back().EndNew = PageSize;
        return _pages.size() - 1;
    }
    const auto index = static_cast<std::size_t>(oldest - _pages.begin());
    // These entries have to go before the page is filled again, or they would show the images of
    // other glyphs.
    std::erase_if(_glyphs, [&](const auto& entry) { return entry.second.Page == index; });
    std::ranges::fill(oldest->Texture->Pixels(), Colour32{255, 255, 255, 0});
    *oldest = {.Texture = oldest->Texture, .EndNew = PageSize};
    ++_version;
    return index;
}

bool GlyphAtlas::MayDrawColoured() {
    constexpr int mostPerFrame = 10;
    if (_colouredFrame != Time::FrameNumber()) _colouredCount = 0;
    _colouredFrame = Time::FrameNumber();
    return _colouredCount < mostPerFrame;
}

std::optional<GlyphAtlas::Glyph> GlyphAtlas::AddColoured(const ColouredGlyph& coloured, const GlyphKey& key) {
    // Counts even if Add finds no space, because the time for drawing is already spent.
    ++_colouredCount;
    const Bitmap& image = coloured.Image;
    const auto pixelAt = [&](int x, int y) {
        return image.Pixels[static_cast<std::size_t>(y * image.Width + x)];
    };
    auto added = Add(image.Width, image.Height, pixelAt, {.Box = coloured.Box, .IsColoured = true});
    if (added && added->Box.Width > 0) {
        Glyph& ofAnySize = _glyphs[KeyOfAnySize(key)];
        ofAnySize = *added;
        ofAnySize.Box = Scaled(added->Box, 4 / static_cast<float>(key.Size));
    }
    return added;
}

std::optional<GlyphAtlas::Glyph> GlyphAtlas::Draw(const Font& font, const GlyphKey& key) {
    if (font.Face().IsColoured()) {
        if (!MayDrawColoured()) return {};
        // If this yields no picture, the glyph is drawn below as an outline and does not count
        // towards the limit.
        const auto coloured = DrawInColour(font.Face(), key.Glyph, static_cast<float>(key.Size) / 4);
        if (coloured) return AddColoured(*coloured, key);
    }
    const FT_Face face = font.Face().Glyphs;
    // FreeType expects 1/64 points, and at 72 dpi a point is a pixel. Size 64 gives 1024, which is
    // 16 pixels.
    FT_Set_Char_Size(face, 0, key.Size * 16, 72, 72);
    // Glyph{} is a result that Find stores as invisible, whereas an empty optional would make it
    // try again in a later frame.
    if (FT_Load_Glyph(face, key.Glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP)) return Glyph{};
    const FT_GlyphSlot slot = face->glyph;
    if (slot->format != FT_GLYPH_FORMAT_OUTLINE) return Glyph{};
    if (key.IsBold) FT_Outline_Embolden(&slot->outline, key.Size * 16 / 28);
    // In 16.16 fixed point, 0x3600 is about 0.21, so a point 10 pixels above the baseline moves
    // 2.1 pixels to the right.
    const FT_Matrix slant{0x10000, 0x3600, 0, 0x10000};
    if (key.IsItalic) FT_Outline_Transform(&slot->outline, &slant);
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL)) return Glyph{};
    const FT_Bitmap& bitmap = slot->bitmap;
    const int width = static_cast<int>(bitmap.width);
    const int height = static_cast<int>(bitmap.rows);
    const auto pixelAt = [&](int x, int y) {
        // FreeType's first row is the top one, but Add counts from the bottom. Rows are `pitch`
        // bytes apart, which may be more than the width.
        return Colour32{255, 255, 255, bitmap.buffer[(height - 1 - y) * bitmap.pitch + x]};
    };
    return Add(width, height, pixelAt,
               {.Box = {static_cast<float>(slot->bitmap_left), static_cast<float>(slot->bitmap_top - height),
                        static_cast<float>(width), static_cast<float>(height)}});
}

template <class F>
std::optional<GlyphAtlas::Glyph> GlyphAtlas::Add(int width, int height, F pixelAt, Glyph glyph) {
    constexpr int gap = 1;  // prevents a scaled glyph from showing pixels of its neighbours
    if (width == 0 || height == 0 || std::max(width, height) + 2 * gap > PageSize) return Glyph{};
    const std::optional<std::size_t> index = PageWithSpace(width + 2 * gap, height + 2 * gap);
    if (!index) return {};
    // Taken only after PageWithSpace, which may move the pages in memory when it adds one.
    Page& page = _pages[*index];
    const int left = page.X + gap;
    const int low = page.Y + gap;
    const auto pixels = page.Texture->Pixels();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            pixels[static_cast<std::size_t>((low + y) * PageSize + left + x)] = pixelAt(x, y);
    page.X += width + 2 * gap;
    page.RowHeight = std::max(page.RowHeight, height + 2 * gap);
    // Equal values mean that nothing waits for upload. Without this line, the minimum below would
    // stay at 0 and rows above the need would be uploaded.
    if (page.FirstNew == page.EndNew) page.FirstNew = low;
    page.FirstNew = std::min(page.FirstNew, low);
    page.EndNew = std::max(page.EndNew, low + height);

    constexpr float texel = 1.0f / PageSize;
    glyph.Page = *index;
    glyph.Uv = {static_cast<float>(left) * texel, static_cast<float>(low) * texel,
                static_cast<float>(width) * texel, static_cast<float>(height) * texel};
    return glyph;
}

void GlyphAtlas::Upload() {
    for (Page& page : _pages) {
        // One range covers everything from the lowest to the highest new row, including unchanged
        // rows between them.
        if (page.FirstNew < page.EndNew) page.Texture->UploadRows(page.FirstNew, page.EndNew - page.FirstNew);
        page.FirstNew = page.EndNew = 0;
    }
}

}  // namespace Velmora::Platform

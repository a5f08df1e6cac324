#include "platform/canvas/GlyphAtlas.h"

#include <algorithm>
#include <cmath>

#include "platform/canvas/FontFace.h"
#include "platform/core/Time.h"

namespace Velmora::Platform {

GlyphAtlas& GlyphAtlas::Get() {
    static GlyphAtlas atlas;
    return atlas;
}

std::size_t GlyphAtlas::Hash::operator()(const GlyphKey& key) const {
    const std::uint64_t look = key.Size * 4u + key.IsBold * 2u + key.IsItalic;
    return std::hash<std::uint64_t>()((key.Font * 0x9E3779B97F4A7C15u) ^ (look << 32) ^ key.Glyph);
}

const GlyphAtlas::Glyph* GlyphAtlas::Find(const Font& font, std::uint32_t glyph, float pixels, bool isBold,
                                          bool isItalic) {
    const auto size = static_cast<std::uint16_t>(std::lround(4 * std::clamp(pixels, 1.0f, LargestSize)));
    const GlyphKey key{font.Id(), glyph, size, isBold, isItalic};
    auto found = _glyphs.find(key);
    if (found == _glyphs.end()) {
        if (_fullIn == Time::FrameNumber()) return nullptr;
        const std::optional<Glyph> drawn = Draw(font, key);  // which may make others go
        if (!drawn) return nullptr;
        found = _glyphs.emplace(key, *drawn).first;
    }
    if (found->second.Box.Width > 0) _pages[found->second.Page].LastUse = Time::FrameNumber();
    return &found->second;
}

const Asset<Texture2D>& GlyphAtlas::Page(std::size_t number) {
    _pages[number].LastUse = Time::FrameNumber();
    return _pages[number].Picture;
}

bool GlyphAtlas::MakeRoom(Sheet& page, int width, int height) {
    if (page.X + width > Edge) page.X = 0, page.Y += page.RowHeight, page.RowHeight = 0;
    return page.Y + height <= Edge;
}

// When there are many pages, one that this frame has not used begins anew.
std::optional<std::size_t> GlyphAtlas::PageFor(int width, int height) {
    constexpr std::size_t many = 4, most = 8;
    for (std::size_t i = 0; i < _pages.size(); ++i)
        if (MakeRoom(_pages[i], width, height)) return i;
    const auto oldest = std::ranges::min_element(_pages, {}, &Sheet::LastUse);
    const bool areAllUsed = oldest == _pages.end() || oldest->LastUse == Time::FrameNumber();
    if (areAllUsed && _pages.size() == most) {
        _fullIn = Time::FrameNumber();
        return {};
    }
    if (areAllUsed || _pages.size() < many) {
        _pages.push_back({.Picture = Make<Texture2D>(Edge, Edge)});
        _pages.back().Picture->Wrap = WrapMode::Clamp;
        std::ranges::fill(_pages.back().Picture->Pixels(), Colour32{255, 255, 255, 0});
        _pages.back().EndNew = Edge;
        return _pages.size() - 1;
    }
    const auto place = static_cast<std::size_t>(oldest - _pages.begin());
    std::erase_if(_glyphs, [&](const auto& entry) { return entry.second.Page == place; });
    std::ranges::fill(oldest->Picture->Pixels(), Colour32{255, 255, 255, 0});
    *oldest = {.Picture = oldest->Picture, .EndNew = Edge};
    ++_age;
    return place;
}

std::optional<GlyphAtlas::Glyph> GlyphAtlas::Draw(const Font& font, const GlyphKey& key) {
    const FT_Face face = font.Face().Glyphs;
    FT_Set_Char_Size(face, 0, key.Size * 16, 72, 72);
    if (FT_Load_Glyph(face, key.Glyph, FT_LOAD_TARGET_LIGHT | FT_LOAD_NO_BITMAP)) return Glyph{};
    const FT_GlyphSlot slot = face->glyph;
    if (slot->format != FT_GLYPH_FORMAT_OUTLINE) return Glyph{};
    if (key.IsBold) FT_Outline_Embolden(&slot->outline, key.Size * 16 / 28);
    const FT_Matrix slant{0x10000, 0x3600, 0, 0x10000};
    if (key.IsItalic) FT_Outline_Transform(&slot->outline, &slant);
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_NORMAL)) return Glyph{};

    const FT_Bitmap& bitmap = slot->bitmap;
    const int width = static_cast<int>(bitmap.width), height = static_cast<int>(bitmap.rows);
    constexpr int gap = 1;  // keeps neighbours out of stretched letters
    if (width == 0 || height == 0 || std::max(width, height) + 2 * gap > Edge) return Glyph{};
    const std::optional<std::size_t> place = PageFor(width + 2 * gap, height + 2 * gap);
    if (!place) return {};
    Sheet& page = _pages[*place];
    const int left = page.X + gap, low = page.Y + gap;
    const auto pixels = page.Picture->Pixels();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            pixels[static_cast<std::size_t>((low + height - 1 - y) * Edge + left + x)].A =
                bitmap.buffer[y * bitmap.pitch + x];
    page.X += width + 2 * gap;
    page.RowHeight = std::max(page.RowHeight, height + 2 * gap);
    if (page.FirstNew == page.EndNew) page.FirstNew = low;
    page.FirstNew = std::min(page.FirstNew, low), page.EndNew = std::max(page.EndNew, low + height);

    constexpr float texel = 1.0f / Edge;
    const auto w = static_cast<float>(width), h = static_cast<float>(height);
    return Glyph{
        .Page = *place,
        .Uv = {static_cast<float>(left) * texel, static_cast<float>(low) * texel, w * texel, h * texel},
        .Box = {static_cast<float>(slot->bitmap_left), static_cast<float>(slot->bitmap_top - height), w, h}};
}

void GlyphAtlas::Upload() {
    for (Sheet& page : _pages) {
        if (page.FirstNew < page.EndNew) page.Picture->UploadRows(page.FirstNew, page.EndNew - page.FirstNew);
        page.FirstNew = page.EndNew = 0;
    }
}

}  // namespace Velmora::Platform

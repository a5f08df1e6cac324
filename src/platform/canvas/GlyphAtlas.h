// The glyph atlas: a few textures that contain the images of all glyphs, so that a text needs few draw calls.
// Only for use within this library.
#pragma once

#include <optional>
#include <unordered_map>
#include <vector>

#include "platform/assets/Texture.h"
#include "platform/canvas/Font.h"

namespace Velmora::Platform {

struct ColouredGlyph;

struct GlyphKey {
    std::uint64_t Font;   // the id of the font
    std::uint32_t Glyph;  // the number of the glyph in the font
    std::uint16_t Size;   // in quarters of a pixel
    bool IsBold, IsItalic;
    bool operator==(const GlyphKey&) const = default;
};

class GlyphAtlas {
  public:
    static GlyphAtlas& Get();
    static constexpr float LargestSize = 400;  // in pixels; larger texts must scale glyphs of this size

    struct Glyph {
        std::size_t Page = 0;
        Rect Uv;  // where the image is on the page
        // The area that the image covers, in pixels relative to the glyph's origin on the baseline. It is
        // empty for invisible glyphs, such as a space.
        Rect Box;
        bool IsColoured = false;  // has colours of its own, which the text's colour must not change
        // Whether the image was drawn for another font size, and will be replaced in one of the next frames.
        bool HasOtherSize = false;
    };
    // Returns the image of a glyph, and draws it first if the atlas does not contain it yet. If there is no
    // space or no time for that in this frame, returns an image of another size (HasOtherSize), or no value
    // if there is none.
    std::optional<Glyph> Find(const Font& font, std::uint32_t glyph, float pixels, bool isBold,
                              bool isItalic);
    // Returns the texture of a page. Call this in every frame in which you draw from the page. Otherwise, its
    // glyphs may be replaced by others.
    const Asset<Texture2D>& PageTexture(std::size_t page);
    // A number that changes when glyphs were removed. Results of Find from before are then invalid.
    int Version() const { return _version; }
    // Uploads the images that were drawn since the last call.
    void Upload();

  private:
    static constexpr int PageSize = 1024;  // the width and height of a page in pixels
    struct Page {
        Asset<Texture2D> Texture;
        int X = 0, Y = 0, RowHeight = 0;  // where the next glyph goes; glyphs are placed in rows
        std::uint64_t LastUse = 0;        // the number of the frame
        int FirstNew = 0, EndNew = 0;     // the rows of pixels that are not uploaded yet
    };
    struct Hash {
        std::size_t operator()(const GlyphKey& key) const;
    };

    // Draws a glyph into the atlas. Returns no value if there is no space or no time for it in this frame.
    std::optional<Glyph> Draw(const Font& font, const GlyphKey& key);
    // Whether this frame may draw another coloured glyph. That takes 0.2 ms or more, thirty times as long as
    // a letter, and a chat may contain hundreds of emoji. Those that are left are drawn in the next frames.
    bool MayDrawColoured();
    std::optional<Glyph> AddColoured(const ColouredGlyph& coloured, const GlyphKey& key);
    // Returns the last image of a coloured glyph, scaled to this size, or no value if there is none.
    std::optional<Glyph> FindOtherSize(const GlyphKey& key);
    // Copies an image into the atlas. pixelAt(x, y) returns its pixels, counted from the lower left corner.
    // Returns the glyph with its place in the atlas, or no value if there is no space for it in this frame.
    template <class F> std::optional<Glyph> Add(int width, int height, F pixelAt, Glyph glyph);
    // Returns a page that has space for an image of this size. If necessary, adds a page or clears one.
    std::optional<std::size_t> PageWithSpace(int width, int height);
    // Finds out whether the page has space, and begins a new row of glyphs if the last one is full.
    static bool FindSpaceOn(Page& page, int width, int height);

    std::vector<Page> _pages;
    int _version = 0;
    std::optional<std::uint64_t> _fullFrame;  // the number of the last frame in which there was no space
    std::uint64_t _colouredFrame = 0;         // the number of the last frame that has drawn coloured glyphs
    int _colouredCount = 0;                   // how many it has drawn
    std::unordered_map<GlyphKey, Glyph, Hash> _glyphs;
};

}  // namespace Velmora::Platform

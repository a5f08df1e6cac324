// Breaks a text into lines and puts its letters in their places. For the sources of this room.
#pragma once

#include <string>
#include <vector>

#include "platform/canvas/GlyphAtlas.h"
#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {

class TextLayout {
  public:
    // In a box of that size; does nothing when nothing has changed.
    void Set(const std::string& text, const TextStyle& style, Vec2 box);

    float Size() const { return _size; }  // of the font, once the text fits
    std::size_t LineCount() const { return _lines.size(); }
    float Width() const;  // of the longest line

    // Where the first line has the edge before the n-th UTF-16 unit, from the left edge of the box, and which
    // edge is the nearest to a point.
    float EdgeAt(std::size_t unit) const;
    std::size_t UnitAt(float x) const;

    void AddTriangles(UiMesh& into, const Rect& box, const Colour& tint);

  private:
    // All lengths of letters are in parts of the font's size.
    struct Run {
        Asset<Font> Face;
        bool IsBold, IsItalic;
        std::optional<Colour> Tint;
        bool operator==(const Run&) const = default;
    };
    enum class Break { None, InWord, Word };
    struct Letter {
        std::uint32_t Glyph;
        std::size_t Unit;  // of the text
        std::size_t Run;
        float Advance;
        Vec2 Offset;
        Break Before;  // where a line may end
        bool IsSpace, EndsLine;
    };
    struct Line {
        std::size_t First, End;
        float Width;  // without the spaces at its end
    };

    void Read(const std::string& text);
    std::size_t RunOf(const Run& run);
    std::size_t Shape(std::size_t first, std::size_t end, std::size_t run);
    void FindBreaks();
    bool BreakLines(float size);
    float Height(float size) const;
    float Start(const Line& line) const;
    void PlaceLetters(const UiPlacement& place, const Rect& clip, const Rect& box, const Colour& tint);
    void AddLetter(const GlyphAtlas::Glyph& glyph, Vec2 at, Vec2 stretch, const Colour& tint);

    std::string _text;
    TextStyle _style;
    Asset<Font> _face;
    Vec2 _box;
    bool _isSet = false;

    std::u16string _units;
    std::vector<std::size_t> _runOfUnit;
    std::vector<Run> _runs;
    std::vector<Letter> _letters;
    std::vector<Line> _lines;
    float _size = 0;

    // The letters as they were drawn last, in pixels; good as long as all of this is the same.
    struct Drawn {
        UiPlacement Place;
        Rect Clip, Box;
        Colour Tint;
        int AtlasAge = -1;
        bool operator==(const Drawn&) const = default;
    };
    Drawn _drawn;
    std::uint64_t _drawnIn = 0;  // frame
    float _pixels = 0;           // size of the font
    bool _isGrowing = false;     // or shrinking
    bool _isWhole = true;        // all that shows has found room
    std::vector<CanvasVertex> _corners;
    struct Part {
        std::size_t Page, End;  // of the corners
    };
    std::vector<Part> _parts;
};

}  // namespace Velmora::Platform

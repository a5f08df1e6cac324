// The layout of a text: breaks it into lines, and computes the position of each glyph. Only for use within
// this library.
#pragma once

#include <string>
#include <vector>

#include "platform/canvas/GlyphAtlas.h"
#include "platform/canvas/Graphic.h"
#include "platform/canvas/TextMovement.h"

namespace Velmora::Platform {

class TextLayout {
  public:
    // Lays out a text in a box of this size. Does nothing if nothing has changed since the last call. Call it
    // before all other functions.
    void Update(const std::string& text, const TextStyle& style, Vec2 box);

    // The font size, after the text was shrunk to fit into the box (TextStyle::SmallestSize).
    float Size() const { return _size; }
    std::size_t LineCount() const { return _lines.size(); }
    float Width() const;  // the width of the longest line
    float Height() const { return Height(_size); }

    // XOf and IndexAt are for a caret in the first line. Indices count UTF-16 code units; x counts from the
    // left edge of the box.
    float XOf(std::size_t index) const;  // returns where a character begins
    // Returns the index at which a caret is closest to x. It is never inside an emoji, or between a letter
    // and its marks.
    std::size_t IndexAt(float x) const;

    // Adds the triangles of all visible glyphs. `box` must have the size that Update was called with.
    void AddTriangles(UiMesh& into, const Rect& box, const Colour& tint);

  private:
    // ---- The text as glyphs. Their lengths are relative to the font size, so they stay valid if the text
    // shrinks.

    // The style of a part of the text.
    struct Run {
        Asset<Font> Face;
        bool IsBold, IsItalic;
        std::optional<Colour> Tint;
        bool operator==(const Run&) const = default;
    };
    // Whether a line may be broken before a glyph. InWord: only if the word does not fit into a line.
    enum class Break { None, InWord, Word };
    struct Glyph {
        std::uint32_t Number;  // the number of the glyph in the font
        std::size_t Index;     // the index of the glyph's character in _characters
        std::size_t Run;       // the index of the glyph's run in _runs
        float Advance;         // the distance to the next glyph
        Vec2 Offset;           // moves the glyph, for example a mark to its place above a letter
        Break Before;
        bool IsSpace, EndsLine;
    };
    struct Line {
        std::size_t First, End;  // the range of the line's glyphs in _glyphs
        float Width;             // the width without the spaces at the end of the line
    };

    // Converts the text to glyphs: separates it from its markup, finds a font for each character, and calls
    // Shape.
    void ReadText(const std::string& text);
    // Adds the glyphs for the characters from `first` to `end`, which belong to one run. If there are many
    // characters, stops after some of them. Returns the index of the first character that is left.
    std::size_t Shape(std::size_t first, std::size_t end, std::size_t run);
    void FindBreaks();  // sets Glyph::Before
    // Breaks the text into lines. Returns false if a line is too long, or if a word had to be broken.
    bool BreakLines(float size);
    float Height(float size) const;  // the height of all lines with this font size
    // Returns the distance of a line from the left edge of the box, which depends on the alignment.
    float StartOf(const Line& line) const;
    // A part of the first line that has glyphs of its own: usually a letter with its marks or an emoji, but
    // "fi" may be a single glyph.
    struct Cell {
        std::size_t First = 0, End = 0;  // the range of its characters in _characters
        float Left = 0, Width = 0;
        float XOf(std::size_t index) const;  // divides the width evenly between the characters
    };
    // Returns the first cell for which isWanted(cell) is true, or an empty one at the end of the line.
    template <class F> Cell FindCell(F isWanted) const;

    // The arguments of the last Update, and the font that it used.
    std::string _text;
    TextStyle _style;
    Asset<Font> _face;
    Vec2 _box;
    bool _isSet = false;  // whether the glyphs below belong to them

    std::u16string _characters;  // the text without markup
    std::vector<std::size_t> _runOfCharacter;
    std::vector<Run> _runs;
    std::vector<Glyph> _glyphs;
    std::vector<Line> _lines;
    float _size = 0;

    // ---- The triangles of the text

    // Fills _corners and _parts with the glyphs that are visible in the clip rectangle.
    void PlaceGlyphs(const TextMovement::Place& place, const Rect& clip, const Colour& tint);
    void AddGlyph(const GlyphAtlas::Glyph& glyph, Vec2 position, Vec2 scale, const Colour& tint);

    TextMovement _movement;
    // The triangles are kept as long as none of these values changes.
    struct Conditions {
        TextMovement::Place Where;
        Rect Clip;
        Colour Tint;
        int AtlasVersion = -1;
        bool operator==(const Conditions&) const = default;
    };
    Conditions _drawnWith;
    bool _isComplete = true;  // whether the glyph atlas had images of this size for all glyphs
    std::vector<CanvasVertex> _corners;
    // Consecutive glyphs that are on the same page of the atlas.
    struct Part {
        std::size_t Page;
        std::size_t End;  // the end of its range in _corners
    };
    std::vector<Part> _parts;
};

}  // namespace Velmora::Platform

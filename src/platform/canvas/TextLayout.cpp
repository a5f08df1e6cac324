#include "platform/canvas/TextLayout.h"

#include <thai/thwbrk.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Emoji.h"
#include "platform/canvas/FontFace.h"
#include "platform/canvas/Graphemes.h"
#include "platform/device/App.h"

namespace Velmora::Platform {

namespace {

bool IsThai(char16_t unit) { return unit >= 0x0E00 && unit < 0x0E80; }
// Whether the character belongs to a script in which a line may end after each character, such as Chinese.
bool IsIdeograph(char16_t unit) { return unit >= 0x2E80 && unit < 0xD7B0; }
// Whether this is the second half of a character that takes two UTF-16 code units.
bool IsSecondHalf(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }
bool IsSpace(char16_t unit) { return unit == ' ' || unit == '\t' || unit == '\n'; }

// Reads a colour of 6 or 8 hexadecimal digits: red, green, blue and alpha.
std::optional<Colour> ParseColour(std::u16string_view digits) {
    if (digits.size() != 6 && digits.size() != 8) return {};
    std::uint32_t value = 0;
    for (const char16_t digit : digits) {
        const char16_t lower = digit | 0x20;
        if (digit >= '0' && digit <= '9')
            value = value * 16 + (digit - u'0');
        else if (lower >= 'a' && lower <= 'f')
            value = value * 16 + (lower - u'a' + 10u);
        else
            return {};
    }
    if (digits.size() == 6) value = value << 8 | 0xFF;
    const auto part = [value](int shift) { return static_cast<float>(value >> shift & 0xFF) / 255; };
    return Colour{part(24), part(16), part(8), part(0)};
}

// The tags that are open at a point of the text.
struct Markup {
    int Bold = 0, Italic = 0;  // how many of them are open
    std::vector<Colour> Colours;

    // Opens or closes a tag. Returns false if this is not a valid tag, but a part of the text.
    bool Apply(std::u16string_view tag) {
        if (tag == u"b" || tag == u"i") {
            ++(tag == u"b" ? Bold : Italic);
            return true;
        }
        if (tag == u"/b") return Bold > 0 && Bold--;
        if (tag == u"/i") return Italic > 0 && Italic--;
        if (tag == u"/color") {
            if (Colours.empty()) return false;
            Colours.pop_back();
            return true;
        }
        if (!tag.starts_with(u"color=#")) return false;
        const auto colour = ParseColour(tag.substr(7));
        if (colour) Colours.push_back(*colour);
        return colour.has_value();
    }
};

// Opens the dictionary that finds the words in Thai texts. It is packaged with the app, because phones have
// none. The library can only read it from a file, so if the package is not a folder, the dictionary is copied
// to the data folder first. Throws an IoException if the disk cannot do that.
ThBrk* OpenThaiDictionary() {
    const std::string packagedPath = Files::Join(App::ResourceFolder, "Thai/thbrk.tri");
    if (ThBrk* words = th_brk_new(packagedPath.c_str())) return words;
    if (ThBrk* words = th_brk_new(nullptr)) return words;  // the system's dictionary
    const std::string path = Files::Join(App::DataFolder, "thbrk.tri");
    const ByteBuffer packaged = Resources::Bytes("Thai/thbrk").value_or(ByteBuffer());
    if (Files::Size(path) != std::ssize(packaged)) Files::Replace(path, packaged);
    if (ThBrk* words = th_brk_new(path.c_str())) return words;
    throw IoException("cannot open " + path);
}

const Asset<Font>& SystemFont() {
    static const Asset<Font> font = Font::OfSystem({});
    return font;
}

}  // namespace

// ---- From text to glyphs

void TextLayout::ReadText(const std::string& text) {
    _characters.clear();
    _runOfCharacter.clear();
    _runs.clear();
    _glyphs.clear();
    const std::u16string all = ToUtf16(text);
    Markup markup;
    Asset<Font> emojiFont;     // the font of the last emoji, which may consist of several characters
    std::size_t emojiEnd = 0;  // where that emoji ends in `all`
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (_style.HasMarkup && all[i] == '<') {
            constexpr std::size_t longest = std::u16string_view(u"color=#rrggbbaa").size();
            const std::u16string_view tag = std::u16string_view(all).substr(i + 1, longest + 1);
            const std::size_t length = tag.find('>');
            if (length != tag.npos && markup.Apply(tag.substr(0, length))) {
                i += length + 1;
                continue;
            }
        }
        if (all[i] == '\r') continue;
        Run run{_face, _style.IsBold || markup.Bold > 0, _style.IsItalic || markup.Italic > 0, {}};
        if (!markup.Colours.empty()) run.Tint = markup.Colours.back();
        const char32_t character = CharacterAt(all, i);
        const std::u16string_view rest = std::u16string_view(all).substr(i);
        if (i >= emojiEnd) {
            const std::size_t length = EmojiLength(rest);
            emojiEnd = i + length;
            emojiFont = length > 0 ? FontWithEmoji(rest.substr(0, length)) : nullptr;
        }
        if (emojiFont) {
            run.Face = emojiFont;
            if (emojiFont->Face().IsColoured()) run.IsBold = run.IsItalic = false;
        } else if (IsInvisibleSign(character)) {
            // Another font would separate the characters that the sign joins.
            if (!_runOfCharacter.empty()) run.Face = _runs[_runOfCharacter.back()].Face;
        } else if (!IsSpace(all[i]) && !_face->Face().Has(character)) {
            if (const Asset<Font> other = Font::WithCharacter(character))
                run.Face = other;
            else if (const Asset<Font> coloured = FontWithEmoji(rest.substr(0, UnitsOf(character))))
                run.Face = coloured;
        }
        if (_runs.empty() || _runs.back() != run) _runs.push_back(run);
        const std::size_t runIndex = _runs.size() - 1;
        _characters += all[i] == '\t' ? u' ' : all[i];
        _runOfCharacter.push_back(runIndex);
        if (character > 0xFFFF) {
            _characters += all[++i];
            _runOfCharacter.push_back(runIndex);
        }
    }
    for (std::size_t first = 0, end; first < _characters.size(); first = end) {
        end = first + 1;
        if (_characters[first] == '\n') {
            _glyphs.push_back({.Index = first, .Before = Break::None, .IsSpace = true, .EndsLine = true});
            continue;
        }
        while (end < _characters.size() && _characters[end] != '\n' &&
               _runOfCharacter[end] == _runOfCharacter[first])
            ++end;
        for (std::size_t next = first; next < end;) next = Shape(next, end, _runOfCharacter[first]);
    }
    FindBreaks();
}

std::size_t TextLayout::Shape(std::size_t first, std::size_t end, std::size_t run) {
    // HarfBuzz may take a time that grows with the square of the number of marks on a letter, and a chat
    // message from another player may contain thousands. Shaping the text in short parts limits this.
    constexpr std::size_t longestPart = 250;
    static hb_buffer_t* const buffer = hb_buffer_create();
    const FontFace& face = _runs[run].Face->Face();
    const bool isCut = end - first > longestPart;
    if (isCut) end = first + longestPart - IsSecondHalf(_characters[first + longestPart]);
    hb_buffer_reset(buffer);
    // Do not pass the characters before and after this part as context. All text is written from left to
    // right, so Arabic letters would be joined with them at the wrong end.
    const auto length = static_cast<int>(end - first);
    hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(&_characters[first]), length, 0,
                        length);
    hb_buffer_guess_segment_properties(buffer);
    hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);
    hb_shape(face.Shaper, buffer, nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* positions = hb_buffer_get_glyph_positions(buffer, &count);
    const auto indexOf = [&](unsigned i) { return first + glyphs[i].cluster; };
    // If the text is longer, end this part at the last point where a cut does not change the glyphs around
    // it.
    const auto isNewCharacter = [&](unsigned i) { return glyphs[i].cluster != glyphs[i - 1].cluster; };
    for (unsigned i = count; isCut && i-- > 1;)
        if (isNewCharacter(i) &&
            !(hb_glyph_info_get_glyph_flags(&glyphs[i]) & HB_GLYPH_FLAG_UNSAFE_TO_BREAK)) {
            count = i;
            end = indexOf(i);
            break;
        }
    const float boldAdvance = _runs[run].IsBold ? 1.0f / 28 : 0;
    for (unsigned i = 0; i < count; ++i) {
        const auto relative = [&](hb_position_t value) { return static_cast<float>(value) * face.Unit; };
        // Somebody may put hundreds of marks on a letter. Omit those that would cover other lines.
        if (positions[i].x_advance == 0 && std::abs(relative(positions[i].y_offset)) > 1) continue;
        _glyphs.push_back(
            {.Number = glyphs[i].codepoint,
             .Index = indexOf(i),
             .Run = run,
             .Advance = positions[i].x_advance ? relative(positions[i].x_advance) + boldAdvance : 0,
             .Offset = {relative(positions[i].x_offset), relative(positions[i].y_offset)},
             .Before = i == 0 || isNewCharacter(i) ? Break::InWord : Break::None,
             .IsSpace = IsSpace(_characters[indexOf(i)]),
             .EndsLine = false});
    }
    return end;
}

// Marks where a line may be broken between words: after spaces, around ideographs, between emoji, and
// between Thai words. Thai has no spaces between words, so a dictionary finds these.
void TextLayout::FindBreaks() {
    static auto& dictionaries = Forever<ReadOnce<ThBrk*>>("Thai words: ");
    ThBrk* const dictionary = dictionaries.Get("thbrk.tri", OpenThaiDictionary);
    std::vector<bool> isWordStart(_characters.size() + 1);
    const auto isEmoji = [this](std::size_t i) {
        return _runs[_runOfCharacter[i]].Face->Face().IsColoured() && !IsSpace(_characters[i]);
    };
    for (std::size_t i = 1; i < _characters.size(); ++i)
        isWordStart[i] = (IsSpace(_characters[i - 1]) && !IsSpace(_characters[i])) ||
                         IsIdeograph(_characters[i]) || IsIdeograph(_characters[i - 1]) ||
                         (isEmoji(i - 1) && isEmoji(i));
    // libthai may take a time that grows with the square of the length, so it gets long texts in parts. The
    // last words of a part may be incomplete, so the next part repeats them.
    constexpr std::size_t longestPart = 1000;
    constexpr int repeatedWords = 10;
    for (std::size_t first = 0, end; first < _characters.size(); first = end) {
        end = first + 1;
        if (!IsThai(_characters[first])) continue;
        while (end < _characters.size() && end - first < longestPart && IsThai(_characters[end])) ++end;
        const std::wstring thai(_characters.begin() + static_cast<std::ptrdiff_t>(first),
                                _characters.begin() + static_cast<std::ptrdiff_t>(end));
        std::vector<int> breaks(thai.size());
        int count =
            dictionary ? th_brk_wc_find_breaks(dictionary, thai.c_str(), breaks.data(), breaks.size()) : 0;
        if (thai.size() == longestPart && count > repeatedWords) {
            count -= repeatedWords;
            end = first + static_cast<std::size_t>(breaks[static_cast<std::size_t>(count) - 1]);
        }
        for (int i = 0; i < count; ++i)
            isWordStart[first + static_cast<std::size_t>(breaks[static_cast<std::size_t>(i)])] = true;
    }
    for (Glyph& glyph : _glyphs)
        if (glyph.Before == Break::InWord && isWordStart[glyph.Index]) glyph.Before = Break::Word;
}

// ---- From glyphs to lines

bool TextLayout::BreakLines(float size) {
    _lines.clear();
    const float boxWidth = _box.X / size + 1e-3f;
    const float limit = _style.Wraps ? boxWidth : std::numeric_limits<float>::max();
    bool fits = true;
    std::size_t first = 0, word = 0;           // where the current line and its last word begin
    float x = 0, visible = 0;                  // the width of the line with and without the spaces at its end
    float xOfWord = 0, visibleBeforeWord = 0;  // both widths at the start of the last word
    const auto endLine = [&](std::size_t next, float lineWidth) {
        _lines.push_back({first, next, lineWidth});
        fits = fits && lineWidth <= boxWidth;
        first = next;
    };
    for (std::size_t i = 0; i < _glyphs.size(); ++i) {
        const Glyph& glyph = _glyphs[i];
        if (glyph.EndsLine) {
            endLine(i + 1, visible);
            word = first;
            x = visible = 0;
            continue;
        }
        if (glyph.Before == Break::Word) {
            word = i;
            xOfWord = x;
            visibleBeforeWord = visible;
        }
        while (x + glyph.Advance > limit && !glyph.IsSpace && glyph.Before != Break::None && i > first) {
            if (word > first) {
                endLine(word, visibleBeforeWord);
                x -= xOfWord;
                visible = x;
                xOfWord = 0;
            } else {
                endLine(i, visible);
                word = i;
                x = visible = 0;
                fits = false;
            }
        }
        x += glyph.Advance;
        if (!glyph.IsSpace) visible = x;
    }
    endLine(_glyphs.size(), visible);
    return fits;
}

float TextLayout::Height(float size) const {
    const auto furtherLines = static_cast<float>(_lines.size() - 1);
    return size * _face->Face().LineHeight * (1 + furtherLines * _style.LineSpacing);
}

void TextLayout::Update(const std::string& text, const TextStyle& style, Vec2 box) {
    const Asset<Font>& face = style.Face ? style.Face : SystemFont();
    const bool isRead = _isSet && _text == text && _style == style && _face == face;
    if (isRead && _box == box) return;
    _box = box;
    _drawnWith = {};
    if (!isRead) {
        _isSet = false;  // If ReadText throws, the next call must not use what it has left behind.
        _text = text;
        _style = style;
        _face = face;
        ReadText(text);
        _isSet = true;
    }
    constexpr float tolerance = 0.01f;
    _size = std::max(style.Size, 1.0f);
    const float smallest = style.SmallestSize > 0 ? std::min(style.SmallestSize, _size) : _size;
    while ((!BreakLines(_size) || Height(_size) > box.Y + tolerance) && _size > smallest)
        _size = std::max(smallest, _size - 1);
    while (style.IsCutOff && _lines.size() > 1 && Height(_size) > box.Y + tolerance) _lines.pop_back();
}

float TextLayout::Width() const {
    float width = 0;
    for (const Line& line : _lines) width = std::max(width, line.Width);
    return width * _size;
}

float TextLayout::StartOf(const Line& line) const {
    return (_box.X - line.Width * _size) * static_cast<float>(static_cast<int>(_style.Align) % 3) / 2;
}

template <class F> TextLayout::Cell TextLayout::FindCell(F isWanted) const {
    const std::u16string_view text = _characters;
    const Line& line = _lines[0];
    Cell cell{.Left = StartOf(line)};
    for (std::size_t i = line.First; i < line.End;) {
        cell.First = cell.End;
        cell.Width = 0;
        do {
            cell.Width += _glyphs[i].Advance * _size;
            ++i;
            cell.End = i < _glyphs.size() ? _glyphs[i].Index : text.size();
        } while (i < line.End && (cell.End == cell.First ||
                                  !IsGraphemeStart(text.substr(cell.First), cell.End - cell.First)));
        if (isWanted(cell)) return cell;
        cell.Left += cell.Width;
    }
    return {.First = cell.End, .End = cell.End, .Left = cell.Left};
}

float TextLayout::Cell::XOf(std::size_t index) const {
    if (index <= First) return Left;
    return Left + Width * static_cast<float>(index - First) / static_cast<float>(End - First);
}

float TextLayout::XOf(std::size_t index) const {
    const Cell cell = FindCell([&](const Cell& each) { return index < each.End; });
    return cell.XOf(std::min(index, cell.End));
}

std::size_t TextLayout::IndexAt(float x) const {
    const Cell cell = FindCell([&](const Cell& each) { return x < each.Left + each.Width; });
    if (cell.First == cell.End) return _characters.size();
    std::size_t closest = cell.First;
    for (std::size_t i = cell.First + 1; i <= cell.End; ++i)
        if (std::abs(cell.XOf(i) - x) < std::abs(cell.XOf(closest) - x) &&
            IsGraphemeStart(std::u16string_view(_characters).substr(cell.First), i - cell.First))
            closest = i;
    return closest;
}

void TextLayout::AddTriangles(UiMesh& into, const Rect& box, const Colour& tint) {
    if (!(_size * into.Placement().Scale.Y > 0.5f)) return;  // too small to be seen
    GlyphAtlas& atlas = GlyphAtlas::Get();
    const Conditions current{_movement.NextPlace(into.Placement(), box, _size), into.Clip(), tint,
                             atlas.Version()};
    if (_drawnWith != current || !_isComplete) {
        PlaceGlyphs(current.Where, into.Clip(), tint);
        _drawnWith = current;
        _drawnWith.AtlasVersion = atlas.Version();
    }
    std::size_t first = 0;
    for (const Part& part : _parts) {
        into.SetTexture(atlas.PageTexture(part.Page));
        into.AddQuads(std::span(_corners).subspan(first, part.End - first));
        first = part.End;
    }
}

// Whether a glyph may be visible, if no part of it is farther from its origin than `reach`.
static bool MayBeVisible(Vec2 origin, Vec2 reach, const Rect& clip) {
    return origin.X + reach.X > clip.X && origin.X - reach.X < clip.X + clip.Width &&
           origin.Y + reach.Y > clip.Y && origin.Y - reach.Y < clip.Y + clip.Height;
}

void TextLayout::PlaceGlyphs(const TextMovement::Place& place, const Rect& clip, const Colour& tint) {
    const UiPlacement& placement = place.Placement;
    const Rect& box = place.Box;
    _corners.clear();
    _parts.clear();
    _isComplete = true;
    // While a text grows or shrinks, scale glyphs of a few fixed sizes. Drawing all glyphs anew for each
    // frame would take too long.
    const float size =
        std::min(place.IsResizing ? std::exp2(std::ceil(4 * std::log2(place.Pixels)) / 4) : place.Pixels,
                 GlyphAtlas::LargestSize);
    const Vec2 scale = Vec2{placement.Scale.X / placement.Scale.Y, 1} * (place.Pixels / size);
    const FontFace& face = _face->Face();
    // How much of the free height is above the text: nothing, half of it, or all.
    const float spaceAbove = static_cast<float>(static_cast<int>(_style.Align) / 3) / 2;
    float y = box.Y + box.Height - (box.Height - Height(_size)) * spaceAbove - face.Ascent * _size;
    for (const Line& line : _lines) {
        Vec2 position{box.X + StartOf(line), y};
        for (std::size_t i = line.First; i < line.End; ++i) {
            const Glyph& glyph = _glyphs[i];
            const Vec2 origin = placement.ToPixels(position + glyph.Offset * _size);
            position.X += glyph.Advance * _size;
            const Run& run = _runs[glyph.Run];
            // Hardly any glyph is larger than this.
            const Vec2 reach =
                Vec2{std::abs(placement.Scale.X), placement.Scale.Y} * ((2 + glyph.Advance) * _size);
            if (glyph.IsSpace || !run.Face || !MayBeVisible(origin + place.Shift, reach, clip)) continue;
            const std::optional<GlyphAtlas::Glyph> image =
                GlyphAtlas::Get().Find(*run.Face, glyph.Number, size, run.IsBold, run.IsItalic);
            _isComplete = _isComplete && image && !image->HasOtherSize;
            if (!image || image->Box.Width <= 0) continue;
            // Glyphs are only sharp at whole pixels. While the text changes its size, this would make them
            // jump.
            const Vec2 pixel = place.IsResizing ? origin : Vec2{std::round(origin.X), std::round(origin.Y)};
            AddGlyph(*image, pixel + place.Shift, scale,
                     run.Tint ? *run.Tint * Colour{1, 1, 1, tint.A} : tint);
        }
        y -= face.LineHeight * _style.LineSpacing * _size;
    }
}

void TextLayout::AddGlyph(const GlyphAtlas::Glyph& glyph, Vec2 position, Vec2 scale, const Colour& tint) {
    const Rect& box = glyph.Box;
    const Rect& uv = glyph.Uv;
    const Vec2 low = position + Vec2{box.X, box.Y} * scale;
    const Vec2 high = low + Vec2{box.Width, box.Height} * scale;
    const float u = uv.X + uv.Width;
    const float v = uv.Y + uv.Height;
    const Colour32 colour = ToBytes(glyph.IsColoured ? Colour{1, 1, 1, tint.A} : tint);
    _corners.insert(_corners.end(), {{low, colour, {uv.X, uv.Y}},
                                     {{low.X, high.Y}, colour, {uv.X, v}},
                                     {high, colour, {u, v}},
                                     {{high.X, low.Y}, colour, {u, uv.Y}}});
    if (_parts.empty() || _parts.back().Page != glyph.Page) _parts.push_back({.Page = glyph.Page});
    _parts.back().End = _corners.size();
}

}  // namespace Velmora::Platform

#include "platform/canvas/TextLayout.h"

#include <thai/thwbrk.h>

#include <cmath>
#include <limits>

#include "base/Text.h"
#include "platform/canvas/FontFace.h"
#include "platform/canvas/GlyphAtlas.h"

namespace Velmora::Platform {

namespace {

bool IsThai(char16_t unit) { return unit >= 0x0E00 && unit < 0x0E80; }
// Such a line may end anywhere.
bool IsIdeograph(char16_t unit) { return unit >= 0x2E80 && unit < 0xD7B0; }
bool IsSpace(char16_t unit) { return unit == ' ' || unit == '\t' || unit == '\n'; }

char32_t CharacterAt(std::u16string_view text, std::size_t i) {
    const char32_t high = text[i];
    if ((high & 0xFC00) != 0xD800 || i + 1 >= text.size()) return high;
    return 0x10000 + ((high & 0x3FF) << 10) + (text[i + 1] & 0x3FF);
}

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

// What the tags that are open at a place ask for.
struct Markup {
    int Bold = 0, Italic = 0;
    std::vector<Colour> Colours;

    // False for what is no tag; that stays part of the text.
    bool Take(std::u16string_view tag) {
        if (tag == u"b") return ++Bold, true;
        if (tag == u"i") return ++Italic, true;
        if (tag == u"/b") return Bold > 0 && Bold--;
        if (tag == u"/i") return Italic > 0 && Italic--;
        if (tag == u"/color") return !Colours.empty() && (Colours.pop_back(), true);
        if (!tag.starts_with(u"color=#")) return false;
        const auto colour = ParseColour(tag.substr(7));
        if (colour) Colours.push_back(*colour);
        return colour.has_value();
    }
};

const Asset<Font>& SystemFont() {
    static const Asset<Font> font = Font::OfSystem({});
    return font;
}

}  // namespace

// ---- From text to letters

std::size_t TextLayout::RunOf(const Run& run) {
    const auto found = std::ranges::find(_runs, run);
    if (found != _runs.end()) return static_cast<std::size_t>(found - _runs.begin());
    _runs.push_back(run);
    return _runs.size() - 1;
}

void TextLayout::Read(const std::string& text) {
    _units.clear(), _runOfUnit.clear(), _runs.clear(), _letters.clear();
    const std::u16string all = ToUtf16(text);
    Markup markup;
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (_style.HasMarkup && all[i] == '<') {
            const std::size_t end = all.find('>', i);
            if (end != all.npos && markup.Take(std::u16string_view(all).substr(i + 1, end - i - 1))) {
                i = end;
                continue;
            }
        }
        if (all[i] == '\r') continue;
        Run run{_face, _style.IsBold || markup.Bold > 0, _style.IsItalic || markup.Italic > 0, {}};
        if (!markup.Colours.empty()) run.Tint = markup.Colours.back();
        const char32_t character = CharacterAt(all, i);
        if (!IsSpace(all[i]) && !_face->Face().Has(character))
            if (const Asset<Font> other = Font::WithCharacter(character)) run.Face = other;
        const std::size_t number = RunOf(run);
        _units += all[i] == '\t' ? u' ' : all[i];
        _runOfUnit.push_back(number);
        if (character > 0xFFFF) _units += all[++i], _runOfUnit.push_back(number);
    }
    for (std::size_t first = 0, end; first < _units.size(); first = end) {
        end = first + 1;
        if (_units[first] == '\n') {
            _letters.push_back({.Unit = first, .Before = Break::None, .IsSpace = true, .EndsLine = true});
            continue;
        }
        while (end < _units.size() && _units[end] != '\n' && _runOfUnit[end] == _runOfUnit[first]) ++end;
        Shape(first, end, _runOfUnit[first]);
    }
    FindBreaks();
}

void TextLayout::Shape(std::size_t first, std::size_t end, std::size_t run) {
    static hb_buffer_t* const buffer = hb_buffer_create();
    const FontFace& face = _runs[run].Face->Face();
    hb_buffer_reset(buffer);
    hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(_units.data()),
                        static_cast<int>(_units.size()), static_cast<unsigned>(first),
                        static_cast<int>(end - first));
    hb_buffer_guess_segment_properties(buffer);
    hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);
    hb_shape(face.Shaper, buffer, nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(buffer, &count);
    const float thicker = _runs[run].IsBold ? 1.0f / 28 : 0;
    for (unsigned i = 0; i < count; ++i) {
        const auto part = [&](hb_position_t length) { return static_cast<float>(length) * face.Unit; };
        const bool isNew = i == 0 || glyphs[i].cluster != glyphs[i - 1].cluster;
        _letters.push_back({.Glyph = glyphs[i].codepoint,
                            .Unit = glyphs[i].cluster,
                            .Run = run,
                            .Advance = places[i].x_advance ? part(places[i].x_advance) + thicker : 0,
                            .Offset = {part(places[i].x_offset), part(places[i].y_offset)},
                            .Before = isNew ? Break::InWord : Break::None,
                            .IsSpace = IsSpace(_units[glyphs[i].cluster]),
                            .EndsLine = false});
    }
}

// Words end at spaces, and in Thai, which has none between words, where the dictionary says so.
void TextLayout::FindBreaks() {
    static ThBrk* const words = th_brk_new(nullptr);
    std::vector<bool> isStart(_units.size() + 1);
    for (std::size_t i = 1; i < _units.size(); ++i)
        isStart[i] = (IsSpace(_units[i - 1]) && !IsSpace(_units[i])) || IsIdeograph(_units[i]) ||
                     IsIdeograph(_units[i - 1]);
    for (std::size_t first = 0, end; first < _units.size(); first = end) {
        end = first + 1;
        if (!IsThai(_units[first])) continue;
        while (end < _units.size() && IsThai(_units[end])) ++end;
        const std::wstring thai(_units.begin() + static_cast<std::ptrdiff_t>(first),
                                _units.begin() + static_cast<std::ptrdiff_t>(end));
        std::vector<int> places(thai.size());
        const int count =
            words ? th_brk_wc_find_breaks(words, thai.c_str(), places.data(), places.size()) : 0;
        for (int i = 0; i < count; ++i)
            isStart[first + static_cast<std::size_t>(places[static_cast<std::size_t>(i)])] = true;
    }
    for (Letter& letter : _letters)
        if (letter.Before == Break::InWord && isStart[letter.Unit]) letter.Before = Break::Word;
}

// ---- From letters to lines

// False when a word had to be broken, or a line is too long.
bool TextLayout::BreakLines(float size) {
    _lines.clear();
    const float limit = _box.X / size + 1e-3f,
                width = _style.Wraps ? limit : std::numeric_limits<float>::max();
    bool fits = true;
    std::size_t first = 0, word = 0;  // where the line and its last word begin
    float x = 0, visible = 0, xOfWord = 0, visibleAtWord = 0;
    const auto endLine = [&](std::size_t next, float lineWidth) {
        _lines.push_back({first, next, lineWidth});
        fits = fits && lineWidth <= limit;
        first = next;
    };
    for (std::size_t i = 0; i < _letters.size(); ++i) {
        const Letter& letter = _letters[i];
        if (letter.EndsLine) {
            endLine(i + 1, visible);
            word = first, x = visible = 0;
            continue;
        }
        if (letter.Before == Break::Word) word = i, xOfWord = x, visibleAtWord = visible;
        while (x + letter.Advance > width && !letter.IsSpace && letter.Before != Break::None && i > first) {
            if (word > first) {
                endLine(word, visibleAtWord);
                x -= xOfWord, visible = x, xOfWord = 0;
            } else {
                endLine(i, visible);
                word = i, x = visible = 0, fits = false;
            }
        }
        x += letter.Advance;
        if (!letter.IsSpace) visible = x;
    }
    endLine(_letters.size(), visible);
    return fits;
}

float TextLayout::Height(float size) const {
    const auto more = static_cast<float>(_lines.size() - 1);
    return size * _face->Face().LineHeight * (1 + more * _style.LineSpacing);
}

void TextLayout::Set(const std::string& text, const TextStyle& style, Vec2 box) {
    const Asset<Font>& face = style.Face ? style.Face : SystemFont();
    const bool isRead = _isSet && _text == text && _style == style && _face == face;
    if (isRead && _box == box) return;
    _box = box;
    if (!isRead) {
        _text = text, _style = style, _face = face, _isSet = true;
        Read(text);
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

float TextLayout::Start(const Line& line) const {
    return (_box.X - line.Width * _size) * static_cast<float>(static_cast<int>(_style.Align) % 3) / 2;
}

float TextLayout::EdgeAt(std::size_t unit) const {
    float x = Start(_lines[0]);
    for (std::size_t i = _lines[0].First; i < _lines[0].End && _letters[i].Unit < unit; ++i)
        x += _letters[i].Advance * _size;
    return x;
}

std::size_t TextLayout::UnitAt(float at) const {
    float x = Start(_lines[0]);
    for (std::size_t i = _lines[0].First; i < _lines[0].End; ++i) {
        const float advance = _letters[i].Advance * _size;
        if (at < x + advance / 2) return _letters[i].Unit;
        x += advance;
    }
    return _units.size();
}

void TextLayout::Fill(UiShape& into, const Rect& box, const Colour& tint) const {
    if (!(_size * into.Place().Scale.Y > 0.5f)) return;  // too small to be seen
    const FontFace& face = _face->Face();
    const float row = static_cast<float>(static_cast<int>(_style.Align) / 3) / 2;
    float y = box.Y + box.Height - (box.Height - Height(_size)) * row - face.Ascent * _size;
    for (const Line& line : _lines) {
        FillLine(into, line, {box.X + Start(line), y}, tint);
        y -= face.LineHeight * _style.LineSpacing * _size;
    }
}

void TextLayout::FillLine(UiShape& into, const Line& line, Vec2 at, const Colour& tint) const {
    GlyphAtlas& atlas = GlyphAtlas::Get();
    const UiPlace& place = into.Place();
    const float pixels = _size * place.Scale.Y;
    const float stretch = std::max(1.0f, pixels / GlyphAtlas::LargestSize), unit = stretch / place.Scale.Y;
    const Colour32 plain = ToBytes(tint);
    for (std::size_t i = line.First; i < line.End; ++i) {
        const Letter& letter = _letters[i];
        const Vec2 start = at + letter.Offset * _size;
        at.X += letter.Advance * _size;
        const Run& run = _runs[letter.Run];
        if (letter.IsSpace || !run.Face) continue;
        const auto& glyph = atlas.Find(*run.Face, letter.Glyph, pixels, run.IsBold, run.IsItalic);
        if (glyph.Box.Width <= 0) continue;
        const Rect& drawn = glyph.Box;
        const Vec2 pixel = place.ToPixels(start);  // whole ones keep letters sharp
        const Vec2 low =
            place.ToUnits({std::round(pixel.X) + drawn.X * stretch, std::round(pixel.Y) + drawn.Y * stretch});
        into.Use(atlas.PictureOf(glyph));
        into.Quad({low.X, low.Y, drawn.Width * unit, drawn.Height * unit}, glyph.Uv,
                  run.Tint ? ToBytes(*run.Tint * Colour{1, 1, 1, tint.A}) : plain);
    }
}

}  // namespace Velmora::Platform

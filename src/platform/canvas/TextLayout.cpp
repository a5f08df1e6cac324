#include "platform/canvas/TextLayout.h"

#include <thai/thwbrk.h>

#include <cmath>
#include <limits>

#include "base/Files.h"
#include "base/Log.h"
#include "base/Text.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/FontFace.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"

namespace Velmora::Platform {

namespace {

bool IsThai(char16_t unit) { return unit >= 0x0E00 && unit < 0x0E80; }
// Such a line may end anywhere.
bool IsIdeograph(char16_t unit) { return unit >= 0x2E80 && unit < 0xD7B0; }
bool IsSecondHalf(char16_t unit) { return (unit & 0xFC00) == 0xDC00; }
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

// The dictionary comes with the app, since phones have none. The library reads it from a file alone; where
// the package is no folder, it is copied out of it once.
ThBrk* ReadThaiWords() {
    const std::string packagedPath = Files::Join(App::ResourceFolder, "Thai/thbrk.tri");
    if (ThBrk* words = th_brk_new(packagedPath.c_str())) return words;
    const std::string path = Files::Join(App::DataFolder, "thbrk.tri");
    try {
        const ByteBuffer packaged = Resources::Bytes("Thai/thbrk").value_or(ByteBuffer());
        if (Files::Size(path) != std::ssize(packaged)) Files::Replace(path, packaged);
    } catch (const IoException& error) {
        Log::Warning(std::string("Thai words: ") + error.what());
    }
    ThBrk* words = th_brk_new(path.c_str());
    return words ? words : th_brk_new(nullptr);
}

const Asset<Font>& SystemFont() {
    static const Asset<Font> font = Font::OfSystem({});
    return font;
}

}  // namespace

// ---- From text to letters

std::size_t TextLayout::RunOf(const Run& run) {
    const auto found = std::find(_runs.rbegin(), _runs.rend(), run);  // most often it is the last one
    if (found != _runs.rend()) return static_cast<std::size_t>(_runs.rend() - found) - 1;
    _runs.push_back(run);
    return _runs.size() - 1;
}

void TextLayout::Read(const std::string& text) {
    _units.clear(), _runOfUnit.clear(), _runs.clear(), _letters.clear();
    const std::u16string all = ToUtf16(text);
    Markup markup;
    for (std::size_t i = 0; i < all.size(); ++i) {
        if (_style.HasMarkup && all[i] == '<') {
            constexpr std::size_t longest = std::u16string_view(u"color=#rrggbbaa").size();
            const std::u16string_view tag = std::u16string_view(all).substr(i + 1, longest + 1);
            const std::size_t length = tag.find('>');
            if (length != tag.npos && markup.Take(tag.substr(0, length))) {
                i += length + 1;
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
        for (std::size_t next = first; next < end;) next = Shape(next, end, _runOfUnit[first]);
    }
    FindBreaks();
}

// As much as is shaped at a time; gives the end of it. A shaper may look through all marks of a letter for
// each of them, and whoever chats may send thousands.
std::size_t TextLayout::Shape(std::size_t first, std::size_t end, std::size_t run) {
    constexpr std::size_t most = 250;  // units
    static hb_buffer_t* const buffer = hb_buffer_create();
    const FontFace& face = _runs[run].Face->Face();
    const bool isCut = end - first > most;
    if (isCut) end = first + most - IsSecondHalf(_units[first + most]);
    hb_buffer_reset(buffer);
    // Nothing of what lies around it: since all goes to the right, Arabic letters would join that at the
    // wrong end.
    const auto units = static_cast<int>(end - first);
    hb_buffer_add_utf16(buffer, reinterpret_cast<const std::uint16_t*>(&_units[first]), units, 0, units);
    hb_buffer_guess_segment_properties(buffer);
    hb_buffer_set_direction(buffer, HB_DIRECTION_LTR);
    hb_shape(face.Shaper, buffer, nullptr, 0);
    unsigned count = 0;
    const hb_glyph_info_t* glyphs = hb_buffer_get_glyph_infos(buffer, &count);
    const hb_glyph_position_t* places = hb_buffer_get_glyph_positions(buffer, &count);
    const auto unitOf = [&](unsigned i) { return first + glyphs[i].cluster; };
    // The rest begins at the last place where this changes no letter.
    const auto isNewAt = [&](unsigned i) { return glyphs[i].cluster != glyphs[i - 1].cluster; };
    for (unsigned i = count; isCut && i-- > 1;)
        if (isNewAt(i) && !(hb_glyph_info_get_glyph_flags(&glyphs[i]) & HB_GLYPH_FLAG_UNSAFE_TO_BREAK)) {
            count = i, end = unitOf(i);
            break;
        }
    const float thicker = _runs[run].IsBold ? 1.0f / 28 : 0;
    for (unsigned i = 0; i < count; ++i) {
        const auto part = [&](hb_position_t length) { return static_cast<float>(length) * face.Unit; };
        _letters.push_back({.Glyph = glyphs[i].codepoint,
                            .Unit = unitOf(i),
                            .Run = run,
                            .Advance = places[i].x_advance ? part(places[i].x_advance) + thicker : 0,
                            .Offset = {part(places[i].x_offset), part(places[i].y_offset)},
                            .Before = i == 0 || isNewAt(i) ? Break::InWord : Break::None,
                            .IsSpace = IsSpace(_units[unitOf(i)]),
                            .EndsLine = false});
    }
    return end;
}

// Words end at spaces, and in Thai, which has none between words, where the dictionary says so.
void TextLayout::FindBreaks() {
    static ThBrk* const words = ReadThaiWords();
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
    _box = box, _drawn = {};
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

void TextLayout::AddTriangles(UiMesh& into, const Rect& box, const Colour& tint) {
    const float pixels = _size * into.Placement().Scale.Y;
    if (!(pixels > 0.5f)) return;  // too small to be seen
    GlyphAtlas& atlas = GlyphAtlas::Get();
    const Drawn wanted{into.Placement(), into.Clip(), box, tint, atlas.Age()};
    if (_drawn != wanted || _isGrowing || !_isWhole) {
        _isGrowing = pixels != _pixels && _drawnIn + 1 == Time::FrameNumber();
        _pixels = pixels;
        PlaceLetters(into.Placement(), into.Clip(), box, tint);
        _drawn = wanted;
        _drawn.AtlasAge = atlas.Age();
    }
    _drawnIn = Time::FrameNumber();
    std::size_t first = 0;
    for (const Part& part : _parts) {
        into.SetTexture(atlas.Page(part.Page));
        into.AddQuads(std::span(_corners).subspan(first, part.End - first));
        first = part.End;
    }
}

// Whether a letter that begins there can be seen. Hardly one goes further than that from its place.
static bool MayShow(Vec2 start, Vec2 reach, const Rect& clip) {
    return start.X + reach.X > clip.X && start.X - reach.X < clip.X + clip.Width &&
           start.Y + reach.Y > clip.Y && start.Y - reach.Y < clip.Y + clip.Height;
}

void TextLayout::PlaceLetters(const UiPlacement& place, const Rect& clip, const Rect& box,
                              const Colour& tint) {
    _corners.clear(), _parts.clear();
    _isWhole = true;
    // While a text grows or shrinks, its letters come in steps of size, so that few have to be drawn anew.
    const float size = std::min(_isGrowing ? std::exp2(std::ceil(4 * std::log2(_pixels)) / 4) : _pixels,
                                GlyphAtlas::LargestSize);
    const Vec2 stretch = Vec2{place.Scale.X / place.Scale.Y, 1} * (_pixels / size);
    const FontFace& face = _face->Face();
    const float row = static_cast<float>(static_cast<int>(_style.Align) / 3) / 2;
    float y = box.Y + box.Height - (box.Height - Height(_size)) * row - face.Ascent * _size;
    for (const Line& line : _lines) {
        Vec2 at{box.X + Start(line), y};
        for (std::size_t i = line.First; i < line.End; ++i) {
            const Letter& letter = _letters[i];
            const Vec2 start = place.ToPixels(at + letter.Offset * _size);
            at.X += letter.Advance * _size;
            const Run& run = _runs[letter.Run];
            const Vec2 reach = Vec2{std::abs(place.Scale.X), place.Scale.Y} * ((2 + letter.Advance) * _size);
            if (letter.IsSpace || !run.Face || !MayShow(start, reach, clip)) continue;
            const auto* glyph =
                GlyphAtlas::Get().Find(*run.Face, letter.Glyph, size, run.IsBold, run.IsItalic);
            _isWhole = _isWhole && glyph;
            if (!glyph || glyph->Box.Width <= 0) continue;
            // Whole pixels keep letters sharp.
            const Vec2 pixel = _isGrowing ? start : Vec2{std::round(start.X), std::round(start.Y)};
            AddLetter(*glyph, pixel, stretch, run.Tint ? *run.Tint * Colour{1, 1, 1, tint.A} : tint);
        }
        y -= face.LineHeight * _style.LineSpacing * _size;
    }
}

void TextLayout::AddLetter(const GlyphAtlas::Glyph& glyph, Vec2 at, Vec2 stretch, const Colour& tint) {
    const Rect &box = glyph.Box, &uv = glyph.Uv;
    const Vec2 low = at + Vec2{box.X, box.Y} * stretch, high = low + Vec2{box.Width, box.Height} * stretch;
    const float u = uv.X + uv.Width, v = uv.Y + uv.Height;
    const Colour32 colour = ToBytes(tint);
    _corners.insert(_corners.end(), {{low, colour, {uv.X, uv.Y}},
                                     {{low.X, high.Y}, colour, {uv.X, v}},
                                     {high, colour, {u, v}},
                                     {{high.X, low.Y}, colour, {u, uv.Y}}});
    if (_parts.empty() || _parts.back().Page != glyph.Page) _parts.push_back({.Page = glyph.Page});
    _parts.back().End = _corners.size();
}

}  // namespace Velmora::Platform

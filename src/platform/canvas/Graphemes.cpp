#include "platform/canvas/Graphemes.h"

#include <hb.h>

#include "platform/canvas/Emoji.h"

namespace Velmora::Platform {

namespace {

constexpr char32_t ZeroWidthJoiner = 0x200D;

// Returns the index of the character that ends at `end`, which must not be 0.
std::size_t Before(std::u16string_view text, std::size_t end) {
    const bool isPair = end > 1 && (text[end - 1] & 0xFC00) == 0xDC00 && (text[end - 2] & 0xFC00) == 0xD800;
    return end - (isPair ? 2 : 1);
}

hb_unicode_general_category_t Category(char32_t c) {
    return hb_unicode_general_category(hb_unicode_funcs_get_default(), c);
}

bool IsLetter(char32_t c) {
    switch (Category(c)) {
        case HB_UNICODE_GENERAL_CATEGORY_LOWERCASE_LETTER:
        case HB_UNICODE_GENERAL_CATEGORY_MODIFIER_LETTER:
        case HB_UNICODE_GENERAL_CATEGORY_OTHER_LETTER:
        case HB_UNICODE_GENERAL_CATEGORY_TITLECASE_LETTER:
        case HB_UNICODE_GENERAL_CATEGORY_UPPERCASE_LETTER: return true;
        default: return false;
    }
}

// Whether the character is written on the letter before it, like an accent, a tone mark or a Thai vowel.
// Unicode also counts variation selectors as marks.
bool IsMark(char32_t c) {
    const auto category = Category(c);
    return category == HB_UNICODE_GENERAL_CATEGORY_NON_SPACING_MARK ||
           category == HB_UNICODE_GENERAL_CATEGORY_SPACING_MARK;
}

// Variation selectors are invisible. They choose how the character before them looks.
bool IsVariationSelector(char32_t c) {
    return (c >= 0xFE00 && c <= 0xFE0F) || (c >= 0xE0100 && c <= 0xE01EF);
}

// Whether the character always belongs to the same grapheme as the one before it.
bool ContinuesGrapheme(char32_t c) {
    const bool isJoiner = c == 0x200C || c == ZeroWidthJoiner;
    const bool isThaiOrLaoAm = c == 0x0E33 || c == 0x0EB3;  // vowels that begin above the letter before them
    const bool isFrame = Category(c) == HB_UNICODE_GENERAL_CATEGORY_ENCLOSING_MARK;  // makes a digit a keycap
    return IsMark(c) || isJoiner || isThaiOrLaoAm || IsSkinColour(c) || IsTag(c) || isFrame;
}

}  // namespace

bool IsGraphemeStart(std::u16string_view text, std::size_t index) {
    if (index == 0 || index >= text.size()) return true;
    if (Before(text, index + 1) < index) return false;  // between the two code units of a character
    const char32_t next = CharacterAt(text, index);
    if (ContinuesGrapheme(next)) return false;
    std::size_t last = Before(text, index);
    // A joiner makes one picture of two emoji. It may also stand between letters, which stay separate.
    if (CharacterAt(text, last) == ZeroWidthJoiner) return !CanBeJoined(next);
    if (!IsFlagLetter(next)) return true;
    // Nothing separates two flags, so the number of letters before this one shows whether it begins a flag.
    std::size_t letters = 0;
    while (IsFlagLetter(CharacterAt(text, last))) {
        ++letters;
        if (last == 0) break;
        last = Before(text, last);
    }
    return letters % 2 == 0;
}

std::size_t StartOfErased(std::u16string_view text, std::size_t end) {
    std::size_t last = Before(text, end);
    while (last > 0 && IsVariationSelector(CharacterAt(text, last))) last = Before(text, last);
    std::size_t first = last;
    while (!IsGraphemeStart(text, first)) first = Before(text, first);
    const bool isLetter = IsLetter(CharacterAt(text, first)) || IsMark(CharacterAt(text, last));
    return isLetter ? last : first;
}

bool IsSeparator(char16_t unit) {
    const auto category = Category(unit);
    // HarfBuzz lists punctuation, symbols and separators one after the other. "Other symbols" are emoji.
    return category >= HB_UNICODE_GENERAL_CATEGORY_CONNECT_PUNCTUATION &&
           category <= HB_UNICODE_GENERAL_CATEGORY_SPACE_SEPARATOR &&
           category != HB_UNICODE_GENERAL_CATEGORY_OTHER_SYMBOL;
}

}  // namespace Velmora::Platform

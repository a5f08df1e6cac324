/*
 * Measures the emoji at the start of a UTF-16 text by decoding surrogate pairs and testing the
 * characters against ranges. EmojiLength looks at the first character and what follows it, settles
 * keycaps and flags at once, and otherwise extends the emoji part by part. Positions and lengths
 * count code units, while the range tests take whole characters. Nothing is stored between calls.
 */
#include "platform/canvas/Emoji.h"

#include <algorithm>
#include <iterator>

namespace Velmora::Platform {

namespace {

constexpr char32_t Joiner = 0x200D, TextSelector = 0xFE0E, EmojiSelector = 0xFE0F, Keycap = 0x20E3;

struct Range {
    char32_t First, Last;
};

// The characters below U+1F000 that are emoji without a variation selector (Unicode's "Emoji_Presentation").
constexpr Range OlderEmoji[] = {
    {0x231A, 0x231B}, {0x23E9, 0x23EC}, {0x23F0, 0x23F0}, {0x23F3, 0x23F3}, {0x25FD, 0x25FE},
    {0x2614, 0x2615}, {0x2648, 0x2653}, {0x267F, 0x267F}, {0x2693, 0x2693}, {0x26A1, 0x26A1},
    {0x26AA, 0x26AB}, {0x26BD, 0x26BE}, {0x26C4, 0x26C5}, {0x26CE, 0x26CE}, {0x26D4, 0x26D4},
    {0x26EA, 0x26EA}, {0x26F2, 0x26F3}, {0x26F5, 0x26F5}, {0x26FA, 0x26FA}, {0x26FD, 0x26FD},
    {0x2705, 0x2705}, {0x270A, 0x270B}, {0x2728, 0x2728}, {0x274C, 0x274C}, {0x274E, 0x274E},
    {0x2753, 0x2755}, {0x2757, 0x2757}, {0x2795, 0x2797}, {0x27B0, 0x27B0}, {0x27BF, 0x27BF},
    {0x2B1B, 0x2B1C}, {0x2B50, 0x2B50}, {0x2B55, 0x2B55}};

bool IsIn(const Range& range, char32_t character) {
    return character >= range.First && character <= range.Last;
}

bool IsEmoji(char32_t character) {
    if (IsIn({0x1F000, 0x1FAFF}, character)) return true;
    // The outer bounds spare letters the search. They hold only while the table is sorted, with
    // its lowest character first and its highest last.
    return IsIn({OlderEmoji[0].First, std::end(OlderEmoji)[-1].Last}, character) &&
           std::ranges::any_of(OlderEmoji, [&](const Range& range) { return IsIn(range, character); });
}
// Whether a variation selector may make an emoji of this character. A selector can also be left over behind a
// letter, if the player has erased an emoji.
bool IsSymbol(char32_t character) {
    return character == U'©' || character == U'®' || IsIn({0x203C, 0x3299}, character);
}

}  // namespace

char32_t CharacterAt(std::u16string_view text, std::size_t index) {
    const char32_t first = text[index];
    const bool isPair =
        (first & 0xFC00) == 0xD800 && index + 1 < text.size() && (text[index + 1] & 0xFC00) == 0xDC00;
    // D83D DE00 gives 0x10000 + 0xF400 + 0x200 = 0x1F600. An unpaired surrogate is returned
    // unchanged and counts as one unit, so callers still advance. The index must be inside the
    // text.
    return isPair ? 0x10000 + ((first & 0x3FF) << 10) + (text[index + 1] & 0x3FF) : first;
}

bool IsFlagLetter(char32_t character) { return IsIn({0x1F1E6, 0x1F1FF}, character); }
bool IsSkinColour(char32_t character) { return IsIn({0x1F3FB, 0x1F3FF}, character); }
bool IsTag(char32_t character) { return IsIn({0xE0020, 0xE007F}, character); }

bool CanBeJoined(char32_t character) { return IsEmoji(character) || IsIn({0x2190, 0x2BFF}, character); }

bool IsInvisibleSign(char32_t character) {
    return IsIn({0x200B, 0x200D}, character) || IsIn({0xFE00, 0xFE0F}, character) || IsTag(character);
}

std::size_t EmojiLength(std::u16string_view text) {
    // Longer than all real emoji. Somebody may join thousands of them.
    constexpr std::size_t longest = 40;
    // Reading past the end gives 0, which is in none of the ranges, so the checks below need no
    // bounds tests and an empty text returns 0.
    const auto at = [&](std::size_t index) { return index < text.size() ? CharacterAt(text, index) : U'\0'; };
    const char32_t first = at(0);
    std::size_t end = UnitsOf(first);
    const char32_t next = at(end);
    const std::size_t afterSelector = next == EmojiSelector ? end + 1 : end;
    if (at(afterSelector) == Keycap) return afterSelector + 1;
    // Returning here keeps a third flag letter out, so it begins the next flag.
    if (IsFlagLetter(first)) return IsFlagLetter(next) ? 4 : 2;
    const bool isJoined = IsSkinColour(next) || (next == Joiner && IsEmoji(at(end + 1)));
    // A text selector turns even a real emoji into plain text, which returns 0.
    const bool isEmoji = IsEmoji(first)
                             ? next != TextSelector
                             : (next == EmojiSelector && IsSymbol(first)) || (CanBeJoined(first) && isJoined);
    if (!isEmoji) return 0;
    // The limit is tested before a part is added, so the result can reach 42. Man, joiner, woman
    // grows from 2 to 5.
    while (end < longest) {
        const char32_t part = at(end);
        if (part == EmojiSelector || part == Keycap || IsSkinColour(part) || IsTag(part))
            end += UnitsOf(part);
        else if (part == Joiner && CanBeJoined(at(end + 1)))
            end += 1 + UnitsOf(at(end + 1));
        else
            break;
    }
    return end;
}

}  // namespace Velmora::Platform

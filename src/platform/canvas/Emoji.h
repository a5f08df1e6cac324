// Finds emoji in a text. Only for use within this library.
#pragma once

#include <cstddef>
#include <string_view>

namespace Velmora::Platform {

// Returns the character that begins at this index.
char32_t CharacterAt(std::u16string_view text, std::size_t index);
// Returns how many UTF-16 code units a character takes.
inline std::size_t UnitsOf(char32_t character) { return character > 0xFFFF ? 2 : 1; }

// Whether the character is one of the letters that name a country. Two of them make a flag.
bool IsFlagLetter(char32_t character);
bool IsSkinColour(char32_t character);
// Whether the character is invisible, and names a region behind a black flag, for example Scotland.
bool IsTag(char32_t character);
// Whether the character may be a part of a joined emoji. Some of them are ordinary symbols otherwise, such as
// the sign for "female".
bool CanBeJoined(char32_t character);
// Whether the character only changes how the characters around it are drawn, and is invisible by itself: a
// joiner, a variation selector or a tag.
bool IsInvisibleSign(char32_t character);

// Returns the length of the emoji with which the text begins, in UTF-16 code units. Returns 0 if the text
// begins with something else, such as a symbol that is only an emoji if a variation selector follows (™, ♥).
//
// An emoji may consist of several characters: a flag of two letters, a digit in a keycap, or people that are
// joined to a family.
std::size_t EmojiLength(std::u16string_view text);

}  // namespace Velmora::Platform

// Finds the graphemes of a text: what players see as one character. A grapheme may consist of many Unicode
// characters, such as a letter with its marks, or an emoji with a skin colour. Only for use within this
// library.
#pragma once

#include <string_view>

namespace Velmora::Platform {

// Whether a grapheme begins at this index, or the text ends there. A tap places the caret only at such an
// index.
bool IsGraphemeStart(std::u16string_view text, std::size_t index);

// Returns the start of the part that the backspace key erases if the caret is at `end`, which must not be 0.
// An emoji is erased as a whole, but of a letter with marks only the last mark.
std::size_t StartOfErased(std::u16string_view text, std::size_t end);

// Whether this UTF-16 code unit is a space, a punctuation mark or a sign such as + or $. Games add these to
// numbers and names that the player types, or remove them.
bool IsSeparator(char16_t unit);

}  // namespace Velmora::Platform

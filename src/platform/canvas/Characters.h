// Finds the characters of a text as players see them. Such a character may consist of many code points: a
// letter with marks, or an emoji with a skin colour. Only for use within this library.
#pragma once

#include <string_view>

namespace Velmora::Platform {

// Whether a character begins at this index, or the text ends there. A tap places the caret only at such an
// index.
bool IsCharacterStart(std::u16string_view text, std::size_t index);

// Returns the start of the part that the backspace key erases if the caret is at `end`, which must not be 0.
// An emoji is erased as a whole, but of a letter with marks only the last mark.
std::size_t StartOfErased(std::u16string_view text, std::size_t end);

}  // namespace Velmora::Platform

// Converts text between UTF-8 and UTF-16, compares it, and splits it.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Velmora {

// ToUtf16 and ToUtf8 replace each invalid sequence by U+FFFD, the replacement character.
std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);

// Converts the letters A to Z to lower case. All other characters stay as they are.
std::string ToLower(std::string_view text);
bool EqualsIgnoreCase(std::string_view a, std::string_view b);  // ignores only the case of A to Z
// An order for maps with case-insensitive keys.
struct LessIgnoringCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};
// Removes white space from both ends.
std::string_view Trim(std::string_view text);

// Splits a text at each separator. Parts may be empty: "a,," has the parts "a", "" and "".
std::vector<std::string_view> Split(std::string_view text, char separator);
// Splits a text at white space. No part is empty.
std::vector<std::string_view> Words(std::string_view text);

}  // namespace Velmora

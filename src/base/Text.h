// Text between UTF-8 and UTF-16. Malformed input never fails: what is not text becomes U+FFFD.
#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace Velmora {

std::u16string ToUtf16(std::string_view utf8);
std::string ToUtf8(std::u16string_view utf16);

// ASCII only; all other characters stay.
std::string ToLower(std::string_view text);
bool EqualsIgnoreCase(std::string_view a, std::string_view b);
// For maps whose keys are found in any case.
struct LessIgnoringCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const;
};
// Without white space at both ends.
std::string_view Trim(std::string_view text);

// Between separators; one part more than there are of them, which may be empty.
std::vector<std::string_view> Split(std::string_view text, char separator);
// Between white space, however much; none is empty.
std::vector<std::string_view> Words(std::string_view text);

}  // namespace Velmora

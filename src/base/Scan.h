// Finds patterns in the game's text files. An XML parser cannot read them, because many of these files look
// like XML but are not valid. These characters have a special meaning in a pattern:
//
//     space   white space, at least one character
//     ~       white space, or nothing
//     #       one or more decimal digits; captured
//     *       all characters before the one that follows in the pattern; captured, and may be empty
//     +       like *, but at least one character
//
// All other characters match themselves. A pattern must begin with one of them, and after * or + there must
// be one, too. This example reads all corners:
//
//     for (std::size_t position = 0; auto found = Scan(text, position, "<vertex x='*' y='*' index='#'");)
//         corners[found->Int(2)] = {found->Float(0), found->Float(1)};
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Velmora {

// Like ToNumber, but throws an InvalidDataException if the text is not a number. T is int, unsigned int or
// float.
template <class T> T ToNumberOrThrow(std::string_view text);

// The captured parts of a match, in the order of the pattern.
class ScanResult {
  public:
    std::string_view operator[](std::size_t index) const { return _parts.at(index); }
    int Int(std::size_t index) const { return ToNumberOrThrow<int>((*this)[index]); }
    float Float(std::size_t index) const { return ToNumberOrThrow<float>((*this)[index]); }

  private:
    friend std::optional<ScanResult> Scan(std::string_view, std::size_t&, std::string_view);
    std::vector<std::string_view> _parts;
};

// Finds the first match at or after `position`, and moves `position` to the end of the match. Returns nullopt
// if there is none.
std::optional<ScanResult> Scan(std::string_view text, std::size_t& position, std::string_view pattern);
// Finds the first match in the text.
std::optional<ScanResult> Scan(std::string_view text, std::string_view pattern);

// Returns the text of a file in UTF-8, without the byte order mark that the file may begin with. The file may
// be in UTF-16, which begins with the mark FF FE or has a zero as its second byte.
std::string DecodeText(std::span<const std::uint8_t> file);
// Removes all XML comments, which are enclosed in "<!--" and "-->".
std::string WithoutComments(std::string_view text);

}  // namespace Velmora

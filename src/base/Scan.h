// The game's text files, of which many are XML in name only: they are searched by patterns, without a parser.
// In a pattern
//     a blank   stands for white space,
//     ~         for white space or none,
//     #         for a number in decimal digits, which is captured,
//     *         for all up to the character that follows in the pattern, captured,
//     +         for the same, but not nothing,
// and every other character, with which it begins, for itself:
//
//     for (std::size_t at = 0; auto found = Scan(text, at, "<vertex x='*' y='*' index='#'");)
//         corners[found->Int(2)] = ...;
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace Velmora {

// ToNumber for an int, unsigned int or float that must be there: throws an InvalidDataException otherwise.
template <class T> T NumberIn(std::string_view text);

// What was captured, in its order.
class Found {
  public:
    std::string_view operator[](std::size_t i) const { return _parts.at(i); }
    int Int(std::size_t i) const { return NumberIn<int>((*this)[i]); }
    float Float(std::size_t i) const { return NumberIn<float>((*this)[i]); }

  private:
    friend std::optional<Found> Scan(std::string_view, std::size_t&, std::string_view);
    std::vector<std::string_view> _parts;
};

// The next match from a position on, which moves behind it.
std::optional<Found> Scan(std::string_view text, std::size_t& at, std::string_view pattern);
// The first one of all.
std::optional<Found> Scan(std::string_view text, std::string_view pattern);

// UTF-16 after the bytes FF FE, which are no part of the text, or where the second byte is zero; else UTF-8.
std::string DecodeText(std::span<const std::uint8_t> file);
// Without what stands between "<!--" and "-->".
std::string WithoutComments(std::string_view text);

}  // namespace Velmora

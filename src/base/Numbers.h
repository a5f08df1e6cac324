// Numbers and texts, the same on every device: a decimal point, halves away from zero, never "-0".
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Velmora {

// The number that the whole text is, with white space around it or not: an integer type, float or double.
// None for what is too large, infinite or no number; a fraction too small for its type is 0.
template <class T> std::optional<T> ToNumber(std::string_view text);
// The same for those to whom a number that is too large is an infinite one.
std::optional<double> ToNumberOrInfinity(std::string_view text);

// With exactly so many decimals: Fixed(2.5, 2) is "2.50".
std::string Fixed(double value, int decimals);
// With at most so many decimals and no trailing zeros: UpTo(2.5, 2) is "2.5".
std::string UpTo(double value, int decimals);
// A float counts as the shortest number that stands for it: 0.35f with one decimal is "0.4".
template <std::same_as<float> F> std::string Fixed(F value, int decimals);
template <std::same_as<float> F> std::string UpTo(F value, int decimals);
// Thousands apart by commas, no decimals.
std::string Grouped(double value);
// Of 1024 x 1024 bytes.
std::string Megabytes(std::int64_t bytes, int decimals);

}  // namespace Velmora

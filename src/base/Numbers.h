// Converts between numbers and text, with the same result on every device: the decimal separator is a point,
// halves are rounded away from zero, and "-0" is never written.
#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace Velmora {

// Returns the number that the text contains. T is an integer type, float or double. White space around the
// number is ignored. Returns nullopt if the text is anything else, or if the number is too large for T.
template <class T> std::optional<T> ToNumber(std::string_view text);
// Like ToNumber<double>, but returns infinity, positive or negative, if the number is too large.
std::optional<double> ToNumberOrInfinity(std::string_view text);

// Returns the number with exactly this many decimals: Fixed(2.5, 2) is "2.50". Rounds the shortest decimal
// number that identifies the value, so Fixed(0.35, 1) is "0.4", although the exact value is a little less
// than 0.35. Infinite numbers are "Infinity" and "-Infinity".
std::string Fixed(double value, int decimals);
// Like Fixed, but without zeros at the end: ShortFixed(2.5, 2) is "2.5".
std::string ShortFixed(double value, int maxDecimals);
// The same for floats, which must not be converted to double before: 0.35f would become 0.3499999940395355.
template <std::same_as<float> F> std::string Fixed(F value, int decimals);
template <std::same_as<float> F> std::string ShortFixed(F value, int maxDecimals);
// Returns the rounded number with commas between the thousands: "1,234,568".
std::string WithCommas(double value);
// Returns a size in megabytes of 1024 x 1024 bytes, without a unit.
std::string Megabytes(std::int64_t bytes, int decimals);

}  // namespace Velmora

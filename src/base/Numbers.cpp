#include "base/Numbers.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/Text.h"

namespace Velmora {

// Like ToNumber, but without trimming, and returns infinity if the number is too large. It does not use
// std::from_chars, because the standard libraries of phones do not support it for floating-point numbers. The
// locale "C" makes the result independent of the user's decimal separator.
template <std::floating_point T> static std::optional<T> ParseFloatingPoint(std::string_view text) {
    static const locale_t plainLocale = newlocale(LC_ALL_MASK, "C", nullptr);
    // strtod would also accept hexadecimal numbers, "inf" and "nan".
    if (text.empty() || text.find_first_not_of("0123456789+-.eE") != text.npos) return {};
    const std::string terminated(text);
    char* end = nullptr;
    T value;
    if constexpr (std::same_as<T, float>)
        value = strtof_l(terminated.c_str(), &end, plainLocale);
    else
        value = strtod_l(terminated.c_str(), &end, plainLocale);
    return *end ? std::nullopt : std::optional(value);
}

std::optional<double> ToNumberOrInfinity(std::string_view text) {
    return ParseFloatingPoint<double>(Trim(text));
}

template <class T> std::optional<T> ToNumber(std::string_view text) {
    text = Trim(text);
    T value{};
    if constexpr (std::floating_point<T>) {
        const auto parsed = ParseFloatingPoint<T>(text);
        if (!parsed || !std::isfinite(*parsed)) return {};
        value = *parsed;
    } else {
        if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        if (error != std::errc() || end != text.data() + text.size()) return {};
    }
    return value;
}
template std::optional<unsigned char> ToNumber(std::string_view);
template std::optional<short> ToNumber(std::string_view);
template std::optional<unsigned short> ToNumber(std::string_view);
template std::optional<int> ToNumber(std::string_view);
template std::optional<unsigned> ToNumber(std::string_view);
template std::optional<long> ToNumber(std::string_view);
template std::optional<unsigned long> ToNumber(std::string_view);
template std::optional<long long> ToNumber(std::string_view);
template std::optional<unsigned long long> ToNumber(std::string_view);
template std::optional<float> ToNumber(std::string_view);
template std::optional<double> ToNumber(std::string_view);

// Rounds the shortest decimal form of the number, so that a float and a double give the result that people
// expect.
template <class F> static std::string FormatFixed(F value, int decimals) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";
    // All digits of the shortest decimal form, without the point, whose index is kept in `point`.
    char buffer[400];
    char* end = std::to_chars(buffer, std::end(buffer), std::fabs(value), std::chars_format::fixed).ptr;
    std::string digits(+buffer, end);
    std::size_t point = digits.find('.');
    if (point == digits.npos)
        point = digits.size();
    else
        digits.erase(point, 1);

    const std::size_t keptDigits = point + static_cast<std::size_t>(decimals);
    const bool isRoundedUp = keptDigits < digits.size() && digits[keptDigits] >= '5';
    digits.resize(keptDigits, '0');
    if (isRoundedUp) {
        std::size_t i = keptDigits;
        while (i > 0 && digits[i - 1] == '9') digits[--i] = '0';
        if (i > 0) {
            ++digits[i - 1];
        } else {
            digits.insert(0, "1");
            ++point;
        }
    }
    const bool isZero = std::ranges::all_of(digits, [](char c) { return c == '0'; });
    if (decimals > 0) digits.insert(point, ".");
    return value < 0 && !isZero ? "-" + digits : digits;
}

// Removes zeros at the end of the decimals, and then the point if no decimals are left.
static std::string WithoutTrailingZeros(std::string text) {
    if (text.find('.') == text.npos) return text;
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
    return text;
}

std::string Fixed(double value, int decimals) { return FormatFixed(value, decimals); }
template <> std::string Fixed(float value, int decimals) { return FormatFixed(value, decimals); }
std::string ShortFixed(double value, int maxDecimals) {
    return WithoutTrailingZeros(Fixed(value, maxDecimals));
}
template <> std::string ShortFixed(float value, int maxDecimals) {
    return WithoutTrailingZeros(Fixed(value, maxDecimals));
}

std::string WithCommas(double value) {
    std::string text = Fixed(value, 0);
    if (!std::isfinite(value)) return text;
    const std::size_t firstDigit = text[0] == '-' ? 1 : 0;
    for (std::size_t index = text.size(); index > firstDigit + 3;) {
        index -= 3;
        text.insert(index, ",");
    }
    return text;
}

std::string Megabytes(std::int64_t bytes, int decimals) {
    return Fixed(static_cast<double>(bytes) / 1048576, decimals);
}

}  // namespace Velmora

#include "base/Numbers.h"

#include <locale.h>
#include <stdlib.h>

#include <algorithm>
#include <charconv>
#include <cmath>

#include "base/Text.h"

namespace Velmora {

// Not std::from_chars, which phones' libraries lack for fractions, and never with the user's decimal comma.
template <std::floating_point T> static std::optional<T> FractionIn(std::string_view text) {
    static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
    // Hexadecimal numbers, "inf" and "nan" would be numbers, too.
    if (text.empty() || text.find_first_not_of("0123456789+-.eE") != text.npos) return {};
    const std::string terminated(text);
    char* end = nullptr;
    T value;
    if constexpr (std::same_as<T, float>)
        value = strtof_l(terminated.c_str(), &end, plain);
    else
        value = strtod_l(terminated.c_str(), &end, plain);
    return *end ? std::nullopt : std::optional(value);
}

std::optional<double> ToNumberOrInfinity(std::string_view text) { return FractionIn<double>(Trim(text)); }

template <class T> std::optional<T> ToNumber(std::string_view text) {
    text = Trim(text);
    T value{};
    if constexpr (std::floating_point<T>) {
        const auto fraction = FractionIn<T>(text);
        if (!fraction || !std::isfinite(*fraction)) return {};
        value = *fraction;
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

template <class F> static std::string FixedOf(F value, int decimals) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-Infinity" : "Infinity";
    // The shortest decimal form of the number, digits before the point and after it.
    char buffer[400];
    char* end = std::to_chars(buffer, std::end(buffer), std::fabs(value), std::chars_format::fixed).ptr;
    std::string digits(+buffer, end);
    std::size_t point = digits.find('.');
    if (point == digits.npos)
        point = digits.size();
    else
        digits.erase(point, 1);

    const std::size_t kept = point + static_cast<std::size_t>(decimals);
    const bool up = kept < digits.size() && digits[kept] >= '5';
    digits.resize(kept, '0');
    if (up) {
        std::size_t i = kept;
        while (i > 0 && digits[i - 1] == '9') digits[--i] = '0';
        if (i > 0)
            ++digits[i - 1];
        else
            digits.insert(0, "1"), ++point;
    }
    const bool zero = std::ranges::all_of(digits, [](char c) { return c == '0'; });
    if (decimals > 0) digits.insert(point, ".");
    return value < 0 && !zero ? "-" + digits : digits;
}

static std::string WithoutZeros(std::string text) {
    if (text.find('.') == text.npos) return text;
    text.erase(text.find_last_not_of('0') + 1);
    if (text.back() == '.') text.pop_back();
    return text;
}

std::string Fixed(double value, int decimals) { return FixedOf(value, decimals); }
template <> std::string Fixed(float value, int decimals) { return FixedOf(value, decimals); }
std::string UpTo(double value, int decimals) { return WithoutZeros(Fixed(value, decimals)); }
template <> std::string UpTo(float value, int decimals) { return WithoutZeros(Fixed(value, decimals)); }

std::string Grouped(double value) {
    std::string text = Fixed(value, 0);
    if (!std::isfinite(value)) return text;
    const std::size_t first = text[0] == '-';
    for (std::size_t at = text.size(); at > first + 3;) text.insert(at -= 3, ",");
    return text;
}

std::string Megabytes(std::int64_t bytes, int decimals) {
    return Fixed(static_cast<double>(bytes) / 1048576, decimals);
}

}  // namespace Velmora

#include "base/Numbers.h"

#include <algorithm>
#include <charconv>
#include <cmath>

namespace Velmora {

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

}  // namespace Velmora

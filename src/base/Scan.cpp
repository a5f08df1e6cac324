#include "base/Scan.h"

#include <cstring>

#include "base/Errors.h"
#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora {

namespace {

bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// The end of the match that begins there, npos when there is none. Where the end of a "*" is missing, no
// match can begin later either.
std::size_t Match(std::string_view text, std::size_t at, std::string_view pattern,
                  std::vector<std::string_view>& parts, bool& isLast) {
    const auto run = [&](auto belongs) {
        const std::size_t start = at;
        while (at < text.size() && belongs(text[at])) ++at;
        return text.substr(start, at - start);
    };
    for (std::size_t p = 0; p < pattern.size(); ++p) {
        const char kind = pattern[p];
        if (kind == ' ' || kind == '~') {
            if (run(IsSpace).empty() && kind == ' ') return text.npos;
        } else if (kind == '#') {
            parts.push_back(run(IsDigit));
            if (parts.back().empty()) return text.npos;
        } else if (kind == '*' || kind == '+') {
            parts.push_back(run([end = pattern[p + 1]](char c) { return c != end; }));
            isLast = at == text.size();
            if (isLast || (parts.back().empty() && kind == '+')) return text.npos;
        } else if (at == text.size() || text[at++] != kind) {
            return text.npos;
        }
    }
    return at;
}

}  // namespace

template <class T> T NumberIn(std::string_view text) {
    if (const auto value = ToNumber<T>(text)) return *value;
    throw InvalidDataException("not a number: \"" + std::string(text) + "\"");
}
template int NumberIn(std::string_view);
template unsigned NumberIn(std::string_view);
template float NumberIn(std::string_view);

std::optional<Found> Scan(std::string_view text, std::size_t& at, std::string_view pattern) {
    Found found;
    bool isLast = false;
    for (std::size_t start = text.find(pattern[0], at); start != text.npos && !isLast;
         start = text.find(pattern[0], start + 1)) {
        found._parts.clear();
        const std::size_t end = Match(text, start, pattern, found._parts, isLast);
        if (end == text.npos) continue;
        at = end;
        return found;
    }
    return {};
}

std::optional<Found> Scan(std::string_view text, std::string_view pattern) {
    std::size_t at = 0;
    return Scan(text, at, pattern);
}

std::string DecodeText(std::span<const std::uint8_t> file) {
    const bool isMarked = file.size() >= 2 && file[0] == 0xFF && file[1] == 0xFE;
    if (isMarked)
        file = file.subspan(2);
    else if (file.size() < 2 || file[0] == 0 || file[1] != 0)
        return {file.begin(), file.end()};
    std::u16string text(file.size() / 2, u'\0');
    if (!text.empty()) std::memcpy(text.data(), file.data(), text.size() * 2);
    return ToUtf8(text);
}

std::string WithoutComments(std::string_view text) {
    constexpr std::string_view open = "<!--", close = "-->";
    std::string kept;
    for (std::size_t at = 0;;) {
        const std::size_t start = text.find(open, at);
        const std::size_t end = start == text.npos ? start : text.find(close, start + open.size());
        kept += text.substr(at, end == text.npos ? end : start - at);  // one without an end stays
        if (end == text.npos) return kept;
        at = end + close.size();
    }
}

}  // namespace Velmora

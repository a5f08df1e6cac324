/*
 * Matches small patterns against text; separate functions decode a file's bytes and remove XML
 * comments. Scan looks for the pattern's first character, lets Match try the whole pattern there,
 * and moves on to the next occurrence if that fails. The captured parts are views into the
 * caller's text, which must outlive the result. They become numbers only when ScanResult is asked
 * for one, so a number that is too large throws then, not during the scan.
 */
#include "base/Scan.h"

#include <cstring>

#include "base/Errors.h"
#include "base/Numbers.h"
#include "base/Text.h"

namespace Velmora {

namespace {

bool IsSpace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
bool IsDigit(char c) { return c >= '0' && c <= '9'; }

// Compares the text from `position` on with the pattern. Returns the end of the match, or npos if there is
// none. Sets isEndMissing if the character that ends a "*" or "+" does not occur in the rest of the text;
// then no match can begin later, either.
std::size_t Match(std::string_view text, std::size_t position, std::string_view pattern,
                  std::vector<std::string_view>& parts, bool& isEndMissing) {
    const auto readWhile = [&](auto condition) {
        const std::size_t start = position;
        while (position < text.size() && condition(text[position])) ++position;
        return text.substr(start, position - start);
    };
    for (std::size_t p = 0; p < pattern.size(); ++p) {
        const char kind = pattern[p];
        if (kind == ' ' || kind == '~') {
            // The white space is skipped before the kind is checked, so that ~ skips it, too.
            if (readWhile(IsSpace).empty() && kind == ' ') return text.npos;
        } else if (kind == '#') {
            parts.push_back(readWhile(IsDigit));
            if (parts.back().empty()) return text.npos;
        } else if (kind == '*' || kind == '+') {
            // Stops in front of the end character, which the next step of the pattern then
            // matches. It does not go back to try a later one: "a*bc" finds nothing in "abbc".
            parts.push_back(readWhile([end = pattern[p + 1]](char c) { return c != end; }));
            isEndMissing = position == text.size();
            if (isEndMissing || (parts.back().empty() && kind == '+')) return text.npos;
        } else if (position == text.size() || text[position++] != kind) {
            return text.npos;
        }
    }
    return position;
}

}  // namespace

template <class T> T ToNumberOrThrow(std::string_view text) {
    if (const auto value = ToNumber<T>(text)) return *value;
    throw InvalidDataException("not a number: \"" + std::string(text) + "\"");
}
template int ToNumberOrThrow(std::string_view);
template unsigned ToNumberOrThrow(std::string_view);
template float ToNumberOrThrow(std::string_view);

std::optional<ScanResult> Scan(std::string_view text, std::size_t& position, std::string_view pattern) {
    ScanResult result;
    bool isEndMissing = false;
    for (std::size_t start = text.find(pattern[0], position); start != text.npos && !isEndMissing;
         start = text.find(pattern[0], start + 1)) {
        // A failed attempt may have left parts behind.
        result._parts.clear();
        const std::size_t end = Match(text, start, pattern, result._parts, isEndMissing);
        if (end == text.npos) continue;
        // Changed only after a match, so that a loop can go on from here: "x='*'" in "<a x='5'"
        // captures "5" and sets 8.
        position = end;
        return result;
    }
    return {};
}

std::optional<ScanResult> Scan(std::string_view text, std::string_view pattern) {
    std::size_t position = 0;
    return Scan(text, position, pattern);
}

std::string DecodeText(std::span<const std::uint8_t> file) {
    constexpr std::string_view utf8Mark = "\xEF\xBB\xBF";
    const bool isMarked = file.size() >= 2 && file[0] == 0xFF && file[1] == 0xFE;
    if (isMarked) {
        file = file.subspan(2);
    } else if (file.size() < 2 || file[0] == 0 || file[1] != 0) {
        // Without the mark, a file counts as UTF-16 only if its first byte is not zero and its
        // second one is.
        std::string text(file.begin(), file.end());
        if (text.starts_with(utf8Mark)) text.erase(0, utf8Mark.size());
        return text;
    }
    // An odd last byte is dropped: 5 bytes give 2 code units.
    std::u16string text(file.size() / 2, u'\0');
    if (!text.empty()) std::memcpy(text.data(), file.data(), text.size() * 2);
    return ToUtf8(text);
}

std::string WithoutComments(std::string_view text) {
    constexpr std::string_view open = "<!--", close = "-->";
    std::string kept;
    for (std::size_t position = 0;;) {
        const std::size_t start = text.find(open, position);
        const std::size_t end = start == text.npos ? start : text.find(close, start + open.size());
        // A comment without an end is not removed.
        kept += text.substr(position, end == text.npos ? end : start - position);
        if (end == text.npos) return kept;
        // In "a<!--b-->c", start is 1 and end is 6, so copying goes on at 9 and the result is
        // "ac".
        position = end + close.size();
    }
}

}  // namespace Velmora

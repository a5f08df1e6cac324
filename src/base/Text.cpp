/*
 * Decodes UTF-8 or UTF-16 one code point at a time and encodes each in the other form, and does
 * ASCII-only case folding, trimming and splitting on raw bytes. Each conversion is a single pass
 * in which broken input yields a replacement character instead of an error. The functions share no
 * mutable state. Trimming and splitting return views into the caller's text, so that text must
 * outlive the results.
 */
#include "base/Text.h"

#include <algorithm>

namespace Velmora {

namespace {

constexpr char32_t ReplacementCharacter = 0xFFFD;

bool IsContinuation(unsigned char byte) { return (byte & 0xC0) == 0x80; }

// Returns the code point at `position`, and moves `position` behind it. An invalid sequence ends before the
// first byte that cannot belong to it, and gives one replacement character.
char32_t ReadUtf8(std::string_view text, std::size_t& position) {
    const auto first = static_cast<unsigned char>(text[position++]);
    if (first < 0x80) return first;
    const int moreBytes = first >= 0xF0 ? 3 : first >= 0xE0 ? 2 : 1;
    // Stray continuation bytes, and 0xC0 and 0xC1, which could only start overlong forms, also got
    // a count above. They are rejected here with just this one byte consumed.
    if (first < 0xC2 || first > 0xF4) return ReplacementCharacter;
    char32_t code = first & (0x3F >> moreBytes);
    for (int i = 0; i < moreBytes; ++i) {
        if (position == text.size()) return ReplacementCharacter;
        const auto byte = static_cast<unsigned char>(text[position]);
        // The offending byte is not consumed, so the next call reads it as a first byte: E2 82 41
        // gives U+FFFD and then "A".
        if (!IsContinuation(byte)) return ReplacementCharacter;
        // The second byte shows whether this is an overlong form, a surrogate, or a code point above
        // U+10FFFF.
        if (i == 0 && ((first == 0xE0 && byte < 0xA0) || (first == 0xED && byte > 0x9F) ||
                       (first == 0xF0 && byte < 0x90) || (first == 0xF4 && byte > 0x8F)))
            return ReplacementCharacter;
        code = code << 6 | (byte & 0x3F);
        ++position;
    }
    return code;
}

void AppendUtf8(std::string& out, char32_t code) {
    if (code < 0x80) {
        out += static_cast<char>(code);
        return;
    }
    const int moreBytes = code < 0x800 ? 1 : code < 0x10000 ? 2 : 3;
    // The shifted 0xFF00 supplies the length marker: 0xC0, 0xE0 or 0xF0 for 1, 2 or 3 more bytes.
    // U+20AC becomes E2 82 AC.
    out += static_cast<char>((0xFF00 >> (moreBytes + 1) & 0xFF) | code >> (6 * moreBytes));
    for (int i = moreBytes - 1; i >= 0; --i) out += static_cast<char>(0x80 | (code >> (6 * i) & 0x3F));
}

char Lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }

}  // namespace

std::u16string ToUtf16(std::string_view utf8) {
    std::u16string out;
    // Enough for any input, because no byte yields more than one UTF-16 unit.
    out.reserve(utf8.size());
    for (std::size_t position = 0; position < utf8.size();) {
        const char32_t code = ReadUtf8(utf8, position);
        if (code < 0x10000) {
            out += static_cast<char16_t>(code);
        } else {  // a surrogate pair
            // 0xD7C0 is 0xD800 less 0x10000 >> 10, which saves a subtraction: U+1F600 gives D83D
            // DE00.
            out += static_cast<char16_t>(0xD7C0 + (code >> 10));
            out += static_cast<char16_t>(0xDC00 + (code & 0x3FF));
        }
    }
    return out;
}

std::string ToUtf8(std::u16string_view utf16) {
    std::string out;
    out.reserve(utf16.size());
    for (std::size_t i = 0; i < utf16.size(); ++i) {
        char32_t code = utf16[i];
        if (code >= 0xD800 && code < 0xE000) {
            const bool isPair = code < 0xDC00 && i + 1 < utf16.size() && (utf16[i + 1] & 0xFC00) == 0xDC00;
            // Only a valid pair advances `i`. After a lone high surrogate, the next unit is still
            // decoded on its own.
            code = isPair ? 0x10000 + ((code & 0x3FF) << 10) + (utf16[++i] & 0x3FF) : ReplacementCharacter;
        }
        AppendUtf8(out, code);
    }
    return out;
}

std::string ToLower(std::string_view text) {
    std::string out(text);
    std::ranges::transform(out, out.begin(), Lower);
    return out;
}

bool EqualsIgnoreCase(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, Lower, Lower);
}
bool LessIgnoringCase::operator()(std::string_view a, std::string_view b) const {
    // Plain char may be signed; the cast puts bytes from 0x80 after ASCII on every platform.
    const auto order = [](char c) { return static_cast<unsigned char>(Lower(c)); };
    return std::ranges::lexicographical_compare(a, b, {}, order, order);
}

static constexpr std::string_view whiteSpace = " \t\r\n\v\f";

std::string_view Trim(std::string_view text) {
    const std::size_t first = text.find_first_not_of(whiteSpace);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(whiteSpace) - first + 1);
}

std::vector<std::string_view> Split(std::string_view text, char separator) {
    std::vector<std::string_view> parts;
    for (;;) {
        const std::size_t end = text.find(separator);
        parts.push_back(text.substr(0, end));
        if (end == text.npos) return parts;
        // After a trailing separator this leaves an empty text, which the next pass adds as the
        // last part.
        text.remove_prefix(end + 1);
    }
}

std::vector<std::string_view> Words(std::string_view text) {
    std::vector<std::string_view> words;
    for (std::size_t start = 0; (start = text.find_first_not_of(whiteSpace, start)) != text.npos;) {
        const std::size_t end = std::min(text.find_first_of(whiteSpace, start), text.size());
        words.push_back(text.substr(start, end - start));
        start = end;
    }
    return words;
}

}  // namespace Velmora

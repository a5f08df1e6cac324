/*
 * Reads elements and attributes out of loosely written markup by plain searching, and returns
 * views into the searched text, which must therefore outlive the results. Elements keeps one
 * position in that text: Next moves it past a start tag and returns the attributes, which
 * AttributeIn can then search, and Body moves it past the end tag. So Body has to follow the Next
 * whose element it belongs to.
 */
#include "effects/files/FxTags.h"

#include <string>

#include "base/Scan.h"
#include "base/Text.h"

namespace Velmora::World::FxPcSys {

namespace {

constexpr std::string_view Space = " \t\r\n\v\f", Quotes = "\"'";

bool IsWord(char c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '_';
}

// Returns the index of the first occurrence from `from` on, or npos.
std::size_t Find(std::string_view text, std::string_view part, std::size_t from, bool isCaseInsensitive) {
    if (!isCaseInsensitive) return text.find(part, from);
    for (std::size_t index = from; index + part.size() <= text.size(); ++index)
        if (EqualsIgnoreCase(text.substr(index, part.size()), part)) return index;
    return text.npos;
}

}  // namespace

std::optional<std::string_view> AttributeIn(std::string_view text, std::string_view name, Match match) {
    const bool isCaseInsensitive = match == Match::EndingInAnyCase;
    for (std::size_t start = 0; (start = Find(text, name, start, isCaseInsensitive)) != text.npos; ++start) {
        // Only the character before the name needs a check, since the next steps demand an equals
        // sign after it. Looking for id in grid="3" finds index 2, but the r before it is a word
        // character, so the search goes on.
        if (match == Match::Whole && start > 0 && IsWord(text[start - 1])) continue;
        const std::size_t equals = text.find_first_not_of(Space, start + name.size());
        if (equals == text.npos || text[equals] != '=') continue;
        const std::size_t open = text.find_first_not_of(Space, equals + 1);
        if (open == text.npos || Quotes.find(text[open]) == Quotes.npos) continue;
        const std::size_t close = text.find_first_of(Quotes, open + 1);
        if (close == text.npos || (match != Match::Whole && close == open + 1)) continue;
        return text.substr(open + 1, close - open - 1);
    }
    return std::nullopt;
}

std::optional<std::string_view> Elements::Next() {
    const std::string tag = "<" + std::string(_name);
    for (; (_position = Find(_text, tag, _position, _isCaseInsensitive)) != _text.npos; ++_position) {
        const std::size_t first = _position + tag.size();
        if (first >= _text.size() || Space.find(_text[first]) == Space.npos) continue;
        const std::size_t end = _text.find('>', first);
        if (end == _text.npos) break;
        _position = end + 1;
        _hasBody = _text[end - 1] != '/';
        // Subtracting the negated flag drops the slash of a self-closing tag. For an item tag at
        // index 0 that holds a="1"/, first is 5 and end is 12, so 12 - 1 - 5 = 6 characters are
        // left to trim.
        return Trim(_text.substr(first, end - !_hasBody - first));
    }
    _position = _text.size();
    return std::nullopt;
}

std::optional<std::string_view> Elements::Body() {
    if (!_hasBody) return "";
    const std::string tag = "</" + std::string(_name) + ">";
    const std::size_t end = _mayHaveEndTags ? _text.find(tag, _position) : _text.npos;
    _mayHaveEndTags = end != _text.npos;
    if (!_mayHaveEndTags) return std::nullopt;
    const std::string_view body = _text.substr(_position, end - _position);
    _position = end + tag.size();
    return body;
}

}  // namespace Velmora::World::FxPcSys

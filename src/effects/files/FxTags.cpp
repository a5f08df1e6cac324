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

// Where the part begins, or npos.
std::size_t Find(std::string_view text, std::string_view part, std::size_t at, bool inAnyCase) {
    if (!inAnyCase) return text.find(part, at);
    for (; at + part.size() <= text.size(); ++at)
        if (EqualsIgnoreCase(text.substr(at, part.size()), part)) return at;
    return text.npos;
}

}  // namespace

std::optional<std::string_view> AttributeIn(std::string_view text, std::string_view name, Match match) {
    const bool inAnyCase = match == Match::EndingInAnyCase;
    for (std::size_t at = 0; (at = Find(text, name, at, inAnyCase)) != text.npos; ++at) {
        if (match == Match::Whole && at > 0 && IsWord(text[at - 1])) continue;
        const std::size_t equals = text.find_first_not_of(Space, at + name.size());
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
    const std::string start = "<" + std::string(_name);
    for (; (_at = Find(_text, start, _at, _inAnyCase)) != _text.npos; ++_at) {
        const std::size_t first = _at + start.size();
        if (first >= _text.size() || Space.find(_text[first]) == Space.npos) continue;
        const std::size_t end = _text.find('>', first);
        if (end == _text.npos) break;
        _at = end + 1;
        _hasBody = _text[end - 1] != '/';
        return Trim(_text.substr(first, end - !_hasBody - first));
    }
    _at = _text.size();
    return std::nullopt;
}

std::optional<std::string_view> Elements::Body() {
    if (!_hasBody) return "";
    const std::string tag = "</" + std::string(_name) + ">";
    const std::size_t end = _hasEnds ? _text.find(tag, _at) : _text.npos;
    _hasEnds = end != _text.npos;
    if (!_hasEnds) return std::nullopt;
    const std::string_view body = _text.substr(_at, end - _at);
    _at = end + tag.size();
    return body;
}

}  // namespace Velmora::World::FxPcSys

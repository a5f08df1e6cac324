#include "boot/screens/StageTable.h"

#include <algorithm>

#include "base/Random.h"
#include "base/Text.h"

namespace Velmora::UI {

StageTable::StageTable(std::string_view text) {
    for (std::string_view line : Split(text, '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        const auto fields = Split(line, '\t');
        if (fields[0] == "stage" && fields.size() >= 5)
            _stages.insert_or_assign(
                std::string(fields[1]),
                Stage{std::string(fields[2]), std::string(fields[3]), std::string(fields[4])});
        else if (fields[0] == "str" && fields.size() >= 3)
            _texts.insert_or_assign(std::string(fields[1]), std::string(fields[2]));
    }
}

std::string_view StageTable::Text(std::string_view key) const {
    const auto text = _texts.find(key);
    return text == _texts.end() ? std::string_view() : text->second;
}

std::string_view StageTable::TitleOf(std::string_view stage) const {
    const auto found = _stages.find(stage);
    return found == _stages.end() ? std::string_view() : Text(found->second.Title);
}

std::string StageTable::RandomTip(std::string_view stage) const {
    auto found = _stages.find(stage);
    if (found == _stages.end()) found = _stages.find("FieldGameStage");
    if (found == _stages.end()) return "";
    const auto ids = Split(found->second.Tips, ',');
    for (int attempt = 0; attempt < 8; ++attempt) {
        const std::string id(ids[static_cast<std::size_t>(Random::Below(static_cast<int>(ids.size())))]);
        const auto name = _texts.find("stTipName" + id);
        const auto text = _texts.find("stTipText" + id);
        if (name != _texts.end()) return ToPlainText(text == _texts.end() ? name->second : text->second);
    }
    return "";
}

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsUpperOrLower(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
// Letters of other alphabets count as word characters, too.
bool IsWordCharacter(char c) {
    return IsDigit(c) || IsUpperOrLower(c) || c == '_' || static_cast<unsigned char>(c) > 127;
}

// Returns how many characters at the start of the text fulfil the condition.
template <class F> std::size_t CountLeading(std::string_view text, F belongs) {
    return static_cast<std::size_t>(std::ranges::find_if_not(text, belongs) - text.begin());
}

// If the text begins with a key marker such as "&@key_jump&12 3&", appends "[JUMP]" to `plain` and returns
// the marker's length. Otherwise returns 0.
std::size_t ConvertKeyMarker(std::string_view text, std::string& plain) {
    constexpr std::string_view start = "&@key_";
    if (!text.starts_with(start)) return 0;
    const std::size_t word = CountLeading(text.substr(start.size()), IsWordCharacter);
    const std::size_t middle = start.size() + word;
    if (word == 0 || middle >= text.size() || text[middle] != '&') return 0;
    const std::size_t end =
        middle + 1 + CountLeading(text.substr(middle + 1), [](char c) { return IsDigit(c) || c == ' '; });
    if (end >= text.size() || text[end] != '&') return 0;
    plain += '[';
    for (const char c : text.substr(start.size(), word))
        plain += c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    plain += ']';
    return end + 1;
}

// Returns the length of the colour marker at the start of the text, or 0 if there is none. "&#255 0 0 255&"
// begins a colour, and "&#&" ends it.
std::size_t ColourMarkerLength(std::string_view text) {
    if (text.starts_with("&#&")) return 3;
    if (!text.starts_with("&#")) return 0;
    std::size_t offset = 2;
    for (const char after : {' ', ' ', ' ', '&'}) {
        const std::size_t digits = CountLeading(text.substr(offset), IsDigit);
        offset += digits;
        if (digits == 0 || offset >= text.size() || text[offset++] != after) return 0;
    }
    return offset;
}

}  // namespace

std::string StageTable::ToPlainText(std::string_view text) {
    std::string withKeys;
    for (std::size_t offset = 0; offset < text.size();) {
        const std::string_view rest = text.substr(offset);
        if (rest.starts_with("\\n") || rest[0] == '\n') {
            withKeys += ' ';
            offset += rest[0] == '\n' ? 1 : 2;
        } else if (const std::size_t marker = ConvertKeyMarker(rest, withKeys)) {
            offset += marker;
        } else {
            withKeys += text[offset++];
        }
    }
    std::string plain;
    for (std::size_t offset = 0; offset < withKeys.size();)
        if (const std::size_t marker = ColourMarkerLength(std::string_view(withKeys).substr(offset)))
            offset += marker;
        else
            plain += withKeys[offset++];
    return plain;
}

}  // namespace Velmora::UI

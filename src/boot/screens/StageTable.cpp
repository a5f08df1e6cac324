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
        const auto name = _texts.find("stTipName" + id), text = _texts.find("stTipText" + id);
        if (name != _texts.end()) return ToPlainText(text == _texts.end() ? name->second : text->second);
    }
    return "";
}

namespace {

bool IsDigit(char c) { return c >= '0' && c <= '9'; }
bool IsUpperOrLower(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
// Letters of other alphabets count, too.
bool IsWord(char c) {
    return IsDigit(c) || IsUpperOrLower(c) || c == '_' || static_cast<unsigned char>(c) > 127;
}

// The length of a run of such characters.
template <class F> std::size_t Run(std::string_view text, F belongs) {
    return static_cast<std::size_t>(std::ranges::find_if_not(text, belongs) - text.begin());
}

// "&@key_jump&12 3&" becomes "[JUMP]". Gives the marker's length, 0 when there is none.
std::size_t TakeKey(std::string_view text, std::string& plain) {
    constexpr std::string_view start = "&@key_";
    if (!text.starts_with(start)) return 0;
    const std::size_t word = Run(text.substr(start.size()), IsWord), middle = start.size() + word;
    if (word == 0 || middle >= text.size() || text[middle] != '&') return 0;
    const std::size_t end =
        middle + 1 + Run(text.substr(middle + 1), [](char c) { return IsDigit(c) || c == ' '; });
    if (end >= text.size() || text[end] != '&') return 0;
    plain += '[';
    for (const char c : text.substr(start.size(), word))
        plain += c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c;
    plain += ']';
    return end + 1;
}

// "&#255 0 0 255&" begins a colour, and "&#&" ends it.
std::size_t ColourLength(std::string_view text) {
    if (text.starts_with("&#&")) return 3;
    if (!text.starts_with("&#")) return 0;
    std::size_t at = 2;
    for (const char after : {' ', ' ', ' ', '&'}) {
        const std::size_t digits = Run(text.substr(at), IsDigit);
        at += digits;
        if (digits == 0 || at >= text.size() || text[at++] != after) return 0;
    }
    return at;
}

}  // namespace

std::string StageTable::ToPlainText(std::string_view text) {
    std::string withKeys, plain;
    for (std::size_t at = 0; at < text.size();) {
        const std::string_view rest = text.substr(at);
        if (rest.starts_with("\\n") || rest[0] == '\n') {
            withKeys += ' ';
            at += rest[0] == '\n' ? 1 : 2;
        } else if (const std::size_t marker = TakeKey(rest, withKeys)) {
            at += marker;
        } else {
            withKeys += text[at++];
        }
    }
    for (std::size_t at = 0; at < withKeys.size();)
        if (const std::size_t marker = ColourLength(std::string_view(withKeys).substr(at)))
            at += marker;
        else
            plain += withKeys[at++];
    return plain;
}

}  // namespace Velmora::UI

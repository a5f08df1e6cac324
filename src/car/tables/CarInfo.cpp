/*
 * Reads the data of each car from an XML file, and paints from a table shared by all cars.
 * ReadInfo walks through the elements with ForEachLeaf and stores paint ids as numbers but other
 * values as text. F and Floats turn that text into numbers only when asked. DefaultPaint leads
 * from a car's first paint id to PaintById, which searches the table.
 */
#include "car/tables/CarInfo.h"

#include <algorithm>

#include "base/Text.h"
#include "car/tables/TextTable.h"
#include "data/GameData.h"

namespace Velmora::World {

namespace {

// Bytes from 0x80 up occur in UTF-8 letters outside of ASCII, so they are accepted. Slashes and
// spaces are not, which rules out closing tags and tags with attributes.
bool IsTagName(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](char c) {
        return c == '_' || (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') ||
               static_cast<unsigned char>(c) >= 0x80;
    });
}

// Calls use(tag, value) for each XML element that contains only text and has no attributes.
template <class F> void ForEachLeaf(std::string_view text, F use) {
    // The search goes on just behind the last '<', not behind the element, so that nested elements
    // are found. In "<a><b> 5 </b></a>", a is passed over because another tag follows it, and then
    // b gives "5".
    for (std::size_t start = text.find('<'); start != text.npos; start = text.find('<', start + 1)) {
        const std::size_t open = text.find_first_of("<>", start + 1);
        if (open == text.npos) return;
        const std::string_view tag = text.substr(start + 1, open - start - 1);
        const std::size_t end = text.find_first_of("<>", open + 1);
        if (text[open] != '>' || !IsTagName(tag) || end == text.npos) continue;
        const std::string_view rest = text.substr(end);
        // The '>' must follow the name directly, or "</bc>" would count as the end of "<b>".
        if (rest.starts_with("</") && rest.substr(2).starts_with(tag) &&
            rest.substr(2 + tag.size()).starts_with('>'))
            use(tag, Trim(text.substr(open + 1, end - open - 1)));
    }
}

}  // namespace

static CarInfo ReadInfo(const std::string& path) {
    CarInfo info;
    ForEachLeaf(WithoutComments(GameData::Text(path)), [&](std::string_view tag, std::string_view value) {
        // Paint ids are collected in the order of the file. Of any other tag that occurs
        // repeatedly, the first value counts.
        if (tag != "paint")
            info.Values.try_emplace(std::string(tag), value);
        else if (const auto id = ToNumber<int>(value))
            info.DefaultPaints.push_back(*id);
    });
    return info;
}

const CarInfo& CarInfo::Of(const std::string& folder) {
    static auto& infos = Forever<ReadOnce<CarInfo>>("cars: ");
    const std::string path = "carinfo/" + folder + ".xml";
    return infos.Get(path, [&path] { return ReadInfo(path); });
}

float CarInfo::F(std::string_view tag, float fallback) const {
    const auto found = Values.find(tag);
    if (found == Values.end()) return fallback;
    const std::string_view value = found->second;
    // Only the first word is converted, so "1200 kg" gives 1200. If it is not a number, the
    // fallback is returned.
    return ToNumber<float>(value.substr(0, value.find_first_of(" \t"))).value_or(fallback);
}

std::vector<float> CarInfo::Floats(std::string_view tag) const {
    std::vector<float> numbers;
    const auto found = Values.find(tag);
    if (found == Values.end()) return numbers;
    // Words that are not numbers are skipped without leaving a gap: "1 x 2" gives two numbers, so
    // a position in the result may differ from that in the text.
    for (const std::string_view word : Words(found->second))
        if (const auto number = ToNumber<float>(word)) numbers.push_back(*number);
    return numbers;
}

CarInfo::Paint CarInfo::DefaultPaint() const {
    // Only the first id is used. Without one, or if the table lacks it, the result is a default
    // Paint.
    return DefaultPaints.empty() ? Paint() : PaintById(DefaultPaints[0]).value_or(Paint());
}

std::optional<CarInfo::Paint> CarInfo::PaintById(int id) {
    using Paints = std::map<int, Paint>;
    const auto& paints = CachedTable<Paints>("paint_ids.txt", ' ', [](Paints& table, const Fields& row) {
        const auto paintId = ToNumber<int>(row[0]);
        // Rows that are too short or do not start with a number are skipped. In the rows that
        // remain, a bad number in the second column throws instead.
        if (row.size() < 7 || !paintId) return;
        // If an id occurs twice, the later row replaces the earlier one.
        table[*paintId] = {*paintId,
                           ToNumberOrThrow<int>(row[1]),
                           {ByteAsFraction(row[2]), ByteAsFraction(row[3]), ByteAsFraction(row[4]), 1},
                           ByteAsFraction(row[5]),
                           std::string(row[6])};
    });
    const auto found = paints.find(id);
    return found == paints.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace Velmora::World

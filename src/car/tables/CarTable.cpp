/*
 * Hands the rows of a data table to a callback as split fields, and turns byte fields into
 * fractions.
 */
#include "car/tables/CarTable.h"

#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

void ForEachRow(const std::string& rel, char separator, const std::function<void(const Fields&)>& use) {
    if (!GameData::Exists(rel)) return;
    const ByteBuffer bytes = GameData::Bytes(rel);
    std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    // A UTF-8 byte order mark would otherwise stick to the first field of the first row.
    if (constexpr std::string_view mark = "\xEF\xBB\xBF"; text.starts_with(mark))
        text.remove_prefix(mark.size());
    for (std::string_view line : Split(text, '\n')) {
        if (line.ends_with('\r')) line.remove_suffix(1);
        // The fields are views into `bytes`, so `use` must copy whatever it keeps.
        use(Split(separator == '\t' ? line : Trim(line), separator));
    }
}

float Share(std::string_view field) {
    const int value = NumberIn<int>(field);
    if (value < 0 || value > 255) throw InvalidDataException("not a byte: \"" + std::string(field) + "\"");
    return static_cast<float>(value) / 255;
}

}  // namespace Velmora::World

#include "car/tables/TextTable.h"

#include <utility>

#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

const std::string& KnownText(const std::string& rel) {
    static auto& texts = Forever<ReadOnce<std::string>>("cars: ");
    return texts.Get(rel, [&rel] { return GameData::Text(rel); });
}

void ForEachRow(const std::string& rel, char separator, const std::function<void(const Fields&)>& use) {
    const std::string whole = GameData::Text(rel);
    std::string_view text = whole;
    if (constexpr std::string_view mark = "\xEF\xBB\xBF"; text.starts_with(mark))
        text.remove_prefix(mark.size());
    bool isDamaged = false;
    for (std::string_view line : Split(text, '\n')) try {
            if (line.ends_with('\r')) line.remove_suffix(1);
            use(Split(separator == '\t' ? line : Trim(line), separator));
        } catch (const InvalidDataException& error) {
            if (!std::exchange(isDamaged, true)) Log::Warning("cars: " + rel + ": " + error.what());
        }
}

float Share(std::string_view field) {
    const int value = NumberIn<int>(field);
    if (value < 0 || value > 255) throw InvalidDataException("not a byte: \"" + std::string(field) + "\"");
    return static_cast<float>(value) / 255;
}

}  // namespace Velmora::World

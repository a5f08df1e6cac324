#include "car/tables/TextTable.h"

#include <utility>

#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

ByteBuffer TableBytes(const std::string& rel) try {
    return GameData::Exists(rel) ? GameData::Bytes(rel) : ByteBuffer();
} catch (const IoException& error) {
    Log::Warning("cars: " + rel + ": " + error.what());
    return {};
}

void ForEachRow(const std::string& rel, char separator, const std::function<void(const Fields&)>& use) {
    const ByteBuffer bytes = TableBytes(rel);
    std::string_view text(reinterpret_cast<const char*>(bytes.data()), bytes.size());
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

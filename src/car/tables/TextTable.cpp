/*
 * Loads text files about cars and cuts tables into rows for a callback. A bad row costs only
 * itself, while a failure to read the file goes through to the caller.
 */
#include "car/tables/TextTable.h"

#include <algorithm>
#include <utility>

#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

const std::string& CachedText(const std::string& path) {
    static auto& texts = Forever<ReadOnce<std::string>>("cars: ");
    return texts.Get(path, [&path] { return GameData::Text(path); });
}

void ForEachRow(const std::string& path, char separator, const std::function<void(const Fields&)>& use) {
    std::string text = GameData::Text(path);
    std::ranges::replace(text, '\r', '\n');  // lines may also end with CR LF, or with CR alone
    bool hasLoggedError = false;
    for (const std::string_view line : Split(text, '\n')) {
        // CR LF has become two line breaks by now, and this drops the empty line between them.
        if (line.empty()) continue;
        try {
            // The fields point into `text`, which ends with this call, so `use` must copy what it
            // keeps.
            use(Split(separator == '\t' ? line : Trim(line), separator));
        } catch (const InvalidDataException& error) {
            if (!std::exchange(hasLoggedError, true)) Log::Warning("cars: " + path + ": " + error.what());
        }
    }
}

float ByteAsFraction(std::string_view field) {
    const int value = ToNumberOrThrow<int>(field);
    if (value < 0 || value > 255) throw InvalidDataException("not a byte: \"" + std::string(field) + "\"");
    return static_cast<float>(value) / 255;
}

}  // namespace Velmora::World

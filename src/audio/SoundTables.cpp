#include "audio/SoundTables.h"

#include <nlohmann/json.hpp>

#include "base/Errors.h"
#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

namespace {

using Json = nlohmann::json;

// Sets a field to the member with this name. If the member is missing or null, the field does not change.
template <class T> void Read(const Json& record, const char* name, T& field) {
    if (const auto member = record.find(name); member != record.end() && !member->is_null())
        member->get_to(field);
}

}  // namespace

void from_json(const Json& json, SoundTables::Stage& stage) {
    Read(json, "files", stage.Files);
    Read(json, "loop", stage.Loop);
    Read(json, "repeat", stage.Repeat);
    Read(json, "idx", stage.Idx);
    Read(json, "fadeout", stage.Fadeout);
}

void from_json(const Json& json, SoundTables::Effect& effect) {
    Read(json, "group", effect.Group);
    Read(json, "stages", effect.Stages);
}

void from_json(const Json& json, SoundTables::Song& song) {
    Read(json, "file", song.File);
    Read(json, "title", song.Title);
    Read(json, "singer", song.Singer);
    Read(json, "town", song.Town);
}

// Reads a table. Logs only one of its damaged entries, the last.
template <class T> static SoundTables::Table<T> ReadTable(const std::string& path) {
    if (!GameData::Exists(path)) return {};
    const ByteBuffer bytes = GameData::Bytes(path);
    std::map<std::string, T> table;
    std::string damage;
    try {
        // The conversions replace invalid UTF-8 by U+FFFD, so that one damaged name does not cost an entry.
        const std::string json = ToUtf8(ToUtf16({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
        SoundTables::ForEachEntry(json, [&](const std::string& name, const std::string& value) {
            try {
                table[name] = Json::parse(value).get<T>();
            } catch (const Json::exception& error) {
                damage = name + ": " + error.what();
            }
        });
    } catch (const Exception& error) {
        damage = error.what();
    }
    if (!damage.empty()) Log::Warning("sound: " + path + ": " + damage);
    return table;
}

SoundTables::Table<SoundTables::Effect> SoundTables::Effects() { return ReadTable<Effect>("sound/fx.json"); }
SoundTables::Table<std::vector<SoundTables::Song>> SoundTables::Music() {
    return ReadTable<std::vector<Song>>("sound/bgm.json");
}
SoundTables::Table<std::vector<std::string>> SoundTables::Ambience() {
    return ReadTable<std::vector<std::string>>("sound/bgn.json");
}

// Returns the offset after the end of the JSON object or array that begins at `start`. Throws if there is
// none or it has no end.
static std::size_t EndOfValue(const std::string& json, std::size_t start) {
    const char open = json[start];
    const char close = open == '{' ? '}' : ']';
    int depth = 0;
    bool isInText = false;
    for (std::size_t i = start; i < json.size() && (open == '{' || open == '['); ++i) {
        const char c = json[i];
        if (isInText && c == '\\')
            ++i;  // the next character does not end the text
        else if (c == '"')
            isInText = !isInText;
        else if (!isInText && c == open)
            ++depth;
        else if (!isInText && c == close && --depth == 0)
            return i + 1;
    }
    throw InvalidDataException("a value of the table is no whole object or array");
}

void SoundTables::ForEachEntry(const std::string& json,
                               const std::function<void(const std::string&, const std::string&)>& use) {
    constexpr std::size_t none = std::string::npos;
    for (std::size_t offset = json.find('{'); offset != none; offset = json.find(',', offset)) {
        const std::size_t name = json.find('"', offset);
        const std::size_t nameEnd = name == none ? none : json.find('"', name + 1);
        if (nameEnd == none) break;
        const std::size_t colon = json.find(':', nameEnd);
        const std::size_t value = colon == none ? none : json.find_first_not_of(" \t\r\n", colon + 1);
        if (value == none) throw InvalidDataException("a name of the table has no value");
        offset = EndOfValue(json, value);
        use(json.substr(name + 1, nameEnd - name - 1), json.substr(value, offset - value));
    }
}

}  // namespace Velmora::World

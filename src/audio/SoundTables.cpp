#include "audio/SoundTables.h"

#include <nlohmann/json.hpp>

#include "base/Errors.h"
#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

namespace {

using Json = nlohmann::json;

// A member that is missing or null leaves the field as it is.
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

template <class T> static SoundTables::Table<T> ReadTable(const std::string& path) {
    if (!GameData::Exists(path)) return {};
    const ByteBuffer bytes = GameData::Bytes(path);
    std::map<std::string, T> table;
    std::string damage;
    try {
        // What is no text becomes a sign for that, and costs nothing else.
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

// One past the bracket that closes the one at the start.
static std::size_t EndOf(const std::string& json, std::size_t start) {
    const char open = json[start], close = open == '{' ? '}' : ']';
    int depth = 0;
    bool isText = false;
    for (std::size_t at = start; at < json.size() && (open == '{' || open == '['); ++at) {
        const char c = json[at];
        if (isText && c == '\\')
            ++at;
        else if (c == '"')
            isText = !isText;
        else if (!isText && c == open)
            ++depth;
        else if (!isText && c == close && --depth == 0)
            return at + 1;
    }
    throw InvalidDataException("a value of the table is no whole object or array");
}

void SoundTables::ForEachEntry(const std::string& json,
                               const std::function<void(const std::string&, const std::string&)>& use) {
    for (std::size_t at = json.find('{'); at != json.npos; at = json.find(',', at)) {
        const std::size_t name = json.find('"', at),
                          nameEnd = name == json.npos ? name : json.find('"', name + 1);
        const std::size_t colon = nameEnd == json.npos ? nameEnd : json.find(':', nameEnd);
        if (nameEnd == json.npos) break;
        const std::size_t value = colon == json.npos ? colon : json.find_first_not_of(" \t\r\n", colon + 1);
        if (value == json.npos) throw InvalidDataException("a name of the table has no value");
        at = EndOf(json, value);
        use(json.substr(name + 1, nameEnd - name - 1), json.substr(value, at - value));
    }
}

}  // namespace Velmora::World

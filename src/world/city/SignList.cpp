#include "world/city/SignList.h"

#include <fmt/format.h>

#include <mutex>

#include "base/Forever.h"
#include "base/Log.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

// Lines of tile, texture and light map, with tabs between them.
SignList::ByTile SignList::Read(const std::string& area) {
    ByTile signs;
    const std::string path = "field/" + area + "/signs.txt";
    try {
        if (GameData::Exists(path)) {
            const ByteBuffer file = GameData::Bytes(path);
            const std::string text(file.begin(), file.end());
            for (std::string_view line : Split(text, '\n')) {
                if (line.ends_with('\r')) line.remove_suffix(1);
                const auto fields = Split(line, '\t');
                if (fields.size() < 3) continue;
                auto& tile = signs[std::string(fields[0])];
                if (!tile) tile = std::make_shared<Signs>();
                tile->emplace(fields[1], fields[2]);
            }
        }
    } catch (const std::exception& error) {
        Log::Warning("city: " + path + ": " + error.what());
    }
    Log::Info(fmt::format("city: {} signboards in {} tiles", area, signs.size()));
    return signs;
}

SignList SignList::Of(const std::string& area, const std::string& tile) {
    struct Areas {
        std::mutex Gate;
        std::map<std::string, ByTile> ByName;
    };
    static auto& areas = Forever<Areas>();
    const std::scoped_lock lock(areas.Gate);
    if (!areas.ByName.contains(area)) areas.ByName[area] = Read(area);
    const ByTile& tiles = areas.ByName[area];
    SignList list;
    if (const auto found = tiles.find(tile); found != tiles.end()) list._signs = found->second;
    return list;
}

}  // namespace Velmora::World

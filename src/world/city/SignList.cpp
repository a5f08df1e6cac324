/*
 * Looks up the signboards of one tile in a list that is kept for its whole area. Of gets the
 * area's map from a static cache, which calls Read when the area is first needed, and the returned
 * list shares the tile's set.
 */
#include "world/city/SignList.h"

#include <fmt/format.h>

#include "base/Forever.h"
#include "base/Log.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "data/GameData.h"

namespace Velmora::World {

static std::string PathOf(const std::string& area) { return "field/" + area + "/signs.txt"; }

// Each line of the file contains the name of a tile, a texture and a light map, separated by tabs.
SignList::ByTile SignList::Read(const std::string& area) {
    ByTile signs;
    const std::string text = GameData::Text(PathOf(area));
    for (std::string_view line : Split(text, '\n')) {
        // Otherwise the '\r' of a Windows line end would stay in the light map's name and spoil
        // the comparison in Has.
        if (line.ends_with('\r')) line.remove_suffix(1);
        const auto fields = Split(line, '\t');
        if (fields.size() < 3) continue;
        auto& tile = signs[std::string(fields[0])];
        if (!tile) tile = std::make_shared<Signs>();
        tile->emplace(fields[1], fields[2]);
    }
    Log::Info(fmt::format("city: {} signboards in {} tiles", area, signs.size()));
    return signs;
}

SignList SignList::Of(const std::string& area, const std::string& tile) {
    static auto& areas = Forever<ReadOnce<ByTile>>("city: ");
    const ByTile& tiles = areas.Get(PathOf(area), [&area] { return Read(area); });
    SignList list;
    if (const auto found = tiles.find(tile); found != tiles.end()) list._signs = found->second;
    return list;
}

}  // namespace Velmora::World

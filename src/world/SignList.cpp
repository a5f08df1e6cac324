/*
 * Finds the signboards of a map tile. The first request for an area reads and parses its whole
 * file into one table per tile, which is kept for later requests from any thread. Callers share
 * these tables and cannot change them through the pointer they get.
 */
#include "world/SignList.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <mutex>
#include <vector>

#include "base/Forever.h"
#include "base/Log.h"
#include "data/GameData.h"

namespace Velmora::World {

namespace {

using ByTile = std::map<std::string, std::shared_ptr<SignList::Signs>>;

// Lines of tile, texture and light map, with tabs between them.
ByTile Read(const std::string& area) {
    ByTile signs;
    const std::string path = "field/" + area + "/signs.txt";
    try {
        if (GameData::Exists(path)) {
            const ByteBuffer file = GameData::Bytes(path);
            std::string_view text(reinterpret_cast<const char*>(file.data()), file.size());
            while (!text.empty()) {
                // The last line may lack a line feed. `end` is then the size of the text, and the
                // cap below keeps remove_prefix within it.
                const std::size_t end = std::min(text.find('\n'), text.size());
                std::string_view line = text.substr(0, end);
                text.remove_prefix(std::min(end + 1, text.size()));
                if (line.ends_with('\r')) line.remove_suffix(1);
                std::vector<std::string> fields;
                // With <=, a tab at the end of the line still yields a last, empty field, so "a,
                // tab, b, tab" has three fields.
                for (std::size_t at = 0; at <= line.size();) {
                    const std::size_t tab = std::min(line.find('\t', at), line.size());
                    fields.emplace_back(line.substr(at, tab - at));
                    at = tab + 1;
                }
                if (fields.size() < 3) continue;
                auto& tile = signs[fields[0]];
                if (!tile) tile = std::make_shared<SignList::Signs>();
                tile->emplace(fields[1], fields[2]);
            }
        }
    } catch (const std::exception& error) {
        // Lines read before the error stay in the result.
        Log::Warning("city: " + path + ": " + error.what());
    }
    Log::Info(fmt::format("city: {} signboards in {} tiles", area, signs.size()));
    return signs;
}

}  // namespace

std::shared_ptr<const SignList::Signs> SignList::Of(const std::string& area, const std::string& tile) {
    struct Areas {
        std::mutex Gate;
        std::map<std::string, ByTile> ByName;
    };
    static auto& areas = Forever<Areas>();
    // The lock is held while the file is read, so two threads never read the same area twice;
    // requests for other areas wait, too.
    const std::scoped_lock lock(areas.Gate);
    // An area without a readable file is stored as well, so it is not tried again.
    if (!areas.ByName.contains(area)) areas.ByName[area] = Read(area);
    const ByTile& tiles = areas.ByName[area];
    const auto found = tiles.find(tile);
    return found == tiles.end() ? nullptr : found->second;
}

}  // namespace Velmora::World

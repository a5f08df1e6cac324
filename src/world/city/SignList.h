// Tells which surfaces of a city tile are signboards: those shine at night.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace Velmora::World {

class SignList {
  public:
    // Returns the list of a tile. The first call for an area reads its file. Any thread may call it.
    static SignList Of(const std::string& area, const std::string& tile);

    // Whether a surface with this texture and this light map is a signboard.
    bool Has(const std::string& texture, const std::string& lightMap) const {
        return _signs && _signs->contains({texture, lightMap});
    }

  private:
    using Signs = std::set<std::pair<std::string, std::string>>;  // texture and light map of each signboard
    using ByTile = std::map<std::string, std::shared_ptr<Signs>>;
    static ByTile Read(const std::string& area);  // reads the signboards of all tiles of an area

    std::shared_ptr<const Signs> _signs;  // nullptr if the tile has no signboards
};

}  // namespace Velmora::World

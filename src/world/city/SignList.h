// The surfaces of a city tile that are sign boards. Any thread may ask.
#pragma once

#include <map>
#include <memory>
#include <set>
#include <string>
#include <utility>

namespace Velmora::World {

class SignList {
  public:
    static SignList Of(const std::string& area, const std::string& tile);

    // By the texture and the light map of a surface.
    bool Has(const std::string& texture, const std::string& light) const {
        return _signs && _signs->contains({texture, light});
    }

  private:
    using Signs = std::set<std::pair<std::string, std::string>>;
    using ByTile = std::map<std::string, std::shared_ptr<Signs>>;
    static ByTile Read(const std::string& area);

    std::shared_ptr<const Signs> _signs;  // none for a tile without any
};

}  // namespace Velmora::World

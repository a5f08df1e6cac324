// Which surfaces of an area's tiles are sign boards. Any thread may ask.
#pragma once

#include <memory>
#include <set>
#include <string>
#include <utility>

namespace Velmora::World {

class SignList {
  public:
    using Signs = std::set<std::pair<std::string, std::string>>;  // texture and light map
    // None for a tile without any.
    static std::shared_ptr<const Signs> Of(const std::string& area, const std::string& tile);
};

}  // namespace Velmora::World

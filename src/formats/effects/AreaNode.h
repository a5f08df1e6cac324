// A tree of texts inside the files of effects and scenes, such as the description of how a breakable part
// collides. It has nothing to do with the areas of the city.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Velmora::World {

struct AreaNode {
    std::string A;                                           // the name
    std::string B;                                           // in emitters, the version of their layout
    std::vector<std::pair<std::string, std::string>> Props;  // names and values
    std::vector<AreaNode> Subs;

    // Returns the value of the first property of that name, or null.
    const std::string* Get(std::string_view name) const;
    // Returns the first of Subs with that name, or null.
    const AreaNode* Sub(std::string_view name) const;
};

}  // namespace Velmora::World

// A text tree within the files of effects and scenes.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace Velmora::World {

struct AreaNode {
    std::string A, B;
    std::vector<std::pair<std::string, std::string>> Props;
    std::vector<AreaNode> Subs;

    const std::string* Get(std::string_view k) const;  // the first of that name, or none
    const AreaNode* Sub(std::string_view a) const;
};

}  // namespace Velmora::World

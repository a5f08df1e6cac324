#include "formats/effects/AreaNode.h"

namespace Velmora::World {

const std::string* AreaNode::Get(std::string_view k) const {
    for (const auto& [key, value] : Props)
        if (key == k) return &value;
    return nullptr;
}

const AreaNode* AreaNode::Sub(std::string_view a) const {
    for (const AreaNode& sub : Subs)
        if (sub.A == a) return &sub;
    return nullptr;
}

}  // namespace Velmora::World

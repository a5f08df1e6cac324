/*
 * Searches a node's own lists from the front by case-sensitive name; the returned pointers last
 * only while those lists stay unchanged.
 */
#include "formats/effects/AreaNode.h"

namespace Velmora::World {

const std::string* AreaNode::Get(std::string_view name) const {
    for (const auto& [key, value] : Props)
        if (key == name) return &value;
    return nullptr;
}

const AreaNode* AreaNode::Sub(std::string_view name) const {
    for (const AreaNode& sub : Subs)
        if (sub.A == name) return &sub;
    return nullptr;
}

}  // namespace Velmora::World

// Joins draws that can run together.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

namespace Velmora::World::FxPcSys {

// Calls use(group) for groups of successive draws with the same key, and removes all draws. The result of
// additive draws does not depend on their order, so successive ones are first sorted by key. All other draws
// stay in their order, each in a group of its own.
template <class Draw, class Key, class Use> void ForEachGroup(std::vector<Draw>& draws, Key key, Use use) {
    for (auto first = draws.begin(); first != draws.end();) {
        if (!first->IsAdditive) {
            use(std::span<const Draw>(first, 1));
            ++first;
            continue;
        }
        const auto end = std::find_if(first, draws.end(), [](const Draw& draw) { return !draw.IsAdditive; });
        std::ranges::sort(first, end, {}, key);
        while (first != end) {
            const auto next =
                std::find_if(first, end, [&](const Draw& draw) { return key(draw) != key(*first); });
            use(std::span<const Draw>(first, next));
            first = next;
        }
    }
    draws.clear();
}

}  // namespace Velmora::World::FxPcSys

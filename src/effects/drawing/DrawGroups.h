// Which draws may run as one.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

namespace Velmora::World::FxPcSys {

// Calls use(group) for draws of the same key in a row. What is only added needs no order, so neighbours of
// that kind are sorted by their keys first; all else stays alone and in its place.
template <class Draw, class Key, class Use> void ForEachGroup(std::vector<Draw>& draws, Key key, Use use) {
    for (auto at = draws.begin(); at != draws.end();) {
        if (!at->Add) {
            use(std::span<const Draw>(at, 1));
            ++at;
            continue;
        }
        const auto end = std::find_if(at, draws.end(), [](const Draw& draw) { return !draw.Add; });
        std::ranges::sort(at, end, {}, key);
        while (at != end) {
            const auto next = std::find_if(at, end, [&](const Draw& draw) { return key(draw) != key(*at); });
            use(std::span<const Draw>(at, next));
            at = next;
        }
    }
    draws.clear();
}

}  // namespace Velmora::World::FxPcSys

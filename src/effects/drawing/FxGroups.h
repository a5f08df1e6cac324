// Which draws may run as one.
#pragma once

#include <algorithm>
#include <span>
#include <vector>

namespace Velmora::World::FxPcSys {

// Calls use(group) for draws of the same look in a row. What is only added needs no order, so neighbours of
// that kind are sorted by their looks first; all else stays alone and in its place.
template <class Draw, class Look, class Use> void ForEachGroup(std::vector<Draw>& draws, Look look, Use use) {
    for (auto at = draws.begin(); at != draws.end();) {
        if (!at->Add) {
            use(std::span<const Draw>(at, 1));
            ++at;
            continue;
        }
        const auto end = std::find_if(at, draws.end(), [](const Draw& draw) { return !draw.Add; });
        std::ranges::sort(at, end, {}, look);
        while (at != end) {
            const auto next =
                std::find_if(at, end, [&](const Draw& draw) { return look(draw) != look(*at); });
            use(std::span<const Draw>(at, next));
            at = next;
        }
    }
    draws.clear();
}

}  // namespace Velmora::World::FxPcSys

// What car items are, and what some of them earn together, as the game data has it.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace Velmora::World {

// Each read at its first use, and kept. Any thread may ask.
struct ItemTables {
    struct Item {
        int Kind = 0, Value = 0;
    };
    static const Item* Find(std::uint32_t id);  // or none

    // Earned when all of its items are fitted.
    template <class Prize> struct Set {
        Prize Earned;
        std::vector<std::uint32_t> Items;
    };
    using Names = std::vector<std::string>;
    struct Effects {
        std::map<std::uint32_t, Names> ByItem;
        std::vector<Set<Names>> Sets;
        std::map<std::uint32_t, int> BoostByItem;
        std::vector<Set<int>> BoostSets;
    };
    static const Effects& AllEffects();
    static const std::vector<Set<Names>>& LegendSets();
};

}  // namespace Velmora::World

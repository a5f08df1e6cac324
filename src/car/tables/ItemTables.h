// Tables of the game data about car items: what each item is, and which effects the items of a car earn.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace Velmora::World {

// Each table is read when it is first needed, and then kept. Any thread may use them.
struct ItemTables {
    struct Item {
        int Kind = 0;   // a paint, a wheel, a front bumper, ... (CarLook.cpp lists the kinds)
        int Value = 0;  // the id of the paint, wheel or part that the item is
    };
    static const Item* Find(std::uint32_t id);  // Returns nullptr for an unknown item.

    // A car that has all of these items earns the reward.
    template <class Reward> struct Set {
        Reward Earned;
        std::vector<std::uint32_t> Items;
    };
    using Names = std::vector<std::string>;
    // Items earn effects (by name) and a type of boost, either alone or as a set.
    struct Effects {
        std::map<std::uint32_t, Names> ByItem;
        std::vector<Set<Names>> Sets;
        std::map<std::uint32_t, int> BoostByItem;
        std::vector<Set<int>> BoostSets;
    };
    static const Effects& AllEffects();
    // Returns the sets that earn the names in CarLook::Legend.
    static const std::vector<Set<Names>>& LegendEffectSets();
};

}  // namespace Velmora::World

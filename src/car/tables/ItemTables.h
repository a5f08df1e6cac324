// What car items are, and what some of them earn together, as the game data has it.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

namespace Velmora::World {

// Read at the first use, and kept. Any thread may ask.
struct ItemTables {
    struct Item {
        int Kind = 0, Value = 0;
    };
    // Earned when all of its items are fitted.
    template <class Prize> struct Set {
        Prize Earned;
        std::vector<std::uint32_t> Items;
    };
    using Names = std::vector<std::string>;

    std::map<std::uint32_t, Item> Items;
    std::map<std::uint32_t, Names> EffectsByItem;
    std::vector<Set<Names>> EffectSets, LegendSets;
    std::map<std::uint32_t, int> BoostByItem;
    std::vector<Set<int>> BoostSets;

    static const ItemTables& Get();
    const Item* Find(std::uint32_t id) const;

  private:
    void ReadItems();
    void ReadEffects();
    void ReadLegends();
};

}  // namespace Velmora::World

/*
 * Parses three text tables about car items into maps and lists, each through CachedTable with a
 * callback that handles one row. Rows that are too short or whose key numbers can't be read add
 * nothing, so the rest of a table still loads. Lists inside a field are separated by commas, since
 * spaces separate the fields.
 */
#include "car/tables/ItemTables.h"

#include "base/Text.h"
#include "car/tables/TextTable.h"

namespace Velmora::World {

namespace {

// Leaves out entries that are not numbers, so "5,x,7" gives 5 and 7.
std::vector<std::uint32_t> IdsIn(std::string_view list) {
    std::vector<std::uint32_t> ids;
    for (const std::string_view text : Split(list, ','))
        if (const auto id = ToNumber<unsigned>(text)) ids.push_back(*id);
    return ids;
}

// Copies the names into strings, because the views in a row die with the file's text.
ItemTables::Names NamesIn(std::string_view list) {
    const Fields names = Split(list, ',');
    return {names.begin(), names.end()};
}

}  // namespace

const ItemTables::Item* ItemTables::Find(std::uint32_t id) {
    using Items = std::map<std::uint32_t, Item>;
    const auto& items = CachedTable<Items>("car_items.txt", ' ', [](Items& table, const Fields& row) {
        if (row.size() < 3) return;
        const auto itemId = ToNumber<unsigned>(row[0]);
        const auto kind = ToNumber<int>(row[1]);
        const auto value = ToNumber<int>(row[2]);
        // If an item occurs in several rows, the last one wins.
        if (itemId && kind && value) table[*itemId] = {*kind, *value};
    });
    const auto found = items.find(id);
    return found == items.end() ? nullptr : &found->second;
}

const ItemTables::Effects& ItemTables::AllEffects() {
    return CachedTable<Effects>("car_effects.txt", ' ', [](Effects& effects, const Fields& row) {
        const auto itemId = [&row](std::size_t field) { return ToNumber<unsigned>(row[field]); };
        if (row[0] == "item" && row.size() >= 3) {
            if (const auto id = itemId(1)) effects.ByItem[*id] = NamesIn(row[2]);
        } else if (row[0] == "set" && row.size() >= 4) {
            effects.Sets.push_back({NamesIn(row[2]), IdsIn(row[3])});
        } else if (row[0] == "boost" && row.size() >= 4) {
            // The boost is in the fourth field of both forms: "boost item 12 3" gives item 12
            // boost 3, and "boost set x 3 4,5" gives boost 3 for items 4 and 5 together.
            const auto boost = ToNumber<int>(row[3]);
            if (!boost) return;
            if (const auto id = itemId(2); row[1] == "item" && id) effects.BoostByItem[*id] = *boost;
            if (row[1] == "set" && row.size() >= 5) effects.BoostSets.push_back({*boost, IdsIn(row[4])});
        }
    });
}

const std::vector<ItemTables::Set<ItemTables::Names>>& ItemTables::LegendEffectSets() {
    using Sets = std::vector<Set<Names>>;
    return CachedTable<Sets>("car_legend.txt", ' ', [](Sets& sets, const Fields& row) {
        if (row.size() < 3 || row[0].starts_with('#')) return;
        // A set without items would count as complete for any car, so it is left out.
        if (auto ids = IdsIn(row[2]); !ids.empty()) sets.push_back({NamesIn(row[1]), std::move(ids)});
    });
}

}  // namespace Velmora::World

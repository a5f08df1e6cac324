#include "car/tables/ItemTables.h"

#include "base/Text.h"
#include "car/tables/TextTable.h"

namespace Velmora::World {

namespace {

std::vector<std::uint32_t> Ids(std::string_view list) {
    std::vector<std::uint32_t> ids;
    for (const std::string_view text : Split(list, ','))
        if (const auto id = ToNumber<unsigned>(text)) ids.push_back(*id);
    return ids;
}

ItemTables::Names NamesIn(std::string_view list) {
    const Fields names = Split(list, ',');
    return {names.begin(), names.end()};
}

}  // namespace

const ItemTables::Item* ItemTables::Find(std::uint32_t id) {
    using Items = std::map<std::uint32_t, Item>;
    const auto& items = KnownTable<Items>("car_items.txt", ' ', [](Items& known, const Fields& row) {
        if (row.size() < 3) return;
        const auto number = ToNumber<unsigned>(row[0]);
        const auto kind = ToNumber<int>(row[1]), value = ToNumber<int>(row[2]);
        if (number && kind && value) known[*number] = {*kind, *value};
    });
    const auto found = items.find(id);
    return found == items.end() ? nullptr : &found->second;
}

const ItemTables::Effects& ItemTables::AllEffects() {
    return KnownTable<Effects>("car_effects.txt", ' ', [](Effects& known, const Fields& row) {
        const auto item = [&row](std::size_t field) { return ToNumber<unsigned>(row[field]); };
        if (row[0] == "item" && row.size() >= 3) {
            if (const auto id = item(1)) known.ByItem[*id] = NamesIn(row[2]);
        } else if (row[0] == "set" && row.size() >= 4) {
            known.Sets.push_back({NamesIn(row[2]), Ids(row[3])});
        } else if (row[0] == "boost" && row.size() >= 4) {
            const auto boost = ToNumber<int>(row[3]);
            if (!boost) return;
            if (const auto id = item(2); row[1] == "item" && id) known.BoostByItem[*id] = *boost;
            if (row[1] == "set" && row.size() >= 5) known.BoostSets.push_back({*boost, Ids(row[4])});
        }
    });
}

const std::vector<ItemTables::Set<ItemTables::Names>>& ItemTables::LegendSets() {
    using Sets = std::vector<Set<Names>>;
    return KnownTable<Sets>("car_legend.txt", ' ', [](Sets& known, const Fields& row) {
        if (row.size() < 3 || row[0].starts_with('#')) return;
        if (auto ids = Ids(row[2]); !ids.empty()) known.push_back({NamesIn(row[1]), std::move(ids)});
    });
}

}  // namespace Velmora::World

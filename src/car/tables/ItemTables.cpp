#include "car/tables/ItemTables.h"

#include "base/Forever.h"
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

const ItemTables& ItemTables::Get() {
    static const ItemTables& tables = []() -> ItemTables& {
        auto& read = Forever<ItemTables>();
        read.ReadItems();
        read.ReadEffects();
        read.ReadLegends();
        return read;
    }();
    return tables;
}

const ItemTables::Item* ItemTables::Find(std::uint32_t id) const {
    const auto found = Items.find(id);
    return found == Items.end() ? nullptr : &found->second;
}

void ItemTables::ReadItems() {
    ForEachRow("car_items.txt", ' ', [this](const Fields& row) {
        if (row.size() < 3) return;
        const auto id = ToNumber<unsigned>(row[0]);
        const auto kind = ToNumber<int>(row[1]), value = ToNumber<int>(row[2]);
        if (id && kind && value) Items[*id] = {*kind, *value};
    });
}

void ItemTables::ReadEffects() {
    ForEachRow("car_effects.txt", ' ', [this](const Fields& row) {
        const auto item = [&row](std::size_t field) { return ToNumber<unsigned>(row[field]); };
        if (row[0] == "item" && row.size() >= 3) {
            if (const auto id = item(1)) EffectsByItem[*id] = NamesIn(row[2]);
        } else if (row[0] == "set" && row.size() >= 4) {
            EffectSets.push_back({NamesIn(row[2]), Ids(row[3])});
        } else if (row[0] == "boost" && row.size() >= 4) {
            const auto boost = ToNumber<int>(row[3]);
            if (!boost) return;
            if (const auto id = item(2); row[1] == "item" && id) BoostByItem[*id] = *boost;
            if (row[1] == "set" && row.size() >= 5) BoostSets.push_back({*boost, Ids(row[4])});
        }
    });
}

void ItemTables::ReadLegends() {
    ForEachRow("car_legend.txt", ' ', [this](const Fields& row) {
        if (row.size() < 3 || row[0].starts_with('#')) return;
        if (auto ids = Ids(row[2]); !ids.empty()) LegendSets.push_back({NamesIn(row[1]), std::move(ids)});
    });
}

}  // namespace Velmora::World

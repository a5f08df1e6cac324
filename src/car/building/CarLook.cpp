#include "car/building/CarLook.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/Bytes.h"
#include "car/tables/ItemTables.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Kinds of items.
constexpr int paintKind = 101, wheelKind = 103, decalKind = 115, neonKind = 126;

const char* PartFolder(int kind) {
    switch (kind) {
        case 102: return "glass";
        case 104: return "frontbumper";
        case 105: return "rearbumper";
        case 106: return "mainspoiler";
        case 107: return "lamp";
        case 108: return "skirt";
        case 109: return "roof";
        case 110: return "headlight";
        case 111: return "grill";
        case 112: return "rearlight";
        case 113: return "plate";
        case 114: return "hood";
        case decalKind: return "decal";
        default: return nullptr;
    }
}

// Slots of the block.
constexpr int slotCount = 48, firstDecal = 20, firstPaint = 24;
constexpr bool IgnoresZero(int slot) { return (slot >= 27 && slot <= 38) || slot == 44; }

constexpr std::size_t carIdAt = 18, slotsAt = 20, optionsAt = slotsAt + 4 * slotCount;

// The items of the phoenix: worn or put away.
constexpr std::uint32_t phoenix = 13752;
constexpr int phoenixSlot = 3, shownSlot = 36;
constexpr const char* phoenixEffect = "EffectType_Item_AngelPhoenix";

void AddOnce(std::vector<std::string>& names, const std::string& name) {
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
}

// Nothing past the end.
template <class T> std::optional<T> At(std::span<const std::uint8_t> block, std::int64_t position) {
    const auto end = static_cast<std::int64_t>(block.size()) - static_cast<std::int64_t>(sizeof(T));
    if (position < 0 || position > end) return {};
    return LoadLittle<T>(&block[static_cast<std::size_t>(position)]);
}

int CharLevelOf(std::span<const std::uint8_t> block) {
    constexpr std::int64_t unread = 49;
    const auto options = At<std::int32_t>(block, optionsAt);
    if (!options || *options < 0) return 0;
    const std::int64_t text = std::int64_t{optionsAt} + 4 + std::int64_t{4} * *options + unread;
    const auto length = At<std::int32_t>(block, text);
    if (!length || *length < 0) return 0;
    return At<std::uint16_t>(block, text + 4 + std::int64_t{2} * *length).value_or(0);
}

// A word below zero skips so many entries. All are zero where the block ends too early.
std::array<int, 144> OptionsOf(std::span<const std::uint8_t> block) {
    std::array<int, 144> options{};
    const int count = At<std::int32_t>(block, optionsAt).value_or(0);
    std::int64_t next = 0;
    for (std::int64_t i = 0; i < count && next < std::ssize(options); ++i) {
        const auto word = At<std::int32_t>(block, std::int64_t{optionsAt} + 4 + 4 * i);
        if (!word) return {};
        if (*word < 0)
            next -= *word;
        else
            options[static_cast<std::size_t>(next++)] = *word;
    }
    return options;
}

std::optional<CarInfo::Paint> PaintOf(std::uint32_t item) {
    const ItemTables::Item* found = item == 0 ? nullptr : ItemTables::Find(item);
    return found && found->Kind == paintKind ? CarInfo::PaintById(found->Value) : std::nullopt;
}

}  // namespace

void CarLook::Fit(int kind, int value) {
    if (kind == neonKind) Neon = value;
    if (kind == wheelKind) Wheel = value;
    if (const char* folder = PartFolder(kind)) Parts[folder] = value;
}

// The items are those of all slots, 0 for an empty one.
void CarLook::Earn(std::span<const std::uint32_t> items) {
    const ItemTables::Effects& effects = ItemTables::AllEffects();
    for (const std::uint32_t id : items) {
        if (id == 0) continue;
        if (const auto names = effects.ByItem.find(id); names != effects.ByItem.end())
            for (const std::string& name : names->second) AddOnce(Effects, name);
    }
    // Of an item that is fitted twice, the first slot counts.
    for (auto id = items.begin(); id != items.end(); ++id)
        if (const auto boost = effects.BoostByItem.find(*id);
            *id != 0 && boost != effects.BoostByItem.end() && std::find(items.begin(), id, *id) == id)
            BoostType = boost->second;
    const auto isEarned = [items](const auto& set) {
        return !set.Items.empty() && std::ranges::all_of(set.Items, [items](std::uint32_t id) {
            return std::ranges::find(items, id) != items.end();
        });
    };
    for (const auto& set : effects.BoostSets)
        if (isEarned(set)) BoostType = set.Earned;
    for (const auto& set : effects.Sets)
        if (isEarned(set))
            for (const std::string& name : set.Earned)
                if (!name.starts_with("EffectType_SetItem_Legend_")) AddOnce(Effects, name);
    for (const auto& set : ItemTables::LegendSets())
        if (isEarned(set))
            for (const std::string& name : set.Earned) AddOnce(Legend, name);
}

CarLook CarLook::FromBlock(std::span<const std::uint8_t> block) {
    CarLook look;
    if (block.size() < optionsAt) return look;
    look.CarId = LoadLittle<std::uint16_t>(&block[carIdAt]);
    std::array<std::uint32_t, slotCount> items;
    for (std::size_t i = 0; i < items.size(); ++i)
        items[i] = LoadLittle<std::uint32_t>(&block[slotsAt + 4 * i]);
    look.Paint = PaintOf(items[firstPaint]);
    look.Paint2 = PaintOf(items[firstPaint + 1]);
    look.Paint3 = PaintOf(items[firstPaint + 2]);
    look.Earn(items);
    look.CharLevel = CharLevelOf(block);

    for (int slot = 0; slot < slotCount; ++slot) {
        const ItemTables::Item* item = ItemTables::Find(items[static_cast<std::size_t>(slot)]);
        if (!item || items[static_cast<std::size_t>(slot)] == 0 || (item->Value == 0 && IgnoresZero(slot)))
            continue;
        const bool isDecalSlot = slot >= firstDecal && slot < firstPaint;
        if (isDecalSlot && item->Kind == decalKind)
            look.DecalIds[static_cast<std::size_t>(slot - firstDecal)] = item->Value;
        look.Fit(item->Kind, item->Value);
    }

    constexpr std::size_t firstDecalPaint = 60;
    const auto options = OptionsOf(block);
    std::copy_n(options.begin() + firstDecalPaint, look.DecalPaints.size(), look.DecalPaints.begin());

    const std::uint32_t worn = items[phoenixSlot], shown = items[shownSlot];
    if (worn == phoenix && shown != 0 && shown != phoenix) std::erase(look.Effects, phoenixEffect);
    if (shown == phoenix) AddOnce(look.Effects, phoenixEffect);
    return look;
}

CarLook CarLook::FromItems(int carId, std::span<const std::pair<int, std::uint32_t>> items) {
    std::array<std::uint8_t, optionsAt + 4> block{};
    StoreLittle(&block[carIdAt], static_cast<std::uint16_t>(carId));
    for (const auto& [slot, item] : items)
        if (slot >= 0 && slot < slotCount)
            StoreLittle(&block[slotsAt + 4 * static_cast<std::size_t>(slot)], item);
    return FromBlock(block);
}

CarLook CarLook::With(std::span<const std::uint32_t> items) const {
    CarLook look = *this;
    for (const std::uint32_t id : items) {
        const ItemTables::Item* item = ItemTables::Find(id);
        if (!item) continue;
        if (item->Kind == paintKind) look.Paint = CarInfo::PaintById(item->Value);
        if (item->Kind == decalKind) {
            look.DecalIds = {item->Value};
            look.DecalPaints = {};
        }
        look.Fit(item->Kind, item->Value);
    }
    return look;
}

std::unique_ptr<CarBuilder::Prep> CarLook::Prepare(const std::string& folder, int lod, bool points) const {
    return CarBuilder::Prepare(folder, lod, Parts, Wheel, points,
                               std::vector(DecalIds.begin(), DecalIds.end()));
}

CarBuilder::Built CarLook::Build(const std::string& folder, int lod, bool points) const {
    const CarInfo::Paint first = Paint ? *Paint : CarInfo::Of(folder).DefaultPaint();
    std::vector<CarBuilder::ChosenDecal> decals;
    for (std::size_t d = 0; d < DecalIds.size(); ++d) {
        if (DecalIds[d] <= 0) continue;
        CarBuilder::ChosenDecal& decal = decals.emplace_back();
        decal.Id = DecalIds[d];
        for (std::size_t k = 0; k < 3; ++k)
            if (const int item = DecalPaints[3 * d + k]; item != 0)
                if (const auto paint = PaintOf(static_cast<std::uint32_t>(item)))
                    decal.Colours[k] = paint->Color;
    }
    const auto glossOf = [&first](const auto& paint) { return paint ? paint->Gloss : first.Gloss; };
    const auto colourOf = [](const auto& paint) { return paint ? paint->Color : Colour::Black(); };
    CarBuilder::NextDecals = std::move(decals);
    CarBuilder::NextGloss = {glossOf(Paint2), glossOf(Paint3)};
    CarBuilder::NextPoints = points;
    return CarBuilder::Build(folder, first.Color, colourOf(Paint2), lod, first, Parts, Wheel,
                             colourOf(Paint3));
}

std::string CarLook::ToString() const {
    std::vector<std::string> parts;
    for (const auto& [folder, id] : Parts) parts.push_back(fmt::format("[{}, {}]", folder, id));
    const std::string paint = Paint && !Paint->Name.empty() ? Paint->Name : "default";
    std::string text =
        fmt::format("car {}, paint {}, wheel {}, parts {}", CarId, paint, Wheel, fmt::join(parts, ","));
    if (!Legend.empty()) text += fmt::format(", legend {}", fmt::join(Legend, ","));
    if (BoostType != 0) text += fmt::format(", boost type {}", BoostType);
    return text;
}

}  // namespace Velmora::World

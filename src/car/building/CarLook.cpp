#include "car/building/CarLook.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/Bytes.h"
#include "car/tables/ItemTables.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// ---- Kinds of items (ItemTables::Item::Kind)

constexpr int paintKind = 101;
constexpr int wheelKind = 103;
constexpr int decalKind = 115;
constexpr int neonKind = 126;

// Returns the part folder for a kind of item, or null if the kind has none (paints, wheels, neon lights).
const char* PartFolder(int itemKind) {
    switch (itemKind) {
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

// ---- The server's block
//
// It has a slot for each item on the car. Then follow a list of options (their number, and 32 bits for each),
// 49 bytes that are not used here, a text (its length, and 16 bits for each character) and the owner's level.

constexpr std::size_t carIdOffset = 18;
constexpr std::size_t slotsOffset = 20;
constexpr int slotCount = 48;
constexpr std::size_t optionsOffset = slotsOffset + 4 * slotCount;

constexpr int firstDecalSlot = 20;
constexpr int firstPaintSlot = 24;
// In these slots, an item whose value is 0 changes nothing. In others, it stands for the standard part.
constexpr bool IgnoresZero(int slot) { return (slot >= 27 && slot <= 38) || slot == 44; }

// The phoenix is an item with an effect. Another item in shownSlot hides the effect of a phoenix in
// phoenixSlot, and a phoenix in shownSlot has its effect, too.
constexpr std::uint32_t phoenix = 13752;
constexpr int phoenixSlot = 3;
constexpr int shownSlot = 36;
constexpr const char* phoenixEffect = "EffectType_Item_AngelPhoenix";

void AddOnce(std::vector<std::string>& names, const std::string& name) {
    if (std::ranges::find(names, name) == names.end()) names.push_back(name);
}

// Reads a number from the block. Returns nothing if the block does not reach that far.
template <class T> std::optional<T> ReadAt(std::span<const std::uint8_t> block, std::int64_t offset) {
    const auto lastOffset = static_cast<std::int64_t>(block.size()) - static_cast<std::int64_t>(sizeof(T));
    if (offset < 0 || offset > lastOffset) return {};
    return LoadLittle<T>(&block[static_cast<std::size_t>(offset)]);
}

int OwnerLevelIn(std::span<const std::uint8_t> block) {
    constexpr std::int64_t unusedBytes = 49;
    const auto optionCount = ReadAt<std::int32_t>(block, optionsOffset);
    if (!optionCount || *optionCount < 0) return 0;
    const std::int64_t textOffset =
        std::int64_t{optionsOffset} + 4 + std::int64_t{4} * *optionCount + unusedBytes;
    const auto textLength = ReadAt<std::int32_t>(block, textOffset);
    if (!textLength || *textLength < 0) return 0;
    return ReadAt<std::uint16_t>(block, textOffset + 4 + std::int64_t{2} * *textLength).value_or(0);
}

// Unpacks the options: a negative number -n in the block stands for n zeros. Returns only zeros if the block
// ends before the last option.
std::array<int, 144> OptionsIn(std::span<const std::uint8_t> block) {
    std::array<int, 144> options{};
    const int count = ReadAt<std::int32_t>(block, optionsOffset).value_or(0);
    std::int64_t next = 0;
    for (std::int64_t i = 0; i < count && next < std::ssize(options); ++i) {
        const auto number = ReadAt<std::int32_t>(block, std::int64_t{optionsOffset} + 4 + 4 * i);
        if (!number) return {};
        if (*number < 0)
            next -= *number;
        else
            options[static_cast<std::size_t>(next++)] = *number;
    }
    return options;
}

// Returns nothing if the item is not a paint.
std::optional<CarInfo::Paint> PaintOf(std::uint32_t itemId) {
    const ItemTables::Item* item = itemId == 0 ? nullptr : ItemTables::Find(itemId);
    return item && item->Kind == paintKind ? CarInfo::PaintById(item->Value) : std::nullopt;
}

}  // namespace

void CarLook::SetPart(int itemKind, int partId) {
    if (itemKind == neonKind) Neon = partId;
    if (itemKind == wheelKind) Wheel = partId;
    if (const char* folder = PartFolder(itemKind)) Parts[folder] = partId;
}

void CarLook::AddEarnedEffects(std::span<const std::uint32_t> items) {
    const ItemTables::Effects& effects = ItemTables::AllEffects();
    for (const std::uint32_t id : items) {
        if (id == 0) continue;
        if (const auto names = effects.ByItem.find(id); names != effects.ByItem.end())
            for (const std::string& name : names->second) AddOnce(Effects, name);
    }
    // The last item with a boost type counts. If an item is in several slots, only its first slot counts.
    for (auto id = items.begin(); id != items.end(); ++id) {
        const auto boost = effects.BoostByItem.find(*id);
        const bool isFirstSlot = std::find(items.begin(), id, *id) == id;
        if (*id != 0 && boost != effects.BoostByItem.end() && isFirstSlot) BoostType = boost->second;
    }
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
    for (const auto& set : ItemTables::LegendEffectSets())
        if (isEarned(set))
            for (const std::string& name : set.Earned) AddOnce(Legend, name);
}

CarLook CarLook::FromBlock(std::span<const std::uint8_t> block) {
    CarLook look;
    if (block.size() < optionsOffset) return look;
    look.CarId = LoadLittle<std::uint16_t>(&block[carIdOffset]);
    std::array<std::uint32_t, slotCount> items;
    for (std::size_t i = 0; i < items.size(); ++i)
        items[i] = LoadLittle<std::uint32_t>(&block[slotsOffset + 4 * i]);
    look.Paint = PaintOf(items[firstPaintSlot]);
    look.Paint2 = PaintOf(items[firstPaintSlot + 1]);
    look.Paint3 = PaintOf(items[firstPaintSlot + 2]);
    look.AddEarnedEffects(items);
    look.CharLevel = OwnerLevelIn(block);

    for (int slot = 0; slot < slotCount; ++slot) {
        const std::uint32_t itemId = items[static_cast<std::size_t>(slot)];
        const ItemTables::Item* item = ItemTables::Find(itemId);
        if (!item || itemId == 0 || (item->Value == 0 && IgnoresZero(slot))) continue;
        const bool isDecalSlot = slot >= firstDecalSlot && slot < firstPaintSlot;
        if (isDecalSlot && item->Kind == decalKind)
            look.DecalIds[static_cast<std::size_t>(slot - firstDecalSlot)] = item->Value;
        look.SetPart(item->Kind, item->Value);
    }

    constexpr std::size_t firstDecalPaint = 60;  // the index of the first of these paints in the options
    const auto options = OptionsIn(block);
    std::copy_n(options.begin() + firstDecalPaint, look.DecalPaints.size(), look.DecalPaints.begin());

    const std::uint32_t shown = items[shownSlot];
    if (items[phoenixSlot] == phoenix && shown != 0 && shown != phoenix)
        std::erase(look.Effects, phoenixEffect);
    if (shown == phoenix) AddOnce(look.Effects, phoenixEffect);
    return look;
}

CarLook CarLook::FromItems(int carId, std::span<const std::pair<int, std::uint32_t>> items) {
    std::array<std::uint8_t, optionsOffset + 4> block{};
    StoreLittle(&block[carIdOffset], static_cast<std::uint16_t>(carId));
    for (const auto& [slot, item] : items)
        if (slot >= 0 && slot < slotCount)
            StoreLittle(&block[slotsOffset + 4 * static_cast<std::size_t>(slot)], item);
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
        look.SetPart(item->Kind, item->Value);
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
        for (std::size_t k = 0; k < 3; ++k) {
            const auto paint = PaintOf(static_cast<std::uint32_t>(DecalPaints[3 * d + k]));
            if (paint) decal.Colours[k] = paint->Color;
        }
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

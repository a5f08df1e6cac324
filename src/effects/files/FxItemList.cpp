/*
 * Loads the effect list of the game and parses it into shared items and into groups of item names.
 * EffectListText() decodes the file, and Read() goes over the text for presets, items, groups and
 * lamps. The presets must come first, because items and lamps copy their values from them. Presets
 * and items are parsed within ReadOrSkip(), so a bad number costs only the entry that contains it.
 * Names of types become numbers by their place in the tables.
 */
#include "effects/files/FxItemList.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <span>

#include "base/Errors.h"
#include "base/Log.h"
#include "base/Scan.h"
#include "base/Text.h"
#include "data/GameData.h"
#include "effects/files/FxTags.h"

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

std::string EffectListText() {
    if (!GameData::Exists(EffectListPath)) return "";
    const ByteBuffer bytes = GameData::Bytes(EffectListPath);
    // The file consists of UTF-16 units of two bytes. An odd last byte is dropped: 7 bytes give 3
    // units.
    std::u16string text(bytes.size() / 2, u'\0');
    if (!text.empty()) std::memcpy(text.data(), bytes.data(), text.size() * 2);
    return WithoutComments(ToUtf8(text));
}

void ReadOrSkip(std::string_view attributes, const std::function<void()>& read) {
    try {
        // Only invalid data is caught here. Other exceptions reach the caller.
        read();
    } catch (const InvalidDataException& error) {
        static std::atomic<bool> isReported = false;
        // The exchange lets exactly one thread see false. The flag is shared by all callers, so a
        // bad entry in one kind of list also silences later warnings from another.
        if (!isReported.exchange(true))
            Log::Warning(fmt::format("{}: {} in {}", EffectListPath, error.what(), attributes));
    }
}

// Each list type has its own copy: this one is parsed separately from the simpler list in
// EffectGroups.cpp.
const FxItemList& FxItemList::OfGame() { return KnownEffectList<FxItemList>(); }

// The caller shares ownership, so the item stays valid even if a later Read() replaces it in the
// list.
FxItemList::Item FxItemList::Find(std::string_view name) const {
    const auto found = _items.find(name);
    return found == _items.end() ? nullptr : found->second;
}
// The pointer leads into this list and must not outlive it. Reading another group of that name
// changes what it points to.
const std::vector<std::string>* FxItemList::Group(std::string_view name) const {
    const auto found = _groups.find(name);
    return found == _groups.end() ? nullptr : &found->second;
}

// ---- Parsing

namespace {

using Presets = std::map<std::string, FxItem, LessIgnoringCase>;

// The names of the types in the file. The first one of each list has the number 1.
constexpr std::string_view Attaches[] = {"kAttatchWheel0",  "kAttatchWheel0n",   "kAttatchWheel1",
                                         "kAttatchWheel1n", "kAttatchWheel2",    "kAttatchWheel3",
                                         "kAttatchLamp",    "kAttatchPlate",     "kAttatchPort0",
                                         "kAttatchPort1",   "kAttatchHeadLight", "kAttatchRearLight"};
// The order matters, because the number of a type is the sum of its axes: kPosType_XZ is the fifth
// name, and 1 (x) + 4 (z) = 5.
constexpr std::string_view Positions[] = {"kPosType_X",  "kPosType_Y",  "kPosType_XY", "kPosType_Z",
                                          "kPosType_XZ", "kPosType_YZ", "kPosType_XYZ"};
// The empty names hold the places 3, 5 and 6, so that kRotType_Z gets 4 and kRotType_XYZ gets 7.
constexpr std::string_view Rotations[] = {"kRotType_X", "kRotType_Y",  "", "kRotType_Z", "",
                                          "",           "kRotType_XYZ"};
// The first seven numbers are sums of axes as for the positions. The last three names continue
// with 8, 9 and 10.
constexpr std::string_view Scales[] = {"kSclType_X11", "kSclType_1Y1", "kSclType_XY1", "kSclType_11Z",
                                       "kSclType_X1Z", "kSclType_1YZ", "kSclType_XYZ", "kSclType_XXX",
                                       "kSclType_YYY", "kSclType_ZZZ"};

// Returns an empty text if there is no such attribute.
std::string_view Attr(std::string_view attributes, std::string_view name) {
    return AttributeIn(attributes, name).value_or("");
}

// Returns the number of the type that an attribute names, or 0 if it is missing or unknown.
std::uint8_t TypeOf(std::span<const std::string_view> names, std::string_view attributes,
                    std::string_view attribute) {
    const std::string_view type = Attr(attributes, attribute);
    const auto found = std::ranges::find(names, type);
    // The check for an empty type is needed for Rotations: a missing attribute would match its
    // first empty name and give 3, not 0.
    return type.empty() || found == names.end() ? 0 : static_cast<std::uint8_t>(found - names.begin() + 1);
}

// An item with a preset takes everything but its name and file from the preset (PC game: E0EFD).
FxItem ReadItem(std::string_view attributes, std::string_view body, const Presets& presets) {
    FxItem item;
    const auto presetName = AttributeIn(attributes, "preset");
    // An item that names an unknown preset is read like one without a preset.
    const auto preset = presetName ? presets.find(*presetName) : presets.end();
    if (preset != presets.end()) item = preset->second;
    // Name and file are set after the copy, which would otherwise overwrite them with those of the
    // preset.
    item.Name = Attr(attributes, "name");
    item.File = Attr(attributes, "fileName");
    // Any other attributes of the item, and its steps and speed rows, are ignored here.
    if (preset != presets.end()) return item;

    // The order of Attaches must match FxItem::Attach: kAttatchLamp is the seventh name, and Lamp
    // is 7. A missing or unknown part gives 0, which is Body.
    item.AttachedTo = TypeOf(Attaches, attributes, "attatchType");
    item.PositionType = TypeOf(Positions, attributes, "posType");
    item.RotationType = TypeOf(Rotations, attributes, "rotType");
    item.ScaleType = TypeOf(Scales, attributes, "sclType");
    item.Repeats = Attr(attributes, "loop") == "true";
    // The default is the opposite of that for "loop": an item is placed in each frame unless the
    // file says exactly "false".
    item.IsPlacedEachFrame = Attr(attributes, "updatePRS") != "false";
    // Without exactly three numbers the offset keeps its default.
    if (const auto offset = Words(Attr(attributes, "posOffset")); offset.size() == 3)
        item.Offset = {ToNumberOrThrow<float>(offset[0]), ToNumberOrThrow<float>(offset[1]),
                       ToNumberOrThrow<float>(offset[2])};

    Elements steps(body, "seq");
    Elements rows(body, "val");
    while (const auto step = steps.Next()) {
        // A step without "next" is the last one, so it gets End and not the index of the step
        // below it.
        const auto next = AttributeIn(*step, "next");
        item.Steps.push_back({std::string(Attr(*step, "fileName")),
                              next ? ToNumberOrThrow<unsigned>(*next) : FxItem::End,
                              Attr(*step, "loop") == "true"});
    }
    while (const auto row = rows.Next()) {
        const auto v = Words(Attr(*row, "v"));
        // A colour must have all four parts, or its row is skipped. A missing speed counts as 0.
        if (v.size() != 4) continue;
        item.SpeedRows.push_back({ToNumberOrThrow<float>(AttributeIn(*row, "s").value_or("0")),
                                  {ToNumberOrThrow<float>(v[0]), ToNumberOrThrow<float>(v[1]),
                                   ToNumberOrThrow<float>(v[2]), ToNumberOrThrow<float>(v[3])}});
    }
    return item;
}

}  // namespace

void FxItemList::Read(std::string_view text) {
    Presets presets;
    Elements presetTags(text, "preset");
    while (const auto attributes = presetTags.Next())
        ReadOrSkip(*attributes, [&] {
            // Presets are read with an empty body and no other presets. They therefore have no
            // steps or speed rows, and cannot build on each other.
            FxItem preset = ReadItem(*attributes, "", {});
            presets.insert_or_assign(preset.Name, std::move(preset));
        });

    Elements items(text, "effectItem");
    while (const auto attributes = items.Next())
        if (const auto body = items.Body(); body && AttributeIn(*attributes, "name"))
            ReadOrSkip(*attributes, [&] {
                // The item is parsed completely before it is stored, so a bad number leaves no
                // half-read item in the list.
                auto item = std::make_shared<FxItem>(ReadItem(*attributes, *body, presets));
                // Among items of the same name, the last one that can be read wins.
                _items.insert_or_assign(item->Name, item);
            });

    Elements groups(text, "effectGroup");
    while (const auto attributes = groups.Next()) {
        const auto name = AttributeIn(*attributes, "name", Match::Ending);
        const auto body = name ? groups.Body() : std::nullopt;
        if (!body) continue;
        std::vector<std::string> names;
        Elements members(*body, "item", true);
        // The names are not checked against the items, so Find() can return null for a member of a
        // group. Repeated names are kept.
        while (const auto member = members.Next())
            if (const auto known = AttributeIn(*member, "name", Match::EndingInAnyCase))
                names.emplace_back(*known);
        _groups.insert_or_assign(std::string(*name), std::move(names));
    }

    // Adds an item and a group of the same name for each lamp that a car can be equipped with. The item gets
    // its values from the preset "equipLamp".
    const auto lamp = presets.find("equipLamp");
    Elements lamps(text, "equipffect", true);
    while (const auto attributes = lamps.Next()) {
        const auto part = AttributeIn(*attributes, "partName");
        const auto file = AttributeIn(*attributes, "fileName");
        // Without the preset "equipLamp" no lamp is added at all.
        if (!part || !file || lamp == presets.end()) continue;
        auto item = std::make_shared<FxItem>(lamp->second);
        // A part named "12" gives the item "Equip_Lamp_12".
        item->Name = "Equip_Lamp_" + std::string(*part);
        item->File = *file;
        // Lamps follow the car even if the preset turns this off.
        item->IsPlacedEachFrame = true;
        item->SpeedRows.clear();
        item->Steps.clear();
        _items.insert_or_assign(item->Name, item);
        // The group has the lamp as its only member, so the same name works in Find() and in
        // Group(). As lamps come last, they replace items and groups of that name.
        _groups.insert_or_assign(item->Name, std::vector{item->Name});
    }
}

}  // namespace Velmora::World::FxPcSys

// The list of the effects that cars can have: which file each one shows, on which part of the car, and what
// follows it.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/Forever.h"
#include "base/ReadOnce.h"
#include "base/Text.h"
#include "platform/core/Math.h"

namespace Velmora::World::FxPcSys {

// "(PC game: 10)" gives the offset of a field in the PC program's object.
struct FxItem {
    // The parts of a car that can carry an effect. Only effects on Wheel0 and Wheel1 roll with the wheel.
    // Effects on Plate, HeadLight and RearLight stay at the origin of the world.
    enum Attach : std::uint8_t {
        Body,
        Wheel0,
        Wheel0Still,
        Wheel1,
        Wheel1Still,
        Wheel2,
        Wheel3,
        Lamp,
        Plate,
        Port0,  // an exhaust pipe
        Port1,
        HeadLight,
        RearLight
    };

    std::string Name;
    std::string File;                // the effect that it shows (PC game: 30)
    std::uint8_t AttachedTo = Body;  // the part of the car that carries it (PC game: 10)
    bool Repeats = false;            // if set, the effect does not end by itself (PC game: 11)
    bool IsPlacedEachFrame = true;   // if not, the effect stays where it started (PC game: 20)
    // The axes along which the size of the car moves the effect: the sum of 1 (x), 2 (y) and 4 (z)
    // (PC game: 21).
    std::uint8_t PositionType = 0;
    // How effects on the body or at an anchor are turned. 0: not at all, 4: to the heading of the car or
    // anchor, others: exactly like the car or anchor (PC game: 22).
    int RotationType = 0;
    std::uint8_t ScaleType = 0;  // how the size of the car scales the effect: see ScaleFor (PC game: 23)
    Platform::Vec3 Offset;       // right, forward, up (PC game: 24)

    struct SpeedRow {
        float Kmh;
        Platform::Colour Tint;
    };
    // The colour of the effect's wind nodes by the speed of the car. The file must list the speeds in
    // ascending order (PC game: 14).
    std::vector<SpeedRow> SpeedRows;

    static constexpr std::uint32_t End = 0xFFFFFFFF;
    struct Step {
        std::string File;
        std::uint32_t Next = End;  // the index of the following step
        bool Repeats = false;
    };
    // The files that follow. After the item's own file comes the second step, not the first (PC game: 34).
    std::vector<Step> Steps;
};

// All items and groups of one list. Their names are case-insensitive.
class FxItemList {
  public:
    using Item = std::shared_ptr<const FxItem>;

    // Returns the list of the game data, which is empty if there is no file. Any thread may call this
    // (PC game: Load5E2201).
    static const FxItemList& OfGame();

    // Parses the text of a list, and adds its items and groups.
    void Read(std::string_view text);

    // Returns null if there is no such item.
    Item Find(std::string_view name) const;
    // Returns the names of a group's items, or null if there is no such group.
    const std::vector<std::string>* Group(std::string_view name) const;
    const std::map<std::string, Item, LessIgnoringCase>& All() const { return _items; }

  private:
    std::map<std::string, Item, LessIgnoringCase> _items;  // by name (PC game: 2C)
    // By the name of a group, the names of its items (PC game: 44).
    std::map<std::string, std::vector<std::string>, LessIgnoringCase> _groups;
};

constexpr const char* EffectListPath = "effect/relement/relementeffect.xml";
// Returns the text of the game's list without its comments, or an empty text if there is no file.
std::string EffectListText();
// Returns the game's list as an object of type List, whose function Read parses the text. The list is read
// once and then kept. Any thread may call this.
template <class List> const List& KnownEffectList() {
    static auto& lists = Forever<ReadOnce<List>>();
    return lists.Get(EffectListPath, [] {
        List list;
        list.Read(EffectListText());
        return list;
    });
}
// Calls read(), which parses an item of the list or a part of it. If something is not a number, read()
// throws, and its remaining work is skipped; the first time, that is logged with the item's attributes.
void ReadOrSkip(std::string_view attributes, const std::function<void()>& read);

}  // namespace Velmora::World::FxPcSys

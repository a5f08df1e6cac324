// The effects that cars can have: which archive each shows, where on the car, and what follows it.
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

struct FxItem {
    enum Attach : std::uint8_t {
        Body,
        Wheel0,  // the first two also without rolling
        Wheel0Still,
        Wheel1,
        Wheel1Still,
        Wheel2,
        Wheel3,
        Lamp,
        Plate,
        Port0,
        Port1,
        HeadLight,
        RearLight
    };

    std::string Name, File30;
    std::uint8_t Attach10 = Body;
    bool Loop11 = false;
    bool UpdatePrs20 = true;  // placed in every frame, else once
    std::uint8_t Pos21 = 0;   // axes along which it moves with the car's size: 1 x, 2 y, 4 z
    int Rot22 = 0;            // 0 the world's axes, 4 the car's heading, others all of its rotation
    std::uint8_t Scl23 = 0;   // how it grows with the car
    Platform::Vec3 Off24;     // right, forward, up

    struct SpeedRow {
        float Kmh;
        Platform::Colour Tint;
    };
    std::vector<SpeedRow> Speed14;  // by rising speed

    static constexpr std::uint32_t End = 0xFFFFFFFF;
    struct Step {
        std::string File;
        std::uint32_t Next = End;  // step after this one
        bool Loop = false;
    };
    std::vector<Step> Seq34;  // the second one follows the item's own file
};

// Found in any case of letters.
class FxItemList {
  public:
    using Item = std::shared_ptr<const FxItem>;

    // The game's, read at the first call; empty without a file. Any thread may ask.
    static const FxItemList& Load5E2201();

    void Read(std::string_view text);

    Item Find(std::string_view name) const;  // or none
    // Names of a group's items; none for an unknown group.
    const std::vector<std::string>* Group(std::string_view name) const;
    const std::map<std::string, Item, LessIgnoringCase>& All() const { return _2C; }

  private:
    std::map<std::string, Item, LessIgnoringCase> _2C;
    std::map<std::string, std::vector<std::string>, LessIgnoringCase> _44;
};

constexpr const char* EffectListPath = "effect/relement/relementeffect.xml";
// The text of the game's list without its comments; empty without a file.
std::string EffectListText();
// What a kind of list reads from it, kept for good. Any thread may ask.
template <class List> const List& KnownEffectList() {
    static auto& lists = Forever<ReadOnce<List>>();
    return lists.Get(EffectListPath, [] {
        List list;
        list.Read(EffectListText());
        return list;
    });
}
// Calls read(), which takes one effect of the list. One with a number that is none is left out; the log tells
// of the first.
void ReadEffect(std::string_view attributes, const std::function<void()>& read);

}  // namespace Velmora::World::FxPcSys

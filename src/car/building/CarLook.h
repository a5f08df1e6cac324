// The appearance of a car, as the server describes it by the items on the car. Any thread may create a
// CarLook. The first one is better created on a worker thread, because it reads tables from the disk. Prepare
// and Build may only be called on the main thread.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "car/building/CarBuilder.h"

namespace Velmora::World {

class CarLook {
  public:
    int CarId = 0;
    // Without a value, Paint is the car model's default paint, and the others are black.
    std::optional<CarInfo::Paint> Paint, Paint2, Paint3;
    std::map<std::string, int> Parts;  // part ids by part folder, such as "hood"
    int Wheel = 0, Neon = 0;           // ids; 0 means the standard wheel and no neon light
    int CharLevel = 0;                 // the level of the car's owner, or 0 if it is unknown
    // What the items earn, alone or as a set: a type of boost (0 for none), and the names of effects. Legend
    // has the effects of the sets in car_legend.txt. Effects has those in car_effects.txt, except the legend
    // effects of its sets.
    int BoostType = 0;
    std::vector<std::string> Legend, Effects;
    std::array<int, 4> DecalIds{};      // 0 means no decal
    std::array<int, 12> DecalPaints{};  // item ids of paints, three for each decal; 0 means its own paint

    // Reads the block of bytes in which the server describes a car. A block that is too short gives an empty
    // look.
    static CarLook FromBlock(std::span<const std::uint8_t> block);
    // `items` are pairs of a slot and the id of the item in it.
    static CarLook FromItems(int carId, std::span<const std::pair<int, std::uint32_t>> items);
    // Returns a copy with these items added, for example to show what a part in a shop would look like.
    // Legend, Effects and BoostType stay as they are.
    CarLook With(std::span<const std::uint32_t> items) const;

    // Like CarBuilder::Prepare and Build, for a car with this appearance. `points` adds exhaust pipes, lamps
    // and the driver (CarBuilder::NextPoints).
    std::unique_ptr<CarBuilder::Prep> Prepare(const std::string& folder, int lod, bool points = false) const;
    CarBuilder::Built Build(const std::string& folder, int lod, bool points = false) const;
    std::string ToString() const;

  private:
    // Sets the part, wheel or neon light that belongs to an item. Ignores items of other kinds.
    void SetPart(int itemKind, int partId);
    // Sets Effects, Legend and BoostType. `items` has the item of each slot, 0 for an empty one.
    void AddEarnedEffects(std::span<const std::uint32_t> items);
};

}  // namespace Velmora::World

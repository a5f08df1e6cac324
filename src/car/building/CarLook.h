// How a car looks, as the server describes it by the items that are fitted to it. Any thread may make one,
// the first best not in a frame, since it reads tables; the main thread alone builds.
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
    std::optional<CarInfo::Paint> Paint, Paint2, Paint3;  // none: the model's usual one
    std::map<std::string, int> Parts;                     // by the model's part folders
    int Wheel = 0, Neon = 0, CharLevel = 0, BoostType = 0;
    std::vector<std::string> Legend, Effects;  // earned by items, each once
    std::array<int, 4> DecalIds{};
    std::array<int, 12> DecalPaints{};  // items, three for each decal

    // An empty look for a block that is too short.
    static CarLook FromBlock(std::span<const std::uint8_t> block);
    // By slot and item.
    static CarLook FromItems(int carId, std::span<const std::pair<int, std::uint32_t>> items);
    // This one with further items fitted.
    CarLook With(std::span<const std::uint32_t> items) const;

    // As CarBuilder's; with all of its decals.
    std::unique_ptr<CarBuilder::Prep> Prepare(const std::string& folder, int lod, bool points = false) const;
    CarBuilder::Built Build(const std::string& folder, int lod, bool points = false) const;
    std::string ToString() const;

  private:
    void Fit(int kind, int value);
    void Earn(std::span<const std::uint32_t> items);
};

}  // namespace Velmora::World

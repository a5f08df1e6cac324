// Bubbles that slow cars blow from their lamps.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "effects/IFxCar.h"
#include "effects/cars/FxHandle.h"
#include "effects/drawing/FxQuads.h"
#include "effects/drawing/FxRenderer.h"

namespace Velmora::World::FxPcSys {

// Places and velocities are in game space, times in milliseconds of the effect clock. For the main thread.
class FxBubble {
  public:
    struct Gen : FxHandle {
        bool OnC = false;
        Drive::KnownCar Car;
        Platform::Vec3 P10, V1C;  // where, and how fast
        int N28 = 7;              // bubbles at a time
        int Alive2C = 0;
        float Limit30 = 100;  // km/h of the car, from which on it blows none
        float Wind34 = 10, Rand38 = 1;
        int Dur40 = 800, Dur44 = 2000;     // lives
        float Scl4C = 0.2f, Scl50 = 0.4f;  // half sizes
    };
    // With the values of the game data.
    static std::shared_ptr<Gen> NewGen();

    std::vector<std::shared_ptr<Gen>> Gens40;

    void F5C2DD0(std::uint32_t now, const FxCam& cam);
    void Draw(FxRenderer& renderer);

    struct Item {
        Platform::Vec3 PC, V18;
        float S30 = 0;                   // half size
        std::uint8_t F34 = 0;            // picture 0 to 2, and 3 once it bursts
        std::uint32_t T3C = 0, L40 = 0;  // birth and life
        std::shared_ptr<Gen> G44;
    };
    const std::vector<Item>& Live() const { return _34; }

    static constexpr std::size_t Max24 = 1024;
    static constexpr const char* Texture = "bubble_source";

  private:
    Platform::Vec3 Wind(std::uint32_t now);
    void Spawn(std::uint32_t now, const std::shared_ptr<Gen>& gen);

    std::vector<Item> _34;
    std::uint32_t _30 = 0;              // last step
    std::uint32_t _84 = 0, _88 = 0;     // when the wind last changed, and how long it takes
    std::array<Platform::Vec3, 2> _64;  // the wind before and from then on
    FxQuads _quads{"FxPc bubble"};
};

}  // namespace Velmora::World::FxPcSys

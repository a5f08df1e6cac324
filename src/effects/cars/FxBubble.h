// The bubbles that slow cars blow from their lamps. One object holds those of all cars.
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

// Positions and velocities are in game space, times in milliseconds on the effect clock. Main thread only.
// "(PC game: 10)" gives the offset of a field in the PC program's object.
class FxBubble {
  public:
    // A lamp that blows bubbles.
    struct Emitter : FxHandle {
        bool IsOn = false;  // whether it creates bubbles (PC game: 0C)
        Drive::KnownCar Car;
        Platform::Vec3 Position;  // (PC game: 10)
        Platform::Vec3 Velocity;  // new bubbles are 3.5 times as fast (PC game: 1C)
        int BubbleCount = 7;      // the number of live bubbles to maintain (PC game: 28)
        int LiveBubbles = 0;      // the number of its bubbles now (PC game: 2C)
        float SpeedLimit = 100;   // from this speed of the car on, in km/h, it blows no bubbles (PC game: 30)
        float WindFactor = 10;    // how much the wind moves its bubbles (PC game: 34)
        float DriftFactor = 1;    // how much bubbles drift aside at random (PC game: 38)
        int ShortestLife = 800;   // the shortest life of a bubble that is created alone (PC game: 40)
        int LongestLife = 2000;   // the longest life of a bubble (PC game: 44)
        float SmallestRadius = 0.2f;  // (PC game: 4C)
        float LargestRadius = 0.4f;   // (PC game: 50)
    };
    // Returns an emitter with the settings of the game data. The caller adds it to Emitters.
    static std::shared_ptr<Emitter> NewEmitter();

    // The emitters that game logics have requested (PC game: 40).
    std::vector<std::shared_ptr<Emitter>> Emitters;

    // Creates, moves and removes bubbles. Call it once per frame, before Draw (PC game: F5C2DD0).
    void Update(std::uint32_t now, const FxCam& camera);
    void Draw(FxRenderer& renderer);

    static constexpr const char* TextureName = "bubble_source";

  private:
    struct Bubble {
        Platform::Vec3 Position;   // the bubble's centre (PC game: 0C)
        Platform::Vec3 Velocity;   // (PC game: 18)
        float Radius = 0;          // (PC game: 30)
        std::uint8_t Image = 0;    // the index of the image in the texture: 3 when it bursts (PC game: 34)
        std::uint32_t BornAt = 0;  // (PC game: 3C)
        std::uint32_t Life = 0;    // (PC game: 40)
        std::shared_ptr<Emitter> CreatedBy;  // the emitter whose LiveBubbles includes it (PC game: 44)
    };

    Platform::Vec3 UpdateWind(std::uint32_t now);
    void AddMissingBubbles(std::uint32_t now, const std::shared_ptr<Emitter>& emitter);

    std::vector<Bubble> _bubbles;          // the bubbles of all emitters (PC game: 34)
    std::uint32_t _updatedAt = 0;          // (PC game: 30)
    std::array<Platform::Vec3, 2> _winds;  // the previous wind, and the one that replaces it (PC game: 64)
    std::uint32_t _windChangedAt = 0;      // when the new wind began (PC game: 84)
    std::uint32_t _windChangeTime = 0;     // how long the change to the new wind takes (PC game: 88)
    FxQuads _quads{"FxPc bubble"};
};

}  // namespace Velmora::World::FxPcSys

// Particles of one emitter: born by its schedule, moved, sized and coloured over their life, and sorted for
// the renderer.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "effects/FxMath.h"
#include "formats/effects/FxDefs.h"

namespace Velmora::World::FxPcSys {

// Times are milliseconds of the layer's clock, all places in game space.
struct FxP {
    using Vec3 = Platform::Vec3;

    std::uint32_t p0, p1, p2;  // birth, death, last update
    float p3;                  // distance in front of the camera
    Vec3 p4;                   // where it is
    Vec3 p7;                   // where it was born; where it was last, when it homes in the world
    float pA, pB, pC, pD;      // width and height, now and at first
    Vec3 pE, p11;              // velocity, now and at first
    float p14, p15, p16;       // angle now and at first, radians, and its change per second
    std::uint32_t p17;         // colour, 0xAARRGGBB
    float p1A, p1B;            // where it starts in its texture's slices, and how fast it runs through them
    Vec3 p1C, p1F, p22;        // the emitter's axes, of length 1
};

// For the main thread. The definition must outlive it.
class FxEmitter {
  public:
    explicit FxEmitter(const FxEmitterDef& def) : D(&def) {}
    FxEmitter(FxEmitter&&) = default;
    ~FxEmitter() { E0EA46(); }

    const FxEmitterDef* D;

    std::size_t LiveCount() const { return _live.size(); }
    std::uint32_t Emitted() const { return _emitted; }
    std::uint32_t Next() const { return _next; }
    const std::vector<std::unique_ptr<FxP>>& Live() const { return _live; }  // by their deaths
    const std::vector<const FxP*>& Drawn() const { return _drawn; }          // the farthest first

    // Starts anew, without particles.
    void E0EA46();
    // Emits what is due at a time. The matrix is that of the layer, the scale its own x scale; particles stay
    // where they are in the world when both the layer and the emitter want it.
    void E1243A(std::uint32_t t, bool world, const Mat34& m, float scale);
    // Moves all particles to a time, and sorts out what the camera sees of them.
    void E1086F(std::uint32_t t, bool world, const Mat34& m, float scale, const Mat34& view);

    // The emission that follows one at a time.
    std::uint32_t E0EA09(std::uint32_t t) const;
    // Three random numbers from 0 to 1, spread evenly if the emitter says so.
    Platform::Vec3 E0EA7B();

    // More than a frame can show. What is born beyond them only counts.
    static constexpr std::size_t MostLive = 8192;

  private:
    struct Born {
        Platform::Vec3 Place, Direction;
    };
    std::unique_ptr<FxP> E0ED56(std::uint32_t t);
    Born InShape();
    int Points() const;
    int NextPoint();
    void SkipPoints(std::uint32_t births);
    void DropDead(std::uint32_t t);
    Platform::Vec3 Velocity(const Platform::Vec3& direction) const;
    std::size_t Emit(std::uint32_t t, bool world, const Mat34& m, float scale);  // gives the births
    void Sizes(FxP& p, std::uint32_t life) const;
    void AlignAngle(FxP& p, const Platform::Vec3& v) const;

    static std::vector<std::unique_ptr<FxP>>& Pool();

    std::uint32_t _next = 0, _emitted = 0;
    std::vector<std::unique_ptr<FxP>> _live;
    std::vector<const FxP*> _drawn;
    std::uint64_t _used = 0;  // cells of the even spread
    // How many of these are free, and also which point comes next of a ring, lattice or grid: so rings with
    // both stand still, as on the PC.
    std::uint8_t _170 = 0;
};

}  // namespace Velmora::World::FxPcSys

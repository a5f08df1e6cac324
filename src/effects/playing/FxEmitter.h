// Creates and moves the particles of one emitter in the newer effects, and sorts them for the renderer.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "effects/FxMath.h"
#include "formats/effects/FxDefs.h"

namespace Velmora::World::FxPcSys {

// Times are milliseconds on the clock of the particle layer; all coordinates are in game space. Main thread
// only. The definition must outlive the emitter. "(PC game: 12C)" gives the offset of a field in the PC
// program's object, "(PC game: p7)" the index of a field in its particle, in words of 4 bytes.
class FxEmitter {
  public:
    explicit FxEmitter(const FxEmitterDef& definition) : Definition(&definition) {}
    FxEmitter(FxEmitter&&) = default;
    ~FxEmitter() { Reset(); }

    const FxEmitterDef* Definition;

    struct Particle {
        using Vec3 = Platform::Vec3;

        std::uint32_t BornAt, DiesAt, UpdatedAt;  // on the clock of the layer (PC game: p0, p1, p2)
        float Depth;                              // distance in front of the camera (PC game: p3)
        Vec3 Position;                            // in the world (PC game: p4)
        // Where the particle was born: in the world if it stays there, else in the space of the layer.
        // Particles that stay in the world and fly towards the node (IsHoming) store their last position here
        // (PC game: p7).
        Vec3 BirthPosition;
        float Width, Height;            // as of the last update (PC game: pA, pB)
        float BaseWidth, BaseHeight;    // before the keys change them (PC game: pC, pD)
        Vec3 Velocity, BirthVelocity;   // units per second (PC game: pE, p11)
        float Angle, BirthAngle, Spin;  // radians, and radians per second (PC game: p14, p15, p16)
        std::uint32_t Colour;           // 0xAARRGGBB (PC game: p17)
        float SliceStart, SliceSpeed;   // the slice at birth, and its change until death (PC game: p1A, p1B)
        Vec3 AxisX, AxisY, AxisZ;       // the layer's axes, with a length of 1 (PC game: p1C, p1F, p22)
    };
    const std::vector<std::unique_ptr<Particle>>& Particles() const { return _particles; }
    // The particles in front of the camera, up to a distance of 1000, the farthest first.
    const std::vector<const Particle*>& Drawn() const { return _drawn; }

    std::size_t LiveCount() const { return _particles.size(); }
    std::uint32_t Emissions() const { return _emissions; }  // the number of emissions so far
    // The time of the next emission.
    std::uint32_t NextEmission() const { return _nextEmission; }

    // Removes all particles and starts the schedule again at 0 (PC game: E0EA46).
    void Reset();
    // Creates the particles that are due up to `time`. `toWorld` is the matrix of the layer, `scale` its x
    // scale. Particles stay in the world, instead of moving with the layer, if both layer and emitter want it
    // (PC game: E1243A).
    void Emit(std::uint32_t time, bool layerStaysInWorld, const Mat34& toWorld, float scale);
    // Removes dead particles, moves the others, and updates the list Drawn() (PC game: E1086F).
    void Update(std::uint32_t time, bool layerStaysInWorld, const Mat34& toWorld, float scale,
                const Mat34& view);

    // Returns three random numbers from 0 to 1. If the emitter spreads evenly, 64 successive results fall
    // into the 64 cells of a 4 x 4 x 4 grid, one into each (PC game: E0EA7B).
    Platform::Vec3 ThreeRandoms();

    // The most live particles of an emitter, more than a frame can show. Further ones are not created, but
    // their emissions count.
    static constexpr std::size_t MostParticles = 8192;

  private:
    struct Start {
        Platform::Vec3 Position, Direction;
    };

    // Returns the time of the emission after one at `time` (PC game: E0EA09).
    std::uint32_t NextEmissionAfter(std::uint32_t time) const;
    // Creates the particles of one emission. Returns their number, including those that are already dead.
    std::size_t EmitOnce(std::uint32_t time, bool staysInWorld, const Mat34& toWorld, float scale);
    // Creates a particle in the space of the layer, with random values (PC game: E0ED56).
    std::unique_ptr<Particle> NewParticle(std::uint32_t bornAt);
    // Returns where the next particle starts, and the direction in which it flies if FliesOutwards is set.
    Start StartInShape();
    Platform::Vec3 RandomVelocity(const Platform::Vec3& outwards) const;

    // Rings, lattices and grids place their particles on a fixed number of points, one after the other.
    int PointCount() const;
    int NextPoint();
    // Skips the points of this many particles, which are not created.
    void SkipPoints(std::uint32_t count);

    void RemoveDead(std::uint32_t time);
    // Sets width and height for an age in thousandths of the life.
    void UpdateSize(Particle& particle, std::uint32_t age) const;
    // Turns a particle to where it flies on the screen. The velocity is in the axes of the camera.
    void TurnToFlight(Particle& particle, const Platform::Vec3& velocity) const;

    // Removed particles, which all emitters use again to save allocations.
    static std::vector<std::unique_ptr<Particle>>& Pool();

    std::uint32_t _nextEmission = 0;                    // see NextEmission() (PC game: 12C)
    std::uint32_t _emissions = 0;                       // see Emissions() (PC game: 130)
    std::vector<std::unique_ptr<Particle>> _particles;  // by time of death (PC game: 134)
    std::vector<const Particle*> _drawn;                // see Drawn() (PC game: 15C)
    std::uint64_t _usedCells = 0;  // one bit for each cell of ThreeRandoms (PC game: 168, 16C)
    // The number of unused cells, and also the index of the next point. As in the PC game, an emitter that
    // needs both does not go from point to point (PC game: 170).
    std::uint8_t _cellsLeftOrNextPoint = 0;
};

}  // namespace Velmora::World::FxPcSys

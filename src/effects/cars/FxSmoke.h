// The smoke of one car: from its rear tyres when it drifts, or black smoke from its exhaust pipes.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "effects/IFxCar.h"
#include "effects/cars/FxHandle.h"
#include "effects/drawing/FxQuads.h"
#include "effects/drawing/FxRenderer.h"

namespace Velmora::World::FxPcSys {

using CarRef = std::shared_ptr<Drive::IFxCar>;
// Returns the scene object of an exhaust pipe by its number from 0, or null if the car has no such pipe. The
// function itself may be empty.
using PortLookup = std::function<Drive::IFxCar::Place(int port)>;

// Positions and velocities of particles are in the car's axes (right, forward, up), so the particles move
// with the car. "(PC game: 70)" gives the offset of a field in the PC program's object, "(PC game: p11)" the
// index of a field in its particle, in words of 4 bytes. Main thread only.
class FxSmoke : public FxHandle {
  public:
    enum class Kind { Drift = 8, BlackExhaust = 9 };  // the numbers of the PC game
    static const char* TextureName(Kind kind) {
        return kind == Kind::Drift ? "driftsmoke" : "driftsmokeblack";
    }

    // Smoke from the tyres.
    explicit FxSmoke(const CarRef& car) : Car(car), Id(Kind::Drift) {}
    // Black smoke from the exhaust pipes.
    FxSmoke(const CarRef& car, PortLookup findPipe)
        : Car(car), Id(Kind::BlackExhaust), _findPipe(std::move(findPipe)) {}

    const Drive::KnownCar Car;
    const Kind Id;

    // Switches the smoke on or off. `thinness` goes from 0, the thickest smoke, to 2.
    void Set(bool isOn, int thinness);
    // Creates, moves and removes particles. Call it once per frame, before Draw (PC game: F5C86F2).
    void Update(std::uint32_t now, const FxCam& camera);
    void Draw(FxRenderer& renderer);
    // Frees the mesh and the function that finds the pipes. Call it when the car is gone: that function may
    // own the car, and the car this smoke, so that otherwise neither would ever be freed.
    void Release();

    struct Particle {
        Platform::Vec3 Position;   // in the car's axes (PC game: p11)
        Platform::Vec3 Velocity;   // units per second (PC game: p9)
        std::uint32_t BornAt = 0;  // milliseconds on the effect clock (PC game: p7)
        float BaseSize = 0;        // half an edge at an age of one second (PC game: pD)
        float Age = 0;             // seconds, as of the last update (PC game: p10)
        std::size_t EmitterIndex = 0;
    };
    const std::vector<Particle>& Particles() const { return _particles; }

    static constexpr std::size_t MostParticles = 1024;  // (PC game: 28)

  private:
    enum class State { Off, Starting, FadingIn, On, FadingOut };
    // A rear wheel or an exhaust pipe. Times are milliseconds on the effect clock.
    struct Emitter {
        State CurrentState = State::Off;      // whether it emits particles (PC game: 70)
        std::uint32_t StateSince = 0;         // when the current state began (PC game: 74)
        std::uint32_t LastEmission = NotYet;  // when it last created particles (PC game: 28)
        Platform::Vec3 Position;              // in the car's axes (PC game: 10)
        Platform::Vec3 Velocity{0, 1, 1};  // velocity of new particles, before random changes (PC game: 1C)
        Platform::Vec3 WorldPosition;      // in game space (PC game: 50)
        Platform::Vec3 Headwind;  // 1/16 of the acceleration that driving gives to particles (PC game: 64)
        float BaseSize = 1.2f;    // Particle::BaseSize, before random changes (PC game: 5C)
    };
    // The position and the axes of the car's model in game space.
    struct CarPose {
        Platform::Vec3 Right, Forward, Up, Position;
        // Converts a direction from the car's axes to game space.
        Platform::Vec3 ToGame(const Platform::Vec3& v) const {
            return Right * v.X + Forward * v.Y + Up * v.Z;
        }
        // Converts a direction from game space to the car's axes.
        Platform::Vec3 ToCar(const Platform::Vec3& v) const {
            return {Dot(v, Right), Dot(v, Forward), Dot(v, Up)};
        }
    };
    static constexpr std::uint32_t NotYet = 0xFFFFFFFF;

    // Milliseconds from one particle of an emitter to the next (PC game: 3C).
    std::uint32_t EmissionInterval() const;
    void FindGround(const Drive::IFxCar& car, const Platform::Vec3& up);
    // Set _emitters and _emitterCount.
    void PutEmittersAtPipes(const CarPose& pose);
    void PutEmittersAtRearWheels(const Drive::IFxCar& car, const CarPose& pose);
    void UpdateEmitterStates(std::uint32_t now, bool isOn);
    // Switches an emitter on (PC game: CA952).
    static void SwitchOn(std::uint32_t now, Emitter& emitter);
    // Switches an emitter off (PC game: CA9F2).
    static void SwitchOff(std::uint32_t now, Emitter& emitter);
    // Changes the state of an emitter when its time is over.
    static void AdvanceState(std::uint32_t now, Emitter& emitter);
    void EmitParticles(std::uint32_t now, const FxCam& camera);
    Particle NewParticle(std::size_t emitterIndex) const;
    // Moves all particles, and builds the mesh without those that are behind the camera or too close to it.
    void MoveParticles(std::uint32_t now, const CarPose& pose, const FxCam& camera);

    PortLookup _findPipe;
    std::array<Emitter, 4> _emitters;
    std::size_t _emitterCount = 0;
    std::vector<Particle> _particles;  // the particles of all emitters (PC game: 6C)
    bool _isWanted = false;            // the caller switched the smoke on (PC game: 1DC)
    // True from switching on until the first emitter has faded out. Until then, switching on again does
    // nothing (PC game: 1DE).
    bool _areEmittersOn = false;
    int _thinness = 0;
    Platform::Vec4 _ground = FxRenderer::NoGround;  // the plane below the car
    FxQuads _quads{"FxPc smoke"};
};

}  // namespace Velmora::World::FxPcSys

// Smoke of one car: from the tyres of a drift, or black from its exhaust.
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
using PortLookup = std::function<Drive::IFxCar::Place(int port)>;  // may find none, or be none

// Particles live in the car's frame (right, forward, up), and so go with it. For the main thread.
class FxSmoke : public FxHandle {
  public:
    enum class Kind { Drift = 8, BlackExhaust = 9 };
    static const char* Texture(Kind kind) { return kind == Kind::Drift ? "driftsmoke" : "driftsmokeblack"; }

    explicit FxSmoke(const CarRef& car) : Car(car), Id(Kind::Drift) {}
    FxSmoke(const CarRef& car, PortLookup port) : Car(car), Id(Kind::BlackExhaust), _port(std::move(port)) {}

    const Drive::KnownCar Car;
    const Kind Id;

    // The level goes from 0, the thickest, to 2.
    void Set(bool on, int level);
    std::uint32_t Int3C() const;  // ms from one particle of a source to the next

    void F5C86F2(std::uint32_t now, const FxCam& cam);
    void Draw(FxRenderer& renderer);
    // For good: its lookup of ports may keep the car that keeps this.
    void Release() { _quads.Release(), _port = nullptr; }

    struct P {
        Platform::Vec3 p11, p9;  // where, and how fast
        std::uint32_t p7 = 0;    // birth
        float pD = 0;            // size at first
        float p10 = 0;           // seconds old at the last step
        std::size_t Source = 0;
    };
    const std::vector<P>& Live() const { return _6C; }

    static constexpr std::size_t Max28 = 1024;

  private:
    enum class State { Off, Starting, FadingIn, On, FadingOut };
    struct Src {
        State St70 = State::Off;
        std::uint32_t T74 = 0;       // when that began
        std::uint32_t T28 = NotYet;  // last birth
        Platform::Vec3 P10, D1C{0, 1, 1};
        Platform::Vec3 P50;  // in the world, game space
        Platform::Vec3 A64;
        float S5C = 1.2f;
    };
    // The car's model in game space.
    struct Frame {
        Platform::Vec3 Right, Forward, Up, Position;
        Platform::Vec3 ToGame(const Platform::Vec3& v) const {
            return Right * v.X + Forward * v.Y + Up * v.Z;
        }
        Platform::Vec3 ToCar(const Platform::Vec3& v) const {
            return {Dot(v, Right), Dot(v, Forward), Dot(v, Up)};
        }
    };
    static constexpr std::uint32_t NotYet = 0xFFFFFFFF;

    void FindPorts(const Frame& frame);
    void FindRoad(const Drive::IFxCar& car, const Platform::Vec3& up);
    void FindWheels(const Drive::IFxCar& car, const Frame& frame);
    void Switch(std::uint32_t now, bool on);
    static void CA952(std::uint32_t now, Src& source);
    static void CA9F2(std::uint32_t now, Src& source);
    static void Advance(std::uint32_t now, Src& source);
    void Spawn(std::uint32_t now, const FxCam& cam);
    P Born(std::size_t source) const;
    void Fill(std::uint32_t now, const Frame& frame, const FxCam& cam);

    PortLookup _port;
    std::array<Src, 4> _src;
    std::size_t _nSrc = 0;
    std::vector<P> _6C;
    bool _flag1DC = false;  // wanted
    bool _flag1DE = false;  // its sources are on
    int _level = 0;
    Platform::Vec4 _road = FxRenderer::NoFloor;
    FxQuads _quads{"FxPc smoke"};
};

}  // namespace Velmora::World::FxPcSys

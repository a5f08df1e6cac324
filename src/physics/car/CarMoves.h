// The skill moves of a car: jumps, drifts, slides, super start and stop, and boosts. Each costs skill points,
// which come back over time.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

#include "base/Event.h"
#include "physics/car/CarPhysics.h"

namespace Velmora::Exact {

// Belongs to the thread that steps the car. A move gives true when it was made; `Last` says what came of it.
class CarMoves {
  public:
    explicit CarMoves(CarPhysics& physics) : _p(physics) {}

    int Sp = 177;
    int SpMax = 177;
    int SpRecoverMs = 300;  // for one point
    int BoostNeedSp = 50;   // at least 20 count
    int BoostSpentSp = 35;  // at least 10 count
    int BoostMaxLevel = 5;
    bool Flipping = false;  // no third jump meanwhile
    std::string Last;
    // Gets the name of every move made: "jump", "airjump", "jump3", "drift", "driftend", "slideL", "slideR",
    // "airslideL", "airslideR", "superstart", "superstop", "boost", "boostend".
    Event<const std::string&> Performed;

    bool Drifting() const { return _drifting; }
    bool Boosting() const { return _boosting; }
    int BoostLevel() const { return _boostLevel; }

    // Once after every tick of the car.
    void Update();

    bool Jump();
    bool DriftStart(bool left);
    void DriftEnd();
    bool Slide(bool left);
    bool SuperStart();
    bool SuperStop();
    bool Boost();

    // In metres a second.
    float Speed();

  private:
    X86::Cpu& C() { return _p.Machine(); }
    X86::Ptr<X86::SimCar> Car() const { return X86::Ptr<X86::SimCar>(_p.Car); }
    void CallDeCar(std::uint32_t routine, std::initializer_list<float> arguments = {});
    bool Refuse(std::string why);
    bool Pay(int cost, const char* what);
    bool Done(const char* event, std::string what);

    void RecoverSp();
    void EndBoost();
    bool SlideOnGround(bool left);
    bool SlideInAir(bool left);

    CarPhysics& _p;
    std::int64_t _now = 0;  // in milliseconds, as all times here
    std::int64_t _spClock = -1;
    int _jumps = 0;              // since the car was last on the ground
    std::size_t _slideStep = 0;  // of the chain of slides to one side
    std::size_t _airSlideStep = 0;
    bool _wasOnGround = true;
    std::int64_t _driftStart = -100'000, _driftEnd = -100'000;
    bool _drifting = false;

    bool _boosting = false;
    int _boostLevel = 1;
    int _nextLevel = 1;
    bool _chain = false;
    std::int64_t _boostEnd = -1;
    float _savedDuration = 0, _savedPower = 0, _savedOver = 0;
};

}  // namespace Velmora::Exact

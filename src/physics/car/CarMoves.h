// The skill moves of a car: jumps, drifts, slides, super start, super stop and boosts. They cost skill points
// (SP), which recover over time.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string>

#include "base/Event.h"
#include "physics/car/CarPhysics.h"

namespace Velmora::Exact {

// Use it on the thread that calls CarPhysics::Tick. The functions for moves return true if the car does the
// move. `Last` says which move it was, or why it was not possible; a second DriftStart during a drift leaves
// it unchanged.
class CarMoves {
  public:
    explicit CarMoves(CarPhysics& physics) : _physics(physics) {}

    int Sp = 177;
    int SpMax = 177;
    int SpRecoverMs = 300;  // time in which one skill point recovers; 1.7 s longer during a boost
    int BoostNeedSp = 50;   // skill points that a boost needs; values below 20 count as 20
    int BoostSpentSp = 35;  // skill points that a boost spends; values below 10 count as 10
    int BoostMaxLevel = 5;
    // Set by the game logic while the car turns over in the air. It then cannot do "jump3", the third jump
    // before it lands.
    bool Flipping = false;
    std::string Last;
    // Called with the name of a move that begins: "jump", "airjump", "jump3", "drift", "slideL", "slideR",
    // "airslideL", "airslideR", "superstart", "superstop" or "boost". `Last` does not describe it yet. Also
    // called with "driftend" and "boostend" when a drift or a boost ends.
    Event<const std::string&> Performed;

    bool Drifting() const { return _drifting; }
    bool Boosting() const { return _boosting; }
    int BoostLevel() const { return _boostLevel; }

    // Call it once after each CarPhysics::Tick.
    void Update();

    bool Jump();
    bool DriftStart(bool left);
    void DriftEnd();
    bool Slide(bool left);
    bool SuperStart();
    bool SuperStop();
    bool Boost();

    // Returns the speed of the car in metres per second.
    float Speed();

  private:
    X86::Cpu& Machine() { return _physics.Machine(); }
    X86::Ptr<X86::SimCar> Car() const { return X86::Ptr<X86::SimCar>(_physics.Car); }
    // Calls a routine of the PC program on the emulated car.
    void CallCarRoutine(std::uint32_t routine, std::initializer_list<float> arguments = {});
    // Stores the reason in Last, and returns false.
    bool Refuse(std::string why);
    // Spends skill points. Returns false if there are not enough.
    bool Pay(int cost, const char* what);
    // Calls Performed with the event, stores the text in Last, and returns true.
    bool Report(const char* event, std::string what);

    void RecoverSp();
    void EndBoost();
    bool SlideOnGround(bool left);
    bool SlideInAir(bool left);

    CarPhysics& _physics;
    // Times are in milliseconds of simulated time, except for _savedDuration, which is in seconds.
    std::int64_t _now = 0;
    std::int64_t _spClock = -1;  // the next skill point is counted from this time; -1 before the first Update
    int _jumps = 0;              // number of jumps since the car was last on the ground
    std::size_t _slideStep = 0;  // index of the last slide in a series of slides to the same side
    std::size_t _airSlideStep = 0;
    bool _wasOnGround = true;
    std::int64_t _driftStart = -100'000, _driftEnd = -100'000;
    bool _drifting = false;

    bool _boosting = false;
    // A boost that starts soon after the last one has a higher level. _chain is true while this is possible.
    int _boostLevel = 1;
    int _nextLevel = 1;
    bool _chain = false;
    std::int64_t _boostEnd = -1;
    float _savedDuration = 0, _savedPower = 0, _savedOver = 0;  // parameters of the car before the boost
};

}  // namespace Velmora::Exact

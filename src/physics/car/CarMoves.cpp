/*
 * Decides whether the car may do a move, takes its skill points, writes the move's numbers into
 * the fields of the emulated car and calls the routine that starts it. Each move checks its
 * conditions before it pays, so a refused move costs nothing and writes no parameters. Update
 * advances the clock by which drifts, series of boosts and the recovery of points are measured.
 * Handlers of Performed run in the middle of this and may start moves themselves, so state is
 * brought up to date before the event.
 */
#include "physics/car/CarMoves.h"

#include <fmt/format.h>

#include <algorithm>
#include <bit>
#include <vector>

#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact {

using namespace X86;

namespace {

// A skill move of the PC program.
struct Skill {
    // Used only in the texts for Last; no routine receives it.
    int Id;
    int NeedSp;                // skill points that the move costs
    float Parameters[4] = {};  // values whose meaning depends on the move, see its function below
};

// SuperStart writes parameters 0, 2 and 3 to the car as force, time and ramp force. Parameter 1 is
// a condition: here a speed below 20 m/s, in DriftSuperStart at most 1 second since the end of a
// drift.
constexpr Skill SlowSuperStart{1, 10, {4, 20, 1, 4}};
constexpr Skill DriftSuperStart{2, 15, {1, 1, 1, 4}};
constexpr Skill GroundDrift{4, 15, {50, 1}};
constexpr Skill AirDrift{5, 5, {50, 1}};
constexpr Skill SuperStopSkill{6, 15, {1}};
constexpr Skill GroundJump{7, 10, {10}};
constexpr Skill AirJump{8, 10, {10}};
constexpr Skill ThirdJump{15, 15, {10}};
// The slides of a series. A slide that starts during the last one, to the same side, is the next in the list.
constexpr Skill GroundSlides[] = {{9, 7}, {12, 15}, {13, 15}, {14, 15}};
constexpr Skill AirSlides[] = {{17, 10}, {18, 15}};

// Added to BoostPower and BoostOver, by level.
constexpr float BoostBonus[] = {0, 0, 0.12f, 0.25f, 0.39f, 0.54f};

// Addresses of the routines that start and end the moves (physics/translated/vehicle/SkillMoves.cpp and
// Boost.cpp).
enum Routine : u32 {
    StartJump = 0xE7DE38,
    StartDrift = 0xE7E07C,
    EndDrift = 0xE7E17A,
    StartSuperStart = 0xE7E1B7,
    StartSuperStop = 0xE7E22B,
    SlideLeft = 0xE7E249,
    SlideRight = 0xE7E37C,
    AirSlideLeft = 0xE7E4F6,
    AirSlideRight = 0xE7E6C7,
    StartBoost = 0xE7673B,
};

}  // namespace

// The emulated routines take their arguments as 32-bit words, so each float is passed as its bit
// pattern: 1.0f becomes 0x3F800000. A conversion to an integer would pass 1 instead.
void CarMoves::CallCarRoutine(std::uint32_t routine, std::initializer_list<float> arguments) {
    std::vector<u32> words;
    for (const float argument : arguments) words.push_back(std::bit_cast<u32>(argument));
    _physics.Invoke(routine, _physics.Car, words);
}

float CarMoves::Speed() {
    // A virtual call: the car's vtable holds 4-byte addresses, and SimBody::Speed is the index of
    // the one to call.
    _physics.Invoke(Machine().R32(Machine().Get(Car()->*SimBody::VtablePointer) + 4 * SimBody::Speed),
                    _physics.Car);
    return static_cast<float>(Machine().FRet);
}

bool CarMoves::Refuse(std::string why) {
    Last = std::move(why);
    return false;
}

bool CarMoves::Report(const char* event, std::string what) {
    // The event comes first. If a handler starts another move, the text of this outer move is the
    // one that stays in Last.
    Performed(event);
    Last = std::move(what);
    return true;
}

// A cost equal to Sp is accepted and leaves 0. Nothing gives points back, so callers check
// everything else first.
bool CarMoves::Pay(int cost, const char* what) {
    if (Sp < cost) return Refuse(fmt::format("{}: not enough SP ({} / {})", what, Sp, cost));
    Sp -= cost;
    return true;
}

void CarMoves::Update() {
    constexpr int tickMs = 10, chainMs = 1200;
    _now += tickMs;
    RecoverSp();
    const bool onGround = _physics.OnGround();
    // Only a landing resets the count. A car that has just jumped can still touch the ground for a
    // tick, and its jump must stay counted.
    if (onGround && !_wasOnGround) _jumps = 0;
    _wasOnGround = onGround;

    if (_boosting) {
        // The emulated program clears this flag itself when the boost is over; until then there is
        // nothing to do.
        if (Machine().Get(Car()->*SimCar::Boosting)) return;
        EndBoost();
        if (_boosting) return;  // A handler of Performed has started the next boost.
    }
    // A boost that ends at 5000 ms can be followed by one of a higher level up to 6190 ms; the
    // Update at 6200 ms sets the level back to 1.
    if (_chain && _boostEnd >= 0 && _now - _boostEnd >= chainMs) {
        _chain = false;
        _boostEnd = -1;
        _boostLevel = _nextLevel = 1;
    }
}

// Adds at most ten skill points per call. If there was time for more, they are lost.
void CarMoves::RecoverSp() {
    constexpr int slowerInBoost = 1700, mostAtOnce = 10;
    // While the points are full, the clock keeps up with the time, so the first point after
    // spending takes a whole interval.
    if (_spClock < 0 || Sp >= SpMax) {
        _spClock = _now;
        return;
    }
    const std::int64_t interval = std::int64_t{SpRecoverMs} + (_boosting ? slowerInBoost : 0);
    // An interval below 1 would divide by zero or count backwards, so it stops the recovery.
    if (interval < 1 || _now - _spClock < interval) return;
    const std::int64_t points = (_now - _spClock) / interval;
    Sp = static_cast<int>(std::min<std::int64_t>(SpMax, Sp + std::min<std::int64_t>(points, mostAtOnce)));
    // Keeps the time that did not make a whole point. If a boost ends 1700 ms after the last
    // point, the next call finds 1710 ms and an interval of 300 ms: it adds 5 points and 210 ms
    // stay counted.
    _spClock = points <= mostAtOnce ? _spClock + points * interval : _now;
}

void CarMoves::EndBoost() {
    _boostEnd = _chain ? _now : -1;
    Machine().Put(Car()->*SimCar::BoostDuration, F32(_savedDuration));
    Machine().Put(Car()->*SimCar::BoostPower, F32(_savedPower));
    Machine().Put(Car()->*SimCar::BoostOver, F32(_savedOver));
    _boosting = false;
    // Must come last: a handler may call Boost, which refuses while _boosting is set and saves the
    // car's present values as those to restore.
    Performed("boostend");
}

bool CarMoves::Jump() {
    if (Machine().Get(Car()->*SimCar::Jumping)) return Refuse("jump: still jumping");
    const Skill* skill = &GroundJump;
    const char* event = "jump";
    if (!_physics.OnGround()) {
        // After a jump from the ground, one air jump and the third jump remain. A car that drove
        // off an edge without jumping has two air jumps before the third.
        if (_jumps < 2) {
            skill = &AirJump;
            event = "airjump";
        } else if (_jumps == 2 && !Flipping) {
            skill = &ThirdJump;
            event = "jump3";
        } else {
            return Refuse("jump: no more in the air");
        }
    }
    if (!Pay(skill->NeedSp, "jump")) return false;
    ++_jumps;
    Machine().Put(Car()->*SimCar::JumpStrength, F32(skill->Parameters[0]));
    CallCarRoutine(StartJump);
    return Report(event, fmt::format("jump (skill {})", skill->Id));
}

bool CarMoves::DriftStart(bool left) {
    if (_drifting) return false;
    const Skill& skill = _physics.OnGround() ? GroundDrift : AirDrift;
    if (!Pay(skill.NeedSp, "drift")) return false;
    const auto car = Car();
    Machine().Put(car->*SimCar::DriftTurnTime, F32(0.3f));
    Machine().Put(car->*SimCar::DriftFactorMin, F32(1));
    Machine().Put(car->*SimCar::DriftFactorMax, F32(3));
    Machine().Put(car->*SimCar::DriftSpeedScale, F32(skill.Parameters[0]));
    Machine().Put(car->*SimCar::DriftRate, F32(skill.Parameters[1]));
    Machine().Put(car->*SimCar::DriftEndTime, F32(0.5f));
    Machine().Put(car->*SimCar::DriftLeft, left);
    CallCarRoutine(StartDrift);
    _drifting = true;
    _driftStart = _now;
    return Report("drift", fmt::format("drift (skill {})", skill.Id));
}

void CarMoves::DriftEnd() {
    if (!_drifting) return;
    CallCarRoutine(EndDrift);
    _drifting = false;
    _driftEnd = _now;
    Performed("driftend");
}

bool CarMoves::Slide(bool left) { return _physics.OnGround() ? SlideOnGround(left) : SlideInAir(left); }

bool CarMoves::SlideOnGround(bool left) {
    const bool continues =
        Machine().Get(Car()->*SimCar::Sliding) && (Machine().Get(Car()->*SimCar::SlideLeft) == 1) == left;
    // A slide to the other side, or after the last one has ended, starts again at the first entry.
    // A fifth slide in one series is refused.
    const std::size_t step = continues ? _slideStep + 1 : 0;
    if (step >= std::size(GroundSlides)) return Refuse("slide: skill 0 not available");
    const Skill& skill = GroundSlides[step];
    if (!Pay(skill.NeedSp, "slide")) return false;
    _slideStep = step;
    CallCarRoutine(left ? SlideLeft : SlideRight);
    return Report(left ? "slideL" : "slideR", fmt::format("side slide (skill {})", skill.Id));
}

bool CarMoves::SlideInAir(bool left) {
    const auto car = Car();
    const bool continues =
        Machine().Get(car->*SimCar::AirSliding) && (Machine().Get(car->*SimCar::AirSlideLeft) == 1) == left;
    const std::size_t step = continues ? _airSlideStep + 1 : 0;
    if (step >= std::size(AirSlides)) return Refuse("air slide: skill 20 not available");
    const Skill& skill = AirSlides[step];
    if (!Pay(skill.NeedSp, "air slide")) return false;
    _airSlideStep = step;
    Machine().Put(car->*SimCar::AirSlidePhaseTime, F32(0.1f));
    Machine().Put(car->*SimCar::AirSlideTime, F32(0.5f));
    Machine().Put(car->*SimCar::AirSlidePush, F32(15));
    Machine().Put(car->*SimCar::AirSlideRoll, F32(0.04f));
    CallCarRoutine(left ? AirSlideLeft : AirSlideRight);
    return Report(left ? "airslideL" : "airslideR", fmt::format("air slide (skill {})", skill.Id));
}

bool CarMoves::SuperStart() {
    constexpr auto afterDriftMs = static_cast<std::int64_t>(DriftSuperStart.Parameters[1] * 1000);
    constexpr std::int64_t shortestDriftMs = 500;
    if (!_physics.OnGround()) return Refuse("super start: in the air (skill 3 not learned)");
    const bool isSlow = Speed() < SlowSuperStart.Parameters[1];
    // Above the slow speed, a drift of more than 500 ms must have ended at most 1000 ms ago. A
    // drift from 3000 to 3600 ms allows a super start until 4600 ms. Before the first drift both
    // times are equal, so the length 0 refuses it.
    if (!isSlow && (_now - _driftEnd > afterDriftMs || _driftEnd - _driftStart <= shortestDriftMs))
        return Refuse("super start: too fast");
    const Skill& skill = isSlow ? SlowSuperStart : DriftSuperStart;
    if (!Pay(skill.NeedSp, "super start")) return false;
    const auto car = Car();
    Machine().Put(car->*SimCar::SuperStartForce, F32(skill.Parameters[0]));
    Machine().Put(car->*SimCar::SuperStartRampForce, F32(skill.Parameters[3]));
    Machine().Put(car->*SimCar::SuperStartLift, F32(0));
    Machine().Put(car->*SimCar::SuperStartTime, F32(skill.Parameters[2]));
    CallCarRoutine(StartSuperStart);
    return Report("superstart", fmt::format("super start (skill {})", skill.Id));
}

bool CarMoves::SuperStop() {
    if (!Pay(SuperStopSkill.NeedSp, "super stop")) return false;
    Machine().Put(Car()->*SimCar::SuperStopForce, F32(SuperStopSkill.Parameters[0]));
    CallCarRoutine(StartSuperStop);
    return Report("superstop", "super stop (skill 6)");
}

bool CarMoves::Boost() {
    if (_boosting) return Refuse("boost: already boosting");
    if (!(_physics.Throttle() > 0)) return Refuse("boost: needs throttle");
    const int need = std::max(20, BoostNeedSp);
    const int spend = std::max(10, BoostSpentSp);
    if (Sp < need) return Refuse(fmt::format("boost: not enough SP ({} / {})", Sp, need));
    // Spending may be set higher than the need; the points then stop at 0.
    Sp -= std::min(spend, Sp);

    auto value = [this](Field<SimCar, F32> field) {
        return static_cast<float>(Machine().Get(Car()->*field));
    };
    // Read before StartBoost changes them; EndBoost writes them back.
    _savedDuration = value(SimCar::BoostDuration);
    _savedPower = value(SimCar::BoostPower);
    _savedOver = value(SimCar::BoostOver);
    _boostLevel = _nextLevel;
    _chain = true;
    if (_nextLevel < BoostMaxLevel) ++_nextLevel;
    // BoostMaxLevel can be set above 5, but the table ends there, so higher levels get the bonus
    // of level 5.
    const float bonus = BoostBonus[std::clamp(_boostLevel, 0, 5)];
    CallCarRoutine(StartBoost, {bonus + _savedPower, bonus + _savedOver,
                                _savedDuration + value(SimCar::BoostDurationBonus)});
    _boosting = true;
    return Report("boost", fmt::format("boost level {}", _boostLevel));
}

}  // namespace Velmora::Exact

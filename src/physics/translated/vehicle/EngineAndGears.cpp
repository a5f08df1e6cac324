// The engine's speed and the force that it gives to each axle, and how a gear is chosen.
#include "physics/translated/vehicle/VehicleStep.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> Pi{0x108B3F0}, SecondsPerMinute{0x108A008};
constexpr Ptr<F32> OverRevPerLevel{0x107A5AC};  // of a boost
// From these speeds on a gear allows less rpm than the engine could turn.
constexpr Ptr<F32> FirstCapSpeed{0x10861AC}, SecondCapSpeed{0x10E8730}, SecondCapDivisor{0x1085444};
// How many rpm below the wanted ones give full response, and how many above them the least.
constexpr Ptr<F32> ResponseSpan{0x1080C84}, LeastAboveLimit{0x10E872C}, LeastOutOfRange{0x108F8A0};
constexpr Ptr<F32> TorqueFactor = Constant::Three, FrontShare{0x1086F3C}, RearShare{0x1077BFC};
constexpr Ptr<F32> RevBlendTime = Constant::Half;
constexpr Ptr<F32> RestBeforeReverse = Constant::Quarter, SpeedBeforeReverse{0x10A1C28};

enum Traction : i32 { FrontWheels = 0, RearWheels = 1, AllWheels = 2 };

i32 Whole(double value) { return static_cast<i32>(Truncated(value)); }

// Integers wrap around as the PC's do.
i32 Sum(i32 a, i32 b) { return static_cast<i32>(i64{a} + b); }
i32 Difference(i32 a, i32 b) { return static_cast<i32>(i64{a} - b); }

class Engine {
  public:
    explicit Engine(VehicleStep& step)
        : _step(step),
          _gear(step.Get(SimCar::Gear)),
          _idle(step.Get(SimCar::IdleRpm)),
          _red(Sum(step.Get(SimCar::RedRpm), step.Get(SimCar::RedRpmBonus))),
          _ratio(F32(step.Get(SimCar::DriveRatio) * GearRatio())),
          _wheelRpm(F32(RpmAt(step.ForwardSpeed))) {}

    void Run() {
        FindLimits();
        Drive(Response());
        Turn();
    }

  private:
    F32 GearRatio() const { return _step.Get(SimCar::Ratios, Difference(_gear, _step.Get(SimCar::MinGear))); }

    // What the engine turns at a speed of the car.
    double RpmAt(F32 speed) const {
        const double turns = speed / (_step.Get(SimCar::TractionRadius) * 2 * _step.Get(Pi));
        return turns * _step.Get(SecondsPerMinute) * _ratio;
    }

    void FindLimits();
    i32 BoostedLimit(i32 top) const;
    F32 Response() const;
    void Drive(F32 response) const;
    void Turn() const;

    VehicleStep& _step;
    const i32 _gear, _idle, _red;
    const F32 _ratio, _wheelRpm;
    i32 _limit = 0;  // the engine pulls up to there,
    i32 _cap = 0;    // and turns up to there
};

void Engine::FindLimits() {
    i32 top = Sum(_step.Get(SimCar::MaxRpm), _step.Get(SimCar::MaxRpmBonus));
    _limit = Sum(_step.Get(SimCar::Boosting) ? BoostedLimit(top) : _red, _step.Get(SimCar::RpmBonus));
    if (const F32 scale = _step.Get(SimCar::RpmScale); scale < _step.Get(Constant::One)) {
        _limit = Whole(F32(_limit) * scale);
        top = Whole(F32(top) * scale);
    }
    _cap = top > _limit ? top : _limit;

    auto lower = [this](i32 cap) {
        _cap = cap;
        if (_limit >= cap) _limit = cap;
    };
    if (const i32 rpm = Whole(RpmAt(_step.Get(FirstCapSpeed))); rpm > 0 && rpm < _cap)
        lower((_cap - rpm) / 2 + rpm);
    if (const i32 rpm = Whole(RpmAt(_step.Get(SecondCapSpeed))); rpm > 0 && rpm < _cap)
        lower(Whole((_cap - rpm) / _step.Get(SecondCapDivisor) + rpm));
}

i32 Engine::BoostedLimit(i32 top) const {
    const F32 level = F32(F32(_step.Get(SimCar::BoostOverActive) + _step.Get(SimCar::BoostOverBonus)) +
                          _step.Get(SimCar::BoostOverBonus2));
    const i32 room = Difference(top, _red);
    if (!(1 < level)) return Sum(_red, Whole(room * level));
    const double over = _red * _step.Get(OverRevPerLevel) * (level - _step.Get(Constant::One));
    return Sum(Sum(_red, Whole(over)), room);
}

// How strongly the engine pulls, at most 1: by how far it is below the speed that the pedal asks for.
F32 Engine::Response() const {
    const F32 maxSpeed = _step.Get(SimBody::MaxSpeed);
    const bool tooFast = maxSpeed * maxSpeed < SquaredSpeedOf(_step.Machine, _step.Car);
    const F32 throttle = tooFast ? F32() : _step.Get(SimCar::Throttle);
    const F32 pedal = _gear < 0 ? _step.Get(SimCar::Brake) : throttle;
    const F32 wanted = F32(_idle + F32(Difference(_limit, _idle) * pedal));

    const F32 span = _step.Get(ResponseSpan);
    const double missing = wanted - _wheelRpm;
    F32 rpm = missing > span ? span : F32(missing);
    if (_cap < _wheelRpm || _wheelRpm < 0) {
        if (const F32 least = _step.Get(LeastOutOfRange); rpm < least) rpm = least;
    } else if (_limit < _wheelRpm) {
        if (const F32 least = _step.Get(LeastAboveLimit); rpm < least) rpm = least;
    } else if (rpm < _step.Get(Constant::Zero)) {
        rpm = F32();
    }
    const F32 response = F32(rpm / span);
    return _step.Get(SimCar::Restricted) && response > 0 ? F32(response * _step.Get(Constant::Half))
                                                         : response;
}

void Engine::Drive(F32 response) const {
    const i32 turns = _step.Get(SimCar::EngineRpm), most = _step.Get(SimCar::MaxRpm);
    const i32 below = most >= turns ? turns : most, rpm = _idle <= below ? below : _idle;
    const F32 torque = _step.Get(SimCar::Torque, rpm / 100);
    const double pull =
        (torque + _step.Get(SimCar::TorqueBonus)) * _step.Get(TorqueFactor) * _ratio * response;
    auto force = [&](double share) { return F32(F32(pull * share) / _step.Get(SimCar::TractionRadius)); };

    const i32 traction = _step.Get(SimCar::Traction);
    _step.FrontDrive = traction == FrontWheels ? force(1)
                       : traction == AllWheels ? force(_step.Get(FrontShare))
                                               : F32();
    _step.RearDrive = traction == RearWheels  ? force(1)
                      : traction == AllWheels ? force(_step.Get(RearShare))
                                              : F32();
}

void Engine::Turn() const {
    const F32 blend = _step.Get(SimCar::RevBlendTimer);
    i32 rpm = _step.Get(SimCar::EngineRpm);
    if (blend > _step.Get(Constant::Zero)) {
        rpm = Whole(blend * 2 * (rpm - _wheelRpm) + _wheelRpm);
        _step.Set(SimCar::RevBlendTimer, F32(blend - _step.Dt));
    } else if (_gear != 0) {
        rpm = Whole(_wheelRpm);
    } else {
        const F32 throttle = _step.Get(SimCar::Throttle), idle = F32(_idle), red = F32(_red);
        const F32 wanted = idle * throttle < red ? idle : F32(throttle * red);
        rpm = Sum(rpm, Whole((wanted - rpm) * _step.Dt));
    }
    if (_cap < rpm) rpm = _cap;
    _step.Set(SimCar::EngineRpm, _idle <= rpm ? rpm : _idle);
}

// The gear that should follow; the same where none should.
i32 NextGear(const VehicleStep& step, i32 gear) {
    const F32 zero = step.Get(Constant::Zero);
    const bool throttle = step.Get(SimCar::Throttle) > zero, brake = step.Get(SimCar::Brake) > zero;
    const i32 rpm = step.Get(SimCar::EngineRpm), margin = step.Get(SimCar::Restricted) ? 1 : 0;
    const i32 lowest = Sum(step.Get(SimCar::MinGear), margin);
    const i32 highest = Difference(step.Get(SimCar::MaxGear), margin);
    const bool fast = rpm > step.ShiftRpm(SimCar::UpRpmRate), slow = rpm < step.ShiftRpm(SimCar::DownRpmRate);

    if (gear < 0) {
        if (brake) return gear > lowest && fast ? gear - 1 : gear;
        if (throttle) return 1;
        return slow ? gear + 1 : gear;
    }
    if (gear == 0) {
        if (throttle) return 1;
        const bool stands = step.Get(SimCar::RestTimer) > step.Get(RestBeforeReverse) ||
                            step.ForwardSpeed < step.Get(SpeedBeforeReverse);
        return brake && stands ? -1 : 0;
    }
    if (!throttle) return slow ? gear - 1 : gear;
    if (gear < highest && fast) return gear + 1;
    if (gear < 2 || step.Get(SimCar::KeepsGearUnderThrottle)) return gear;
    return rpm < step.Get(SimCar::DownShiftRpm, gear - 1) ? gear - 1 : gear;
}

}  // namespace

void RunEngine(VehicleStep& step) { Engine(step).Run(); }

void ChooseGear(const VehicleStep& step) {
    const F32 zero = step.Get(Constant::Zero), lag = step.Get(SimCar::ShiftTimer);
    const i32 gear = step.Get(SimCar::Gear);
    if (!(lag > zero)) {
        const i32 next = NextGear(step, gear);
        if (next == gear) return;
        step.Set(SimCar::Gear, next);
        step.Set(SimCar::ShiftTimer, step.Get(SimCar::LagTime));
    } else if (step.Get(SimCar::Throttle) == zero && gear >= 2 &&
               step.Get(SimCar::EngineRpm) < step.ShiftRpm(SimCar::DownRpmRate)) {
        step.Set(SimCar::Gear, gear - 1);
    } else {
        const double left = lag - step.Dt;
        step.Set(SimCar::ShiftTimer, left < zero ? F32() : F32(left));
    }
}

// Holds the gear for the time of a change, and lets the engine near the wheels' speed.
static void EngageGear(Cpu& cpu, Ptr<SimCar> car, i32 gear) {
    cpu.Put(car->*SimCar::Gear, gear);
    cpu.Put(car->*SimCar::ShiftTimer, cpu.Get(car->*SimCar::LagTime));
    cpu.Put(car->*SimCar::RevBlendTimer, cpu.Get(RevBlendTime));
}
ROUTINE(00E76638, Thiscall, EngageGear)

}  // namespace Velmora::Exact::X86

// Calculates the engine's speed and its force on each axle, and changes the gears.
#include "physics/translated/vehicle/VehicleStep.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> Pi{0x108B3F0}, SecondsPerMinute{0x108A008};
// For each 1 by which BoostOver exceeds 1, a boost raises the rev limit by this share of RedRpm.
constexpr Ptr<F32> OverRevPerLevel{0x107A5AC};
// If the engine could drive the car faster than these speeds in the current gear, its highest rpm is reduced.
constexpr Ptr<F32> FirstCapSpeed{0x10861AC}, SecondCapSpeed{0x10E8730}, SecondCapDivisor{0x1085444};
// The engine's response is the number of rpm that are missing to what the pedal asks for, divided by
// ResponseSpan, and 1 at most. An engine that turns too fast only brakes above the rev limit: there the
// number is negative, but at least LeastAboveLimit, or LeastOutOfRange above the highest rpm.
constexpr Ptr<F32> ResponseSpan{0x1080C84}, LeastAboveLimit{0x10E872C}, LeastOutOfRange{0x108F8A0};
constexpr Ptr<F32> TorqueFactor = Constant::Three, FrontShare{0x1086F3C}, RearShare{0x1077BFC};
constexpr Ptr<F32> RevBlendTime = Constant::Half;
constexpr Ptr<F32> RestBeforeReverse = Constant::Quarter, SpeedBeforeReverse{0x10A1C28};

enum Traction : i32 { FrontWheels = 0, RearWheels = 1, AllWheels = 2 };

i32 Truncate(double value) { return static_cast<i32>(Truncated(value)); }

// a - b, with defined overflow: it wraps around, as on the PC.
i32 WrappingDifference(i32 a, i32 b) { return static_cast<i32>(i64{a} - b); }

class Engine {
  public:
    explicit Engine(VehicleStep& step)
        : _step(step),
          _gear(step.Get(SimCar::Gear)),
          _idle(step.Get(SimCar::IdleRpm)),
          _red(WrappingSum(step.Get(SimCar::RedRpm), step.Get(SimCar::RedRpmBonus))),
          _ratio(F32(step.Get(SimCar::DriveRatio) * GearRatio())),
          _wheelRpm(F32(RpmAt(step.ForwardSpeed))) {}

    void Run() {
        FindLimits();
        SetAxleForces(Response());
        UpdateRpm();
    }

  private:
    F32 GearRatio() const {
        return _step.Get(SimCar::Ratios, WrappingDifference(_gear, _step.Get(SimCar::MinGear)));
    }

    // The engine's rpm at a speed of the car in the current gear.
    double RpmAt(F32 speed) const {
        const double turns = speed / (_step.Get(SimCar::TractionRadius) * 2 * _step.Get(Pi));
        return turns * _step.Get(SecondsPerMinute) * _ratio;
    }

    void FindLimits();
    i32 BoostedLimit(i32 top) const;
    F32 Response() const;
    void SetAxleForces(F32 response) const;
    void UpdateRpm() const;

    VehicleStep& _step;
    const i32 _gear, _idle, _red;
    const F32 _ratio, _wheelRpm;
    i32 _limit = 0;  // rev limit, up to which the engine gives force
    i32 _cap = 0;    // highest rpm that the engine can reach
};

// Calculates the rev limit and the highest rpm, which depend on boost, bonuses and gear.
void Engine::FindLimits() {
    i32 top = WrappingSum(_step.Get(SimCar::MaxRpm), _step.Get(SimCar::MaxRpmBonus));
    _limit = WrappingSum(_step.Get(SimCar::Boosting) ? BoostedLimit(top) : _red, _step.Get(SimCar::RpmBonus));
    if (const F32 scale = _step.Get(SimCar::RpmScale); scale < _step.Get(Constant::One)) {
        _limit = Truncate(F32(_limit) * scale);
        top = Truncate(F32(top) * scale);
    }
    _cap = top > _limit ? top : _limit;

    auto lower = [this](i32 cap) {
        _cap = cap;
        if (_limit >= cap) _limit = cap;
    };
    if (const i32 rpm = Truncate(RpmAt(_step.Get(FirstCapSpeed))); rpm > 0 && rpm < _cap)
        lower((_cap - rpm) / 2 + rpm);
    if (const i32 rpm = Truncate(RpmAt(_step.Get(SecondCapSpeed))); rpm > 0 && rpm < _cap)
        lower(Truncate((_cap - rpm) / _step.Get(SecondCapDivisor) + rpm));
}

// Returns the rev limit during a boost. `top` is the highest rpm without boost.
i32 Engine::BoostedLimit(i32 top) const {
    const F32 level = F32(F32(_step.Get(SimCar::BoostOverActive) + _step.Get(SimCar::BoostOverBonus)) +
                          _step.Get(SimCar::BoostOverBonus2));
    const i32 room = WrappingDifference(top, _red);
    if (!(1 < level)) return WrappingSum(_red, Truncate(room * level));
    const double over = _red * _step.Get(OverRevPerLevel) * (level - _step.Get(Constant::One));
    return WrappingSum(WrappingSum(_red, Truncate(over)), room);
}

// Returns the share of the torque that the engine gives. It is 1 at most, and negative if the engine brakes.
F32 Engine::Response() const {
    const F32 maxSpeed = _step.Get(SimBody::MaxSpeed);
    const bool tooFast = maxSpeed * maxSpeed < SquaredSpeedOf(_step.Machine, _step.Car);
    const F32 throttle = tooFast ? F32() : _step.Get(SimCar::Throttle);
    const F32 pedal = _gear < 0 ? _step.Get(SimCar::Brake) : throttle;
    const F32 wanted = F32(_idle + F32(WrappingDifference(_limit, _idle) * pedal));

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

// Calculates the forces on the axles from the torque curve and the response.
void Engine::SetAxleForces(F32 response) const {
    const i32 present = _step.Get(SimCar::EngineRpm), most = _step.Get(SimCar::MaxRpm);
    const i32 limited = most >= present ? present : most;
    const i32 rpm = _idle <= limited ? limited : _idle;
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

// In gear, the engine turns with the wheels. In neutral gear, it approaches IdleRpm: the throttle only
// matters if IdleRpm is above RedRpm.
void Engine::UpdateRpm() const {
    const F32 blend = _step.Get(SimCar::RevBlendTimer);
    i32 rpm = _step.Get(SimCar::EngineRpm);
    if (blend > _step.Get(Constant::Zero)) {
        rpm = Truncate(blend * 2 * (rpm - _wheelRpm) + _wheelRpm);
        _step.Set(SimCar::RevBlendTimer, F32(blend - _step.Dt));
    } else if (_gear != 0) {
        rpm = Truncate(_wheelRpm);
    } else {
        const F32 throttle = _step.Get(SimCar::Throttle), idle = F32(_idle), red = F32(_red);
        const F32 wanted = idle * throttle < red ? idle : F32(throttle * red);
        rpm = WrappingSum(rpm, Truncate((wanted - rpm) * _step.Dt));
    }
    if (_cap < rpm) rpm = _cap;
    _step.Set(SimCar::EngineRpm, _idle <= rpm ? rpm : _idle);
}

// Returns the gear to shift to, or the current gear if the car should not shift.
i32 NextGear(const VehicleStep& step, i32 gear) {
    const F32 zero = step.Get(Constant::Zero);
    const bool hasThrottle = step.Get(SimCar::Throttle) > zero;
    const bool hasBrake = step.Get(SimCar::Brake) > zero;
    const i32 rpm = step.Get(SimCar::EngineRpm);
    const i32 margin = step.Get(SimCar::Restricted) ? 1 : 0;
    const i32 lowest = WrappingSum(step.Get(SimCar::MinGear), margin);
    const i32 highest = WrappingDifference(step.Get(SimCar::MaxGear), margin);
    const bool isFast = rpm > step.ShiftRpm(SimCar::UpRpmRate);
    const bool isSlow = rpm < step.ShiftRpm(SimCar::DownRpmRate);

    if (gear < 0) {
        if (hasBrake) return gear > lowest && isFast ? gear - 1 : gear;
        if (hasThrottle) return 1;
        return isSlow ? gear + 1 : gear;
    }
    if (gear == 0) {
        if (hasThrottle) return 1;
        const bool canReverse = step.Get(SimCar::RestTimer) > step.Get(RestBeforeReverse) ||
                                step.ForwardSpeed < step.Get(SpeedBeforeReverse);
        return hasBrake && canReverse ? -1 : 0;
    }
    if (!hasThrottle) return isSlow ? gear - 1 : gear;
    if (gear < highest && isFast) return gear + 1;
    if (gear < 2 || step.Get(SimCar::KeepsGearUnderThrottle)) return gear;
    return rpm < step.Get(SimCar::DownShiftRpm, gear - 1) ? gear - 1 : gear;
}

}  // namespace

void RunEngine(VehicleStep& step) { Engine(step).Run(); }

// Shifts if the rpm require it. While a gear change is going on, the car can only shift further down, without
// throttle.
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

// Shifts to a gear, and starts the timers of a gear change.
static void EngageGear(Cpu& cpu, Ptr<SimCar> car, i32 gear) {
    cpu.Put(car->*SimCar::Gear, gear);
    cpu.Put(car->*SimCar::ShiftTimer, cpu.Get(car->*SimCar::LagTime));
    cpu.Put(car->*SimCar::RevBlendTimer, cpu.Get(RevBlendTime));
}
ROUTINE(00E76638, Thiscall, EngageGear)

}  // namespace Velmora::Exact::X86

// Calculates the forces between the wheels and the ground: engine and brakes act along the car, the lateral
// grip across it.
#include "physics/translated/vehicle/VehicleStep.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> LeastBrakeLag{0x10888A8}, LeastBrakingSpeed{0x107F940};
constexpr Ptr<F32> SlidingSpeed{0x1084178}, LeastSlidingGrip{0x107A5AC};
constexpr Ptr<F32> LoadSamples{0x1080CF4}, AirSlideLoad{0x108A07C};
constexpr Ptr<F32> GripBonusAlong{0x1089DDC}, DriftGrip{0x107A5AC}, SuperStopGrip{0x107A5AC};
constexpr Ptr<F32> SuperStopRamp = Constant::Two;
constexpr Ptr<F32> LeastSlipSpeed{0x1084178}, LateralTorqueShare{0x107A5AC};

// Returns the factor of the lateral grip. It is below 1 while the car slides sideways at more than half its
// forward speed, unless the car is slow or one of these speeds is almost 0.
F32 SlidingGrip(const VehicleStep& step) {
    const F32 ahead = Abs(step.ForwardSpeed);
    const F32 sideways = Abs(step.LeftSpeed);
    const F32 speed = F32(std::sqrt(sideways * sideways + ahead * ahead));
    const F32 least = step.Get(LeastSlidingGrip);
    if (!(speed > step.Get(SlidingSpeed) && sideways > least && ahead > least)) return F32(1);
    const double part = ahead / sideways * step.Get(Constant::Half);
    const F32 slidingGrip = part > step.Get(Constant::One) ? F32(1) : F32(part);
    return slidingGrip < least ? least : slidingGrip;
}

// Calculates the forces of one wheel.
class Tyre {
  public:
    Tyre(VehicleStep& step, i32 wheel) : _step(step), _wheel(wheel) {}

    void AddForces(F32 slidingGrip, bool airSlide);

  private:
    bool FindTouch(bool airSlide);
    F32 UpdateAverageLoad() const;
    void FindGrip(F32 slidingGrip);
    Vec3 Drive() const;
    Vec3 ApplyBrake() const;
    Vec3 SuperStop() const;
    Vec3 LimitedToGrip(const Vec3& force) const;
    Vec3 Lateral(F32 slip) const;
    Vec3 PointOfLateralForce(const Vec3& arm) const;

    VehicleStep& _step;
    const i32 _wheel;  // index of the wheel
    bool _touches = false;
    F32 _load, _halfLoad;  // the load of the wheel, limited to the weight of the car and to half of it
    F32 _gripAlong, _gripAcross;
};

// Finds out whether the wheel carries the car, and updates OnGround and AllWheelsDown. Returns false if the
// wheel has no forces in this step.
bool Tyre::FindTouch(bool airSlide) {
    _touches = _step.Get(_step.Wheel(_wheel)->*SimWheel::OnGround) &&
               _step.Get(SimCar::WheelLoad, _wheel) >= _step.Get(Constant::Zero);
    if (_touches)
        _step.Set(SimCar::OnGround, 1);
    else
        _step.Set(SimCar::AllWheelsDown, 0);
    return _touches || airSlide;
}

// Replaces the wheel's load by its average over the last four steps, and returns it. Call this only once in
// each step, because it also adds the load to the history.
F32 Tyre::UpdateAverageLoad() const {
    const i32 first = 4 * _wheel;
    const i32 last = first + 3;
    for (i32 j = first; j < last; ++j)
        _step.Set(SimCar::WheelLoadHistory, j, _step.Get(SimCar::WheelLoadHistory, j + 1));
    _step.Set(SimCar::WheelLoadHistory, last, _step.Get(SimCar::WheelLoad, _wheel));
    F32 sum;
    for (i32 j = first; j <= last; ++j) sum = F32(sum + _step.Get(SimCar::WheelLoadHistory, j));
    const F32 average = F32(sum / _step.Get(LoadSamples));
    _step.Set(SimCar::WheelLoad, _wheel, average);
    return average;
}

// Calculates the grip along and across the car. Drifts reduce both.
void Tyre::FindGrip(F32 slidingGrip) {
    const F32 bonus = _step.Get(SimCar::TireMuBonus), drifting = _step.Get(DriftGrip);
    _gripAlong = F32(bonus * _step.Get(GripBonusAlong) + _step.Get(SimCar::TireMu2));
    _gripAcross = F32(bonus + _step.Get(SimCar::TireMu));
    if (_step.Get(SimCar::Drifting)) {
        _gripAlong = _gripAcross = drifting;
    } else if (_step.Get(SimCar::DriftEnding)) {
        const F32 time = _step.Get(SimCar::DriftEndTime);
        const F32 passed = F32((time - _step.Get(SimCar::DriftEndTimer)) / time);
        for (F32* grip : {&_gripAlong, &_gripAcross}) *grip = F32((*grip - drifting) * passed + drifting);
    } else {
        _gripAcross = F32(_step.Get(SimCar::GripFactor) * slidingGrip * _gripAcross);
    }
}

Vec3 Tyre::Drive() const {
    F32 force = F32(_step.Get(Constant::Half) * (_wheel < 2 ? _step.FrontDrive : _step.RearDrive));
    if (_step.Get(SimCar::Boosting)) {
        const F32 power = F32(_step.Get(SimCar::BoostPowerActive) + _step.Get(SimCar::BoostPowerBonus));
        force = F32((power + _step.Get(SimCar::BoostPowerBonus2)) * force);
    }
    return _step.Forward * force;
}

// Returns the brake force. If DriveCut is set, presses the brake fully first.
Vec3 Tyre::ApplyBrake() const {
    if (_step.Get(SimCar::DriveCut)) _step.Set(SimCar::BrakeFiltered, F32(1));
    const double grip = _step.Get(SimCar::BrakeMu) + _step.Get(SimCar::BrakeMuBonus);
    return _step.Forward * F32(grip * (_step.Get(SimCar::BrakeFiltered) * _load)) * _gripAlong;
}

// The brake force of a super stop. It grows while the timer of the move runs down.
Vec3 Tyre::SuperStop() const {
    const double ramp = _step.Get(SuperStopRamp) - _step.Get(SimCar::SuperStopTimer) * 2;
    F32 share = ramp > _step.Get(Constant::One) ? F32(1) : F32(ramp);
    if (share < _step.Get(Constant::Zero)) share = F32();
    return _step.Forward * F32(_step.Get(SimCar::Brake) * share * _halfLoad) * _gripAlong;
}

// Returns a force along the car, reduced to what the tyre can transmit.
Vec3 Tyre::LimitedToGrip(const Vec3& force) const {
    const F32 most = F32(_load * _gripAlong);
    const F32 least = F32(-(_halfLoad * _gripAcross));
    const F32 along = F32(Dot(_step.Forward, force));
    Vec3 limited = force;
    if (along > most) limited = limited * F32(most / along);
    if (least > along) limited = limited * F32(least / along);
    return limited;
}

// Returns the force that acts against the sideways motion of the wheel.
Vec3 Tyre::Lateral(F32 slip) const {
    const bool slides = (_step.Get(SimCar::Sliding) && _step.Get(SimCar::SlidePhaseTimer) > 0) ||
                        (_step.Get(SimCar::AirSliding) && _step.Get(SimCar::AirSlidePhaseTimer) > 0);
    return _step.Left * F32(-(_halfLoad * slip)) * (slides ? F32() : _gripAcross);
}

// Returns the point where the lateral force acts, relative to the car's position. SuStable determines its
// height.
Vec3 Tyre::PointOfLateralForce(const Vec3& arm) const {
    const F32 height = F32(_step.Get(SimCar::SuStable) * F32(Dot(_step.Up, arm)));
    return _step.Forward * F32(Dot(_step.Forward, arm)) + _step.Left * F32(Dot(_step.Left, arm)) +
           _step.Up * height;
}

void Tyre::AddForces(F32 slidingGrip, bool airSlide) {
    Cpu& cpu = _step.Machine;
    _step.Set(SimCar::WheelSlip, _wheel, F32());
    if (!FindTouch(airSlide)) return;

    const double weight = _step.Weight();
    const double halfWeight = weight * _step.Get(Constant::Half);
    const F32 load = airSlide ? F32(weight * _step.Get(AirSlideLoad)) : UpdateAverageLoad();
    _load = weight < load ? F32(weight) : load;
    _halfLoad = halfWeight < load ? F32(halfWeight) : load;
    FindGrip(slidingGrip);

    const Vec3 arm = LeverArm(cpu, _step.Car, PositionOf(cpu, _step.Wheel(_wheel)));
    const Vec3 turning = Cross(_step.Get(SimBody::AngularVelocity), arm);
    const Vec3 velocity = LinearVelocityOf(cpu, _step.Car) + turning;
    const F32 ahead = Abs(_step.ForwardSpeed);
    const F32 leastAhead = _step.Get(LeastSlipSpeed);
    const F32 slip = F32(Dot(_step.Left, velocity) / (ahead < leastAhead ? leastAhead : ahead));
    _step.Set(SimCar::WheelSlip, _wheel, slip);

    Vec3 along{};
    if (_touches && _step.Get(SimCar::ShiftTimer) == _step.Get(Constant::Zero)) along = along + Drive();
    const bool brakes = _touches && _step.ForwardSpeed > _step.Get(LeastBrakingSpeed);
    const bool superStop = _step.Get(SimCar::SuperStopping);
    if (brakes && superStop && _wheel < 2) {
        // One part of the force is limited to the grip, the other is not.
        const Vec3 stop = SuperStop();
        const F32 grip = _step.Get(SuperStopGrip);
        _gripAcross = F32(_gripAcross * grip);
        along = LimitedToGrip(along - stop * _step.Get(SimCar::SuperStopForce)) - stop;
        _gripAcross = F32(_gripAcross * grip);
    } else {
        along = LimitedToGrip(brakes && !superStop ? along - ApplyBrake() : along);
    }

    Vec3 across = Lateral(slip);
    if (airSlide && across.z > _step.Get(Constant::Zero)) across.z = F32();
    const Vec3 acrossTorque = Cross(PointOfLateralForce(arm), across);
    _step.LateralForce = _step.LateralForce + across;
    _step.LateralTorque = _step.LateralTorque + acrossTorque * _step.Get(LateralTorqueShare);
    _step.LongitudinalForce = _step.LongitudinalForce + along;
    _step.LongitudinalTorque = _step.LongitudinalTorque + Cross(arm, along);
}

}  // namespace

// Lets the brakes engage with a lag. They release immediately.
void FilterBrake(const VehicleStep& step) {
    const F32 brake = step.Get(SimCar::Brake), lag = step.Get(SimCar::BrakeLag);
    F32 filtered = step.Get(SimCar::BrakeFiltered);
    if (step.Get(SimCar::Gear) < 0)
        filtered = F32();
    else if (filtered < brake && lag > step.Get(LeastBrakeLag))
        filtered = F32(filtered + F32((brake - filtered) * step.Dt / lag));
    else
        filtered = brake;
    step.Set(SimCar::BrakeFiltered, filtered);
}

void AddWheelForces(VehicleStep& step) {
    const F32 slidingGrip = SlidingGrip(step);
    step.Set(SimCar::AllWheelsDown, 1);
    step.Set(SimCar::OnGround, 0);
    if (step.Get(SimCar::DriveCut)) step.FrontDrive = step.RearDrive = F32();
    step.LateralForce = step.LateralTorque = step.LongitudinalForce = step.LongitudinalTorque =
        step.Get(Constant::ZeroVector);
    const bool airSlide = step.Get(SimCar::AirSlideLatch);
    for (i32 i = 0; i < 4; ++i) Tyre(step, i).AddForces(slidingGrip, airSlide);

    if (!step.Get(SimCar::OnGround)) return;
    const Vec3 turning = step.Get(SimBody::AngularVelocity) * step.Get(SimBody::Mass);
    step.LateralTorque = step.LateralTorque - turning * step.Get(SimCar::TireMu);
}

}  // namespace Velmora::Exact::X86

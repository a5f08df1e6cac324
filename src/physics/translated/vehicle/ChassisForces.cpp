// The forces on the car as a whole: gravity, drag and the damping of its rotation. Also holds a car that is
// almost at rest.
#include "physics/translated/vehicle/VehicleStep.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> Gravity{0x108A7D4};
constexpr Ptr<F32> LongestRest = Constant::Quarter;  // seconds
constexpr Ptr<F32> RestSpeed{0x107A5AC};             // square of a speed
constexpr Ptr<F32> RollingResistance{0x1084178};
constexpr Ptr<F32> YawDamping = Constant::Three, TiltDamping{0x1084178};

bool AllWheelsTouch(const VehicleStep& step) {
    for (u32 i = 0; i < 4; ++i)
        if (!step.Machine.Get(step.Wheel(i)->*SimWheel::OnGround)) return false;
    return true;
}

}  // namespace

// Adds the weights of the car and its wheels to their forces.
void AddGravity(Cpu& cpu, Ptr<SimCar> car) {
    auto pull = [&cpu](Ptr<SimBody> body) {
        const Vec3 weight = Vec3{F32(), F32(), cpu.Get(Gravity)} * cpu.Get(body->*SimBody::Mass);
        cpu.Put(body->*SimBody::ForceAccum, cpu.Get(body->*SimBody::ForceAccum) + weight);
    };
    pull(car);
    for (u32 i = 0; i < 4; ++i) pull(cpu.Get(car->*SimCar::Wheels + i));
}

// Stops a car that moves very slowly, stands on all wheels and has no throttle. With the brake pressed, this
// ends after a while, so that the car can reverse.
void HoldAtRest(const VehicleStep& step) {
    const F32 zero = step.Get(Constant::Zero), restSpeed = step.Get(RestSpeed);
    if (step.Get(SimCar::Brake) == zero) step.Set(SimCar::RestTimer, F32());
    const F32 time = step.Get(SimCar::RestTimer);
    const bool rests = step.Get(SimCar::Throttle) == zero && time < step.Get(LongestRest) &&
                       SquaredLength(step.Get(SimBody::AngularVelocity)) < restSpeed &&
                       SquaredSpeedOf(step.Machine, step.Car) < restSpeed && AllWheelsTouch(step);
    if (!rests) return;
    step.Set(SimBody::AngularVelocity, step.Get(Constant::ZeroVector));
    CallSlot(step.Machine, From{0xE76867}, step.Car, SimBody::SetLinearVelocity, Constant::ZeroVector);
    step.Set(SimCar::RestTimer, F32(time + step.Dt));
}

// Adds rolling resistance in neutral gear, and air drag if the throttle is released.
void AddDrag(const VehicleStep& step) {
    if (!step.Get(SimCar::OnGround)) return;
    if (step.Get(SimCar::Gear) == 0) {
        const F32 resistance = F32(step.Get(SimBody::Mass) * step.Get(RollingResistance));
        step.Set(SimBody::ForceAccum,
                 step.Get(SimBody::ForceAccum) - LinearVelocityTimes(step.Machine, step.Car, resistance));
    }
    if (step.Get(SimCar::Throttle) == step.Get(Constant::Zero))
        step.Set(SimBody::ForceAccum,
                 step.Get(SimBody::ForceAccum) -
                     LinearVelocityTimesSpeed(step.Machine, step.Car, step.Get(SimCar::Drag)));
}

void DampRotation(const VehicleStep& step) {
    const Vec3 spin = step.Get(SimBody::AngularVelocity);
    auto about = [&spin](const Vec3& axis, F32 damping) { return axis * damping * F32(Dot(axis, spin)); };
    const F32 tilt = step.Get(TiltDamping);
    const Vec3 damping =
        about(step.Up, step.Get(YawDamping)) + (about(step.Left, tilt) + about(step.Forward, tilt));
    step.Set(SimBody::TorqueAccum, step.Get(SimBody::TorqueAccum) - damping);
}

}  // namespace Velmora::Exact::X86

// Calculates the angle of the front wheels, and the force by which they turn the car.
#include <cmath>

#include "physics/translated/vehicle/VehicleStep.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> RadiansPerDegree{0x10E8734}, LeastLag{0x10888A8};
// Speeds to the left; the second is negative.
constexpr Ptr<F32> FastLeftwards{0x1084178}, FastRightwards{0x108A574};
constexpr Ptr<F32> ReverseFactor = Constant::MinusOne;

// Returns the angle for the driver's input. It is smaller at higher speeds.
F32 WantedAngle(const VehicleStep& step) {
    const F32 full =
        F32(step.Get(SimCar::SteerMaxAngle) * step.Get(RadiansPerDegree) * step.Get(SimCar::Steer));
    const F32 stiffness = step.Get(SimCar::SteerStiff);
    if (stiffness == step.Get(Constant::Zero)) return full;
    const F32 bonus = step.Get(SimCar::SteerPowerBonus);
    const F32 fastest =
        F32(bonus * step.Get(Constant::MetresPerKilometre) / step.Get(Constant::SecondsPerHour) +
            step.Get(SimCar::SteerPower));
    const F32 speed = Abs(step.ForwardSpeed);
    return F32(full * F32(std::exp(-(speed > fastest ? fastest : speed) / stiffness)));
}

// Returns the new WantedSteerAngle. Under throttle, it can become smaller or change sides, but it cannot grow
// unless it was 0.
F32 HeldAngle(const VehicleStep& step, F32 wanted) {
    const F32 zero = step.Get(Constant::Zero), held = step.Get(SimCar::WantedSteerAngle);
    const bool sameSide = (wanted > 0 && held > zero) || (wanted < 0 && held < zero);
    const bool hold = step.Get(SimCar::Throttle) > zero && sameSide && Abs(held) < Abs(wanted);
    return hold ? held : wanted;
}

// Returns the new angle of the wheels, which follows the wanted angle with a lag. If the wanted angle is 0 or
// on the other side, the wheels turn to 0 immediately. When the driver steers against a slide, there is no
// lag.
F32 LaggingAngle(const VehicleStep& step, F32 wanted) {
    const F32 zero = step.Get(Constant::Zero), steer = step.Get(SimCar::Steer);
    const bool countersSlide =
        (step.LeftSpeed > step.Get(FastLeftwards) && steer >= zero && step.YawRate < 0) ||
        (step.LeftSpeed < step.Get(FastRightwards) && steer <= zero && step.YawRate > 0);
    if (countersSlide) return wanted;
    const F32 angle = step.Get(SimCar::SteerAngle);
    const bool sameSide = wanted > 0 ? angle >= zero : wanted < 0 && angle <= zero;
    if (!sameSide) return F32();
    const F32 lag = step.Get(SimCar::SteerLag);
    if (!(lag > step.Get(LeastLag))) return wanted;
    return F32(angle + F32((wanted - angle) * step.Dt / lag));
}

}  // namespace

void SetSteeringAngles(const VehicleStep& step) {
    const F32 angle = HeldAngle(step, WantedAngle(step));
    step.Set(SimCar::WantedSteerAngle, angle);
    step.Set(SimCar::SteerAngle, LaggingAngle(step, angle));
}

void AddSteeringForce(VehicleStep& step) {
    Cpu& cpu = step.Machine;
    const Ptr<SimWheel> firstFront = step.Wheel(0);
    const Ptr<SimWheel> secondFront = step.Wheel(1);
    const bool grips = cpu.Get(firstFront->*SimWheel::OnGround) || cpu.Get(secondFront->*SimWheel::OnGround);
    if (!grips || step.Get(SimCar::Drifting)) return;

    const Vec3 backward = -step.Forward;
    const Vec3 across = Normalised(Cross(backward, step.Get(Constant::Up)));
    const Vec3 upward = Normalised(Cross(across, backward));
    const F32 direction = step.Get(SimCar::Gear) < 0 ? step.Get(ReverseFactor) : F32(1);
    const F32 force = F32((step.Get(SimCar::TireMuBase) + step.Get(SimCar::TireMuBonus)) * step.Weight() *
                          step.Get(SimCar::SteerAngle) * direction);
    const F32 mounts =
        F32(cpu.Get(firstFront->*SimWheel::Mount).y + cpu.Get(secondFront->*SimWheel::Mount).y);
    const F32 arm = F32(-(mounts * step.Get(Constant::Half)));
    step.LateralForce = step.LateralForce + across * force;
    step.LateralTorque = step.LateralTorque + upward * force * arm;
}

}  // namespace Velmora::Exact::X86

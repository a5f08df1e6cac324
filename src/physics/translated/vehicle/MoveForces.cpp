// The forces of the skill moves and effects that are running.
#include "physics/translated/vehicle/VehicleStep.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> RollPushWeights{0x1084178}, TurnPushWeights{0x1084178}, TurnPushRate{0x10A1C28};
constexpr Ptr<F32> FirstDriftFactor{0x10E8728}, SecondDriftFactor{0x1089E58};
constexpr Ptr<F32> DriftLeftScale{0x1086F3C}, DriftRightScale{0x10905C4};

Vec3 Upwards(double force) { return {F32(), F32(), F32(force)}; }

}  // namespace

// Pushes one side of the car upwards. Only the torque of this force is added.
void AddRollPush(const VehicleStep& step) {
    if (!step.Get(SimCar::RollPushing)) return;
    const Vec3 arm = Rotate(step.Get(SimBody::Rotation), step.Get(SimCar::RollPushArm));
    step.Add(SimBody::TorqueAccum, Cross(arm, Upwards(step.Weight() * step.Get(RollPushWeights))));
    const F32 time = F32(step.Get(SimCar::RollPushTimer) - step.Dt);
    step.Set(SimCar::RollPushTimer, time);
    if (!(time > 0)) step.Set(SimCar::RollPushing, 0);
}

// Turns the car round, and lifts its tail at first. Once it has turned by more than a right angle, the torque
// follows the direction of its rotation.
void AddTurnPush(const VehicleStep& step) {
    if (!step.Get(SimCar::TurnPushing)) return;
    const Vec3 axis = step.Get(SimCar::TurnPushAxis);
    if (F32(Dot(axis, step.Forward)) < 0) {
        step.Add(SimBody::TorqueAccum, Cross(step.BackwardAxis(), Upwards(step.Weight() * 2)));
        step.Add(SimBody::TorqueAccum, Upwards(step.Weight() * step.Get(TurnPushWeights)));
    } else {
        const F32 across = F32(SquaredLength(Cross(axis, step.Forward)));
        const F32 spin = step.Get(SimBody::AngularVelocity).z;
        step.Add(SimBody::TorqueAccum, Upwards(step.Get(TurnPushRate) * across * spin * step.Weight()));
    }
}

// Pushes the car forwards, at the pitch that it had at the start of the move, and lifts its nose.
void AddSuperStart(VehicleStep& step) {
    if (!step.Get(SimCar::SuperStarting)) return;
    const Vec3 direction =
        Normalised(Vec3{step.Forward.x, step.Forward.y, step.Get(SimCar::SuperStartPitch)});
    const Vec3 weight = direction * step.Get(Constant::WeightPerMass) * step.Get(SimBody::Mass);
    const F32 ramp = F32(1 - step.Get(SimCar::SuperStartTimer));
    const Vec3 lift = weight * step.Get(SimCar::SuperStartRampForce) * ramp;
    const F32 height = Negate(F32(step.Get(SimCar::BoundsSizeY) * step.Get(Constant::One)));
    step.LongitudinalForce = step.LongitudinalForce + weight * step.Get(SimCar::SuperStartForce);
    step.LongitudinalTorque = step.LongitudinalTorque + Cross(step.Up * height, lift);
}

// Makes the car roll during a drift, and presses it down or lifts it, in proportion to speed and steering.
// Then scales all lateral forces and torques.
void AddDrift(VehicleStep& step) {
    if (!step.Get(SimCar::Drifting) || !step.Get(SimCar::OnGround)) return;
    const F32 size = F32(step.Get(FirstDriftFactor) * step.Get(SimBody::Mass) * step.ForwardSpeed *
                         step.Get(SimCar::Steer) * step.Get(SecondDriftFactor) * step.Get(SimCar::DriftRate));
    const Mat3 rotation = step.Get(SimBody::Rotation);
    const F32 scale = step.Get(step.Get(SimCar::DriftLeft) ? DriftLeftScale : DriftRightScale);
    step.LateralTorque = (step.LateralTorque + Rotate(rotation, {F32(), size, F32()})) * scale;
    step.LateralForce = (step.LateralForce - Rotate(rotation, Upwards(size))) * scale;
}

// Halves the car's pitch rate in every step from the start of an air slide until the car has landed.
void DampPitchInAirSlide(const VehicleStep& step) {
    if (!step.Get(SimCar::AirSlideLatch)) return;
    const Vec3 spin = step.Get(SimBody::AngularVelocity);
    const F32 whole = step.Get(Constant::One), half = step.Get(Constant::Half);
    auto part = [&spin](const Vec3& axis, F32 share) { return axis * share * F32(Dot(axis, spin)); };
    step.Set(SimBody::AngularVelocity,
             part(step.Forward, whole) + part(step.Left, half) + part(step.Up, whole));
}

void ClearMoveLatches(const VehicleStep& step) {
    if (!step.Get(SimCar::OnGround)) return;
    if (!step.Get(SimCar::Jumping)) step.Set(SimCar::JumpLatch, 0);
    if (!step.Get(SimCar::AirSliding)) step.Set(SimCar::AirSlideLatch, 0);
}

}  // namespace Velmora::Exact::X86

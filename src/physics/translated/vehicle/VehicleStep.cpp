/*
 * Works out the forces on one car for one step. Damping and gravity come first, then a VehicleStep
 * records the axes and speeds that the later functions share. The wheel forces collect in its four
 * sums, which go to the body's accumulators before drag and the last damping.
 */
#include "physics/translated/vehicle/VehicleStep.h"

#include "physics/runtime/layout/SimWorld.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

// The speeds are computed from the axes, so the axes must stay declared before them.
VehicleStep::VehicleStep(Cpu& cpu, Ptr<SimCar> car)
    : CarAccess{cpu, car},
      Dt(cpu.Get(Get(SimBody::World)->*SimWorld::Dt)),
      Up(UpAxis()),
      Forward(-BackwardAxis()),
      Left(LeftAxis()),
      ForwardSpeed(SpeedAlong(cpu, car, Forward)),
      LeftSpeed(SpeedAlong(cpu, car, Left)),
      YawRate(Dot(Up, Get(SimBody::AngularVelocity))) {}

void StepVehicle(Cpu& cpu, Ptr<SimCar> car) {
    DampBody(cpu, car);
    AddGravity(cpu, car);

    VehicleStep step(cpu, car);
    HoldAtRest(step);
    FilterBrake(step);
    SetSteeringAngles(step);
    RunEngine(step);
    AddWheelForces(step);
    AddRollPush(step);
    AddTurnPush(step);
    AddSuperStart(step);
    AddSteeringForce(step);
    AddDrift(step);
    CountDownBoost(step);
    ChooseGear(step);
    // AddWheelForces resets these sums, so contributions to them must come after it and before
    // this point.
    step.Add(SimBody::ForceAccum, step.LateralForce + step.LongitudinalForce);
    step.Add(SimBody::TorqueAccum, step.LateralTorque + step.LongitudinalTorque);

    AddDrag(step);
    DampPitchInAirSlide(step);
    DampRotation(step);
    ClearMoveLatches(step);
}
ROUTINE(00E76867, Thiscall, StepVehicle)

}  // namespace Velmora::Exact::X86

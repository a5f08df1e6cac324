// The car's driving model: once a tick, the driver's inputs and the state of the car become forces.
//
// StepVehicle in VehicleStep.cpp runs the stages, and their order is part of the result: each sees the car's
// fields as the stages before it left them. What they share beside those fields stands in VehicleStep.
#pragma once

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/vehicle/CarAccess.h"

namespace Velmora::Exact::X86 {

struct VehicleStep : CarAccess {
    VehicleStep(Cpu& cpu, Ptr<SimCar> car);

    // Not rounded.
    double Weight() const { return Get(Constant::WeightPerMass) * Get(SimBody::Mass); }

    const F32 Dt;

    // At the start of the step.
    const Vec3 Up, Forward, Side;
    const F32 ForwardSpeed, SideSpeed, YawRate;

    F32 FrontDrive, RearDrive;  // forces of the engine, each on two wheels

    // What acts on the car across and along it, with its torques.
    Vec3 LateralForce, LateralTorque, LongitudinalForce, LongitudinalTorque;
};

void StepVehicle(Cpu& cpu, Ptr<SimCar> car);

// ChassisForces.cpp
void AddGravity(Cpu& cpu, Ptr<SimCar> car);
void HoldAtRest(const VehicleStep& step);
void SlowDown(const VehicleStep& step);
void DampRotation(const VehicleStep& step);

// Steering.cpp
void SetSteeringAngles(const VehicleStep& step);
void AddSteeringForce(VehicleStep& step);

// EngineAndGears.cpp
void RunEngine(VehicleStep& step);
void ChooseGear(const VehicleStep& step);

// TyresAndBrakes.cpp
void FilterBrake(const VehicleStep& step);
void AddWheelForces(VehicleStep& step);

// Boost.cpp
void CountDownBoost(const VehicleStep& step);

// MoveForces.cpp
void PushRoll(const VehicleStep& step);
void PushTurn(const VehicleStep& step);
void AddSuperStart(VehicleStep& step);
void AddDrift(VehicleStep& step);
void SteadyAirSlide(const VehicleStep& step);
void ClearMoveLatches(const VehicleStep& step);

}  // namespace Velmora::Exact::X86

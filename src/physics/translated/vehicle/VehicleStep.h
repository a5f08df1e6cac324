// Calculates the forces on the car in each tick, from the driver's inputs and the state of the car.
//
// StepVehicle (VehicleStep.cpp) calls the functions below. The order there matters, because each one uses
// fields of the car that the earlier ones have changed. VehicleStep holds the other values that they share.
#pragma once

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/vehicle/CarAccess.h"

namespace Velmora::Exact::X86 {

struct VehicleStep : CarAccess {
    VehicleStep(Cpu& cpu, Ptr<SimCar> car);

    // The car's weight as a force. It is not rounded to single precision.
    double Weight() const { return Get(Constant::WeightPerMass) * Get(SimBody::Mass); }

    const F32 Dt;  // length of the step in seconds

    // The car's axes and motion at the start of the step. Positive yaw rates turn the car to the left.
    const Vec3 Up, Forward, Left;
    const F32 ForwardSpeed, LeftSpeed, YawRate;

    F32 FrontDrive, RearDrive;  // the engine's force on each axle

    // The sums of the forces across and along the car, and their torques. StepVehicle adds them to the body.
    Vec3 LateralForce, LateralTorque, LongitudinalForce, LongitudinalTorque;
};

void StepVehicle(Cpu& cpu, Ptr<SimCar> car);

// ChassisForces.cpp
void AddGravity(Cpu& cpu, Ptr<SimCar> car);
void HoldAtRest(const VehicleStep& step);
void AddDrag(const VehicleStep& step);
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

// MoveForces.cpp: the skill moves that are running
void AddRollPush(const VehicleStep& step);
void AddTurnPush(const VehicleStep& step);
void AddSuperStart(VehicleStep& step);
void AddDrift(VehicleStep& step);
void DampPitchInAirSlide(const VehicleStep& step);
void ClearMoveLatches(const VehicleStep& step);  // after the landing, marks jumps and air slides as over

}  // namespace Velmora::Exact::X86

// Creates and places the wheels of a car. They are bodies of their own, with the rotation of the car.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact::X86 {

Ptr<SimWheel> ConstructWheel(Cpu& cpu, Ptr<SimWheel> wheel);

// Places the wheel at its mount on a car with the given position and rotation.
void PlaceWheel(Cpu& cpu, Ptr<SimWheel> wheel, const Vec3& position, Ptr<Mat3> rotation);

}  // namespace Velmora::Exact::X86

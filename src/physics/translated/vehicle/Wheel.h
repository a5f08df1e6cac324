// The wheels of a car: bodies of their own, which keep the car's rotation.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact::X86 {

Ptr<SimWheel> ConstructWheel(Cpu& cpu, Ptr<SimWheel> wheel);

// Puts the wheel where its mount is on a car of that position and rotation.
void PlaceWheel(Cpu& cpu, Ptr<SimWheel> wheel, const Vec3& position, Ptr<Mat3> rotation);

}  // namespace Velmora::Exact::X86

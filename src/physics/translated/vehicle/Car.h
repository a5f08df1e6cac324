// The car as an object.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact::X86 {

// With four new wheels, and without tuning.
Ptr<SimCar> ConstructCar(Cpu& cpu, Ptr<SimCar> car);
void DestroyCar(Cpu& cpu, Ptr<SimCar> car);

}  // namespace Velmora::Exact::X86

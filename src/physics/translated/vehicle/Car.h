// Creates and destroys the emulated car.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimCar.h"

namespace Velmora::Exact::X86 {

// Initialises a car with four new wheels. Its parameters are 0 until SetUpCar (CarSetUp.cpp) has run.
Ptr<SimCar> ConstructCar(Cpu& cpu, Ptr<SimCar> car);
void DestroyCar(Cpu& cpu, Ptr<SimCar> car);

}  // namespace Velmora::Exact::X86

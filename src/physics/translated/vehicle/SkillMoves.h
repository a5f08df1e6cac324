// The skill moves of a car.
#pragma once

#include "physics/translated/vehicle/CarAccess.h"

namespace Velmora::Exact::X86 {

// A jump turns the car about its side axis when it begins, and back when it ends.
void KickPitch(const CarAccess& car, F32 factor);

}  // namespace Velmora::Exact::X86

// Shared by SkillMoves.cpp, which starts a jump, and CarMotion.cpp, which ends it.
#pragma once

#include "physics/translated/vehicle/CarAccess.h"

namespace Velmora::Exact::X86 {

// Changes the car's pitch rate in proportion to the strength of the jump.
void KickPitch(const CarAccess& car, F32 factor);

}  // namespace Velmora::Exact::X86

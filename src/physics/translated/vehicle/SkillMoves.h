// What the start and the end of a jump have in common. The skill moves are in SkillMoves.cpp.
#pragma once

#include "physics/translated/vehicle/CarAccess.h"

namespace Velmora::Exact::X86 {

// Changes the car's pitch rate in proportion to the strength of the jump.
void KickPitch(const CarAccess& car, F32 factor);

}  // namespace Velmora::Exact::X86

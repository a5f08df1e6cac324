// Turns the contacts of the last pass into constraint rows.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/lib/VectorMath.h"
#include "physics/translated/world/ConstraintRows.h"

namespace Velmora::Exact::X86 {

struct Directions {
    Vec3 First, Second;
};

// Two directions at right angles to a unit normal and to each other.
Directions Perpendicular(Cpu& cpu, const Vec3& normal);

void RespondToTerrain(Cpu& cpu, Ptr<SimBody> body);

// Does nothing when `skip` is set.
void RespondToBody(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other, u8 skip);

}  // namespace Velmora::Exact::X86

// Turns the contacts of the last pass into constraint rows.
#pragma once

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/world/ConstraintRows.h"

namespace Velmora::Exact::X86 {

struct Directions {
    Vec3 First, Second;
};

// Two directions at right angles to a unit normal and to each other.
Directions Perpendicular(Cpu& cpu, const Vec3& normal);

// A contact of two bodies: how it acts on both, and how they meet there.
struct PairContact {
    PairContact(Cpu& cpu, Ptr<SimBody> a, Ptr<SimBody> b, u8 contact, F32 usualRestitution);

    Vec3 Normal;              // towards a
    Vec3 AngularA, AngularB;  // parts of the bodies' spins, for the normal and for its opposite
    F32 Restitution;          // the usual one where neither body bounces
    F32 Speed;                // negative when they approach; at most what bouncing bodies bounce with
};

void RespondToTerrain(Cpu& cpu, Ptr<SimBody> body);

// Does nothing when `skip` is set.
void RespondToBody(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other, u8 skip);

}  // namespace Velmora::Exact::X86

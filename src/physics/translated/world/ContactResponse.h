// Adds constraint rows to the world for the contacts in ContactBuffer.
#pragma once

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/SimBody.h"
#include "physics/translated/world/ConstraintRows.h"

namespace Velmora::Exact::X86 {

struct Directions {
    Vec3 First, Second;
};

// Returns two unit directions that are perpendicular to a unit normal and to each other.
Directions Perpendicular(Cpu& cpu, const Vec3& normal);

// The values that a constraint row needs for a contact between two bodies.
struct PairContact {
    // `contact` is an index of ContactBuffer.
    PairContact(Cpu& cpu, Ptr<SimBody> a, Ptr<SimBody> b, u8 contact, F32 usualRestitution);

    Vec3 Normal;              // from b towards a
    Vec3 AngularA, AngularB;  // ConstraintRow::Side::Angular of both bodies
    F32 Restitution;  // the sum for the bodies that bounce off others, or usualRestitution if none does
    // The speed at which the bodies separate along the normal; negative if they approach. For a body that
    // bounces off others, a separation or an approach slower than its BounceSpeedMin counts as an approach at
    // that speed.
    F32 Speed;
};

// Adds rows for the contacts of the body with the terrain.
void RespondToTerrain(Cpu& cpu, Ptr<SimBody> body);

// Adds rows for the contacts between two bodies, unless one of them is a sensor.
void RespondToBody(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other, u8 isSensor);

}  // namespace Velmora::Exact::X86

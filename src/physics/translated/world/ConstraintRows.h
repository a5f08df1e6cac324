// The constraint rows of one step of the world: each holds back the motion of one or two bodies along one
// direction.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimWorld.h"

namespace Velmora::Exact::X86 {

struct ConstraintRow {
    struct Side {
        Ptr<SimBody> Body;
        Vec3 Linear{}, Angular{};  // what the row takes of the body's velocities
        F32 ForceScale = F32(1), TorqueScale = F32(1);
    };

    Side A{}, B{};  // a B without a body is the static world
    F32 Softness{};
    F32 Target{};  // speed along the row after the step
    F32 Lo{}, Hi{};
    i32 FrictionIndex = -1;  // the row whose solution scales the bounds
};

// The number of the new row, or -1 when the world has no room for it.
i32 AppendRow(Cpu& cpu, Ptr<SimWorld> world, const ConstraintRow& row);

}  // namespace Velmora::Exact::X86

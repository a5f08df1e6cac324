// Adds constraint rows to the world for the current step. A row limits the motion of one or two bodies in one
// direction.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimWorld.h"

namespace Velmora::Exact::X86 {

struct ConstraintRow {
    struct Side {
        Ptr<SimBody> Body;
        // The row's speed is the dot product of Linear and the linear velocity, plus that of Angular and the
        // angular velocity, summed over both bodies. The solver's force acts on the body along the same
        // vectors, multiplied by the scales.
        Vec3 Linear{}, Angular{};
        F32 ForceScale = F32(1), TorqueScale = F32(1);
    };

    Side A{}, B{};           // if B has no body, the row connects A with the terrain
    F32 Softness{};          // 0 is rigid
    F32 Target{};            // the speed that the row should have after the step
    F32 Lo{}, Hi{};          // least and greatest force
    i32 FrictionIndex = -1;  // the row whose force scales Hi (Lo counts as -Hi), or -1 for constant limits
};

// Returns the index of the new row, or -1 if the world has no space for another one.
i32 AppendRow(Cpu& cpu, Ptr<SimWorld> world, const ConstraintRow& row);

}  // namespace Velmora::Exact::X86

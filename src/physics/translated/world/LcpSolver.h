// The constraint solver of the rigid-body world: a linear complementarity problem with bounds, in which the
// bounds of a friction row follow the solution of its normal row.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// A problem as it stands in emulated memory. Only the lower triangle of the matrix counts; its rows lie
// RowCount elements apart.
struct LcpProblem {
    static constexpr u32 Vtable = 0x10E8BD0;

    u32 VtablePointer = Vtable;
    i32 RowCount;
    Ptr<F32> Matrix, Solution, Rhs, Slack;
    i32 UnboundedCount;
    Ptr<F32> Lo, Hi;
    Ptr<i32> FrictionIndex;
};
static_assert(sizeof(LcpProblem) == 40);

// Fills Solution and Slack, and leaves the other arrays permuted and overwritten. Counts the leading rows
// without bounds that it found in UnboundedCount.
void SolveLcp(Cpu& cpu, LcpProblem& problem);

}  // namespace Velmora::Exact::X86

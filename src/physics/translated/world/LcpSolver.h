// Solves the linear complementarity problem (LCP) of an island: finds the forces of its constraint rows,
// which are limited by bounds. The bounds of a friction row are proportional to the force of its normal row.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

// A problem as the PC program stores it: find a solution x and a slack w with Matrix x = Rhs + w, where each
// x is between Lo and Hi, and w is 0 unless x is at one of them. Only the lower triangle of the matrix is
// read. All arrays have one element for each row of the matrix.
struct LcpProblem {
    static constexpr u32 Vtable = 0x10E8BD0;

    u32 VtablePointer = Vtable;
    i32 RowCount;
    Ptr<F32> Matrix, Solution, Rhs, Slack;
    i32 UnboundedCount;  // number of rows at the start that are known to have no bounds
    Ptr<F32> Lo, Hi;

    // For each row, the index of the row whose solution scales Hi, or -1. If there is one, Lo counts as -Hi.
    // This address is 0 if there is no friction.
    Ptr<i32> FrictionIndex;
};
static_assert(sizeof(LcpProblem) == 40);

// Fills Solution and Slack. The other arrays are reordered and overwritten. Sets UnboundedCount to the number
// of all rows without bounds.
void SolveLcp(Cpu& cpu, LcpProblem& problem);

}  // namespace Velmora::Exact::X86

#include "physics/translated/world/LcpSolver.h"

#include <algorithm>
#include <optional>

#include "physics/runtime/layout/SimWorld.h"
#include "physics/translated/world/LcpPivoting.h"

namespace Velmora::Exact::X86 {

namespace {

// A problem without any bounds needs no pivoting: it is a system of linear equations.
template <class View> void Solve(Lcp::Problem<View>& p, View view, const Lcp::Constants& images) {
    const i32 n = p.RowCount;
    if (p.UnboundedCount < n) return Lcp::PivotingSolver<View>(p, view, images).Solve();
    Lcp::Factorise(p.Matrix, p.Slack, n, n);
    Lcp::SolveFactorised(p.Matrix, p.Slack, p.Rhs, n, n);
    Lcp::Copy(p.Rhs, n, p.Solution);
    for (i32 i = 0; i < n; ++i) p.Slack[i] = F32();
}

// Returns the problem with host pointers to its arrays. Returns nothing if an array has no host pointer, or
// if a size or an index is invalid: PagedView handles these cases like the PC program.
std::optional<Lcp::Problem<Lcp::HostView>> WithHostPointers(Cpu& cpu, const LcpProblem& p) {
    if (p.RowCount <= 0 || p.RowCount > static_cast<i32>(SimWorld::MaxRows) || p.UnboundedCount < 0)
        return {};
    const u32 n = static_cast<u32>(p.RowCount);
    auto hostPointer = [&](auto array, u32 count) { return cpu.HostPointer(array, count); };
    const Lcp::Problem<Lcp::HostView> host{p.RowCount,
                                           hostPointer(p.Matrix, n * n),
                                           hostPointer(p.Solution, n),
                                           hostPointer(p.Rhs, n),
                                           hostPointer(p.Slack, n),
                                           p.UnboundedCount,
                                           hostPointer(p.Lo, n),
                                           hostPointer(p.Hi, n),
                                           p.FrictionIndex ? hostPointer(p.FrictionIndex, n) : nullptr};
    if (!host.Matrix || !host.Solution || !host.Rhs || !host.Slack || !host.Lo || !host.Hi) return {};
    if (!p.FrictionIndex) return host;
    if (!host.FrictionIndex || std::any_of(host.FrictionIndex, host.FrictionIndex + n,
                                           [n](i32 k) { return k >= static_cast<i32>(n); }))
        return {};
    return host;
}

}  // namespace

void SolveLcp(Cpu& cpu, LcpProblem& p) {
    const Lcp::Constants images(cpu);
    if (auto host = WithHostPointers(cpu, p)) {
        const u32 bytes = static_cast<u32>(Lcp::PivotingSolver<Lcp::HostView>::WorkspaceBytes(p.RowCount));
        if (u8* free = cpu.HostPointer(Ptr<u8>((cpu.esp - bytes) & ~7u), bytes)) {
            Solve(*host, {free}, images);
            p.UnboundedCount = host->UnboundedCount;
            return;
        }
    }
    const u32 bytes = static_cast<u32>(Lcp::PivotingSolver<Lcp::PagedView>::WorkspaceBytes(p.RowCount));
    auto paged = [&](auto array) { return PagedArray(cpu, array); };
    Lcp::Problem<Lcp::PagedView> problem{p.RowCount,   paged(p.Matrix), paged(p.Solution),
                                         paged(p.Rhs), paged(p.Slack),  p.UnboundedCount,
                                         paged(p.Lo),  paged(p.Hi),     paged(p.FrictionIndex)};
    Solve(problem, {cpu, cpu.esp - bytes}, images);
    p.UnboundedCount = problem.UnboundedCount;
}

// The PC program calls the solver in two ways: with a problem that is already in the object (SolveInPlace),
// or with the parts of the problem as arguments (ConstructAndSolve).
void SolveInPlace(Cpu& cpu, Ptr<LcpProblem> self) {
    LcpProblem problem = cpu.Get(self);
    SolveLcp(cpu, problem);
    cpu.Put(self, problem);
}
ROUTINE(00E8DC78, Thiscall, SolveInPlace)

Ptr<LcpProblem> ConstructAndSolve(Cpu& cpu, Ptr<LcpProblem> self, i32 rows, Ptr<F32> matrix,
                                  Ptr<F32> solution, Ptr<F32> rhs, Ptr<F32> slack, i32 unbounded, Ptr<F32> lo,
                                  Ptr<F32> hi, Ptr<i32> friction) {
    LcpProblem problem{.RowCount = rows,
                       .Matrix = matrix,
                       .Solution = solution,
                       .Rhs = rhs,
                       .Slack = slack,
                       .UnboundedCount = unbounded,
                       .Lo = lo,
                       .Hi = hi,
                       .FrictionIndex = friction};
    SolveLcp(cpu, problem);
    cpu.Put(self, problem);
    return self;
}
ROUTINE(00E8DBF6, Thiscall, ConstructAndSolve)

void DestroyLcpProblem(Cpu& cpu, Ptr<LcpProblem> self) { cpu.Put(self.As<u32>(), LcpProblem::Vtable); }
ROUTINE(00E8DC66, Thiscall, DestroyLcpProblem)

}  // namespace Velmora::Exact::X86

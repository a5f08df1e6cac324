// Measures the constraint solver, once in emulated memory and once on ordinary arrays.
#include <benchmark/benchmark.h>

#include "physics/translated/world/LcpPivoting.h"
#include "standins/physics/ContactProblem.h"

namespace Velmora::Exact::X86 {
namespace {

// Returns how many of the rows have no bounds. 16 rows stand for a driving car: 12 for its suspension, which
// are unbounded, and four for contacts with the ground.
i32 Unbounded(i32 rows) { return rows == 16 ? 12 : 0; }

void SolveEmulated(benchmark::State& state) {
    Cpu cpu;
    PutSolverConstants(cpu);
    cpu.esp = 0x0FF00000;
    const i32 rows = static_cast<i32>(state.range(0));
    const ContactProblem given(rows, Unbounded(rows));
    const LcpProblem problem = given.PutInto(cpu, 0x70000000);
    const u32 bytes = problem.FrictionIndex.Address + 4 * static_cast<u32>(rows) - problem.Matrix.Address;
    const ByteBuffer original = cpu.Read(problem.Matrix.Address, static_cast<i32>(bytes));
    for (auto _ : state) {
        cpu.Map(problem.Matrix.Address, original);
        LcpProblem solver = problem;
        SolveLcp(cpu, solver);
    }
}
BENCHMARK(SolveEmulated)->Arg(16)->Arg(64)->Arg(256);

void SolvePlain(benchmark::State& state) {
    Cpu cpu;
    PutSolverConstants(cpu);
    const Lcp::Constants images(cpu);
    const i32 rows = static_cast<i32>(state.range(0));
    const ContactProblem given(rows, Unbounded(rows));
    ContactProblem p = given;
    std::vector<u64> workspace(Lcp::PivotingSolver<Lcp::HostView>::WorkspaceBytes(rows) / 8 + 1);
    for (auto _ : state) {
        p = given;
        Lcp::Problem<Lcp::HostView> problem{rows,         p.Matrix.data(), p.Solution.data(),
                                            p.Rhs.data(), p.Slack.data(),  0,
                                            p.Lo.data(),  p.Hi.data(),     p.Friction.data()};
        Lcp::PivotingSolver<Lcp::HostView>(problem, {reinterpret_cast<u8*>(workspace.data())}, images)
            .Solve();
        benchmark::DoNotOptimize(p.Solution.data());
    }
}
BENCHMARK(SolvePlain)->Arg(16)->Arg(64)->Arg(256);

}  // namespace
}  // namespace Velmora::Exact::X86

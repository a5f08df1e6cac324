// Tests that the constraint solver finds valid solutions, and the same bits on every machine.
#include "physics/runtime/layout/Routines.h"
#include "physics/translated/world/LcpSolver.h"

#include <gtest/gtest.h>

#include <random>
#include <tuple>

#include "standins/physics/ContactProblem.h"

namespace Velmora::Exact::X86 {
namespace {

// Gives constraint problems to the solver in emulated memory, and checks both the mathematics and
// the exact bits of the solutions. A ContactProblem keeps the original numbers in host memory, and
// PutInto writes them as arrays and returns the pointers to them. SolveLcp then fills Solution and
// Slack, which the tests check against the originals, so it does not matter if the solver changes
// its arrays. The last test calls the routines for matrix factors in the order in which they
// depend on each other.
constexpr u32 Arrays = 0x70000000, Stack = 0x0FF00000;

struct LcpSolverTest : testing::Test {
    // The constants must be in memory before a solver runs, and a test also reads its infinite
    // bounds from them. Routines called by address need a stack as well.
    LcpSolverTest() {
        PutSolverConstants(cpu);
        cpu.esp = Stack;
    }
    Cpu cpu;
};

// A hook for write accesses makes the solver use PagedView instead of HostView.
TEST_F(LcpSolverTest, FindsTheSameValidSolutionInHostAndEmulatedMemory) {
    struct Case {
        i32 Rows, Unbounded;
        u32 Hash;
    };
    for (const Case& c : {Case{1, 0, 1288647517}, Case{16, 12, 3072010164}, Case{14, 14, 2059573693},
                          Case{63, 0, 1325495792}, Case{90, 5, 2897912939}}) {
        const ContactProblem given(c.Rows, c.Unbounded);
        for (bool hooked : {false, true}) {
            // The arrays are written anew for each pass, so the second one does not start from
            // what the first left there.
            LcpProblem problem = given.PutInto(cpu, Arrays);
            if (hooked) cpu.SetOnWrite([](u32, i32) {});
            SolveLcp(cpu, problem);
            // The hook is taken off again, so the next case starts without it.
            cpu.SetOnWrite(nullptr);
            EXPECT_EQ(problem.UnboundedCount, c.Unbounded);

            std::vector<F32> x, w;
            // The start value and the factor 16777619 are those of the FNV-1a hash, applied to
            // whole 32-bit words instead of bytes. Solution and slack alternate, and overflow
            // wraps around, as is normal for unsigned numbers.
            u32 hash = 2166136261;
            for (u32 i = 0; i < given.Rhs.size(); ++i) {
                x.push_back(cpu.Get(problem.Solution + i));
                w.push_back(cpu.Get(problem.Slack + i));
                for (F32 value : {x[i], w[i]}) hash = (hash ^ std::bit_cast<u32>(value)) * 16777619;
            }
            EXPECT_EQ(hash, c.Hash) << c.Rows;
            for (u32 i = 0; i < x.size(); ++i) {
                // A solution has to satisfy slack = matrix * x - right side. The product is summed
                // in double, which keeps rounding errors of the check itself small.
                double product = -given.Rhs[i];
                for (u32 j = 0; j < x.size(); ++j) product += given.Matrix[i * x.size() + j] * x[j];
                EXPECT_NEAR(product, w[i], 1e-3) << c.Rows << " row " << i;
                // The checks below are for variables with a lower bound of 0 and no upper one.
                // Friction rows and unbounded rows may be negative, so they are left out.
                if (given.Friction[i] >= 0 || i < static_cast<u32>(c.Unbounded)) continue;
                EXPECT_GE(x[i], 0);
                EXPECT_GE(w[i], 0);
                // At least one of the two must be exactly 0: a contact either pushes or separates,
                // but not both.
                EXPECT_EQ(x[i] * w[i], 0);
            }
        }
    }
}

// Other tests solve contacts. Here, variables have bounds of all kinds, and some slacks are exactly 0.
TEST_F(LcpSolverTest, KeepsToBoundsOfAllKinds) {
    const F32 most = cpu.Get(Constant::NoUpperBound), least = cpu.Get(Constant::NoLowerBound);
    // All these ranges contain 0, and the third one allows nothing else.
    const std::pair<F32, F32> bounds[] = {{F32(), most},         {F32(-0.25), F32(0.5)}, {F32(), F32()},
                                          {F32(-0.125), most},   {least, F32(0.25)},     {F32(-2), F32(0.5)},
                                          {F32(), F32(0.03125)}, {least, F32()},         {least, most}};
    std::mt19937 random(3);
    int solved = 0;
    u32 hash = 2166136261;
    for (int i = 0; i < 400; ++i) {
        ContactProblem given(1 + i % 12);
        for (std::size_t row = 0; row < given.Rhs.size(); ++row) {
            std::tie(given.Lo[row], given.Hi[row]) = bounds[random() % std::size(bounds)];
            // A negative value marks a row without friction, so the bounds set above are the ones
            // that apply.
            given.Friction[row] = -1;
            // About one right side in four is exactly 0, which makes slacks of exactly 0 likely.
            given.Rhs[row] = random() % 4 ? F32(random() / 2147483648.0 - 1) : F32();
        }
        LcpProblem problem = given.PutInto(cpu, Arrays);
        SolveLcp(cpu, problem);
        bool isSolved = true;
        for (u32 row = 0; row < given.Rhs.size(); ++row) {
            const F32 x = cpu.Get(problem.Solution + row), w = cpu.Get(problem.Slack + row);
            for (const F32 value : {x, w}) hash = (hash ^ std::bit_cast<u32>(value)) * 16777619;
            // A positive slack is allowed only at the lower bound and a negative one only at the
            // upper bound. With bounds of -0.25 and 0.5, x = 0.5 may have a slack of -1, but x =
            // 0.1 needs a slack of 0.
            isSolved &= given.Lo[row] <= x && x <= given.Hi[row] && (w <= 0 || x == given.Lo[row]) &&
                        (w >= 0 || x == given.Hi[row]);
        }
        solved += isSolved;
    }
    // Like the PC program, the solver gives up if a variable at a bound leaves no room for a step.
    EXPECT_EQ(solved, 395);
    // The hash also covers the problems that were not solved, so giving up must leave the same
    // bits, too.
    EXPECT_EQ(hash, 2823647133);
}

TEST_F(LcpSolverTest, RemovingARowLeavesTheFactorsOfTheSmallerMatrix) {
    constexpr u32 n = 9;
    const ContactProblem given(n);
    // The small arrays are 0x100 bytes apart, which is room for 64 values each, while n is 9.
    const u32 rowPointers = 0x1000, chosen = 0x1100, diagonal = 0x1200, rhs = 0x1300, factor = 0x2000;
    // Removes the first, a middle and the last row, as these leave different parts of the factors
    // to be updated.
    for (u32 removed : {0u, 4u, 8u}) {
        const LcpProblem problem = given.PutInto(cpu, Arrays);
        // The matrix is needed twice: Factorise overwrites this copy, while the row pointers refer
        // to the untouched one.
        given.PutInto(cpu, factor);
        for (u32 i = 0; i < n; ++i) {
            cpu.W32(rowPointers + 4 * i, (problem.Matrix + i * n).Address);
            cpu.W32(chosen + 4 * i, i);
        }
        cpu.Invoke(Routines::Factorise, 0, {factor, diagonal, n, n});
        // The stack pointer is put back after each call, so all calls start from the same place.
        cpu.esp = Stack;
        cpu.Invoke(Routines::RemoveFactorRow, 0, {rowPointers, chosen, factor, diagonal, n, n, removed, n});
        cpu.esp = Stack;
        for (u32 i = 0; i < n - 1; ++i) cpu.Put(Ptr<F32>(rhs) + i, F32(i + 1));
        // The matrix has one row less now, but its rows are still n values apart in memory. The
        // solution replaces the right side.
        cpu.Invoke(Routines::SolveFactorised, 0, {factor, diagonal, rhs, n - 1, n});
        cpu.esp = Stack;
        for (u32 i = 0; i < n - 1; ++i) {
            double sum = 0;
            for (u32 j = 0; j < n - 1; ++j)
                sum +=
                    given.Matrix[(i + (i >= removed)) * n + j + (j >= removed)] * cpu.Get(Ptr<F32>(rhs) + j);
            EXPECT_NEAR(sum, i + 1, 0.01) << removed;
        }
    }
}

}  // namespace
}  // namespace Velmora::Exact::X86

// Constraint problems for tests and benchmarks of the solver. Their rows connect random pairs of bodies, but
// are the same on every machine.
#pragma once

#include <random>
#include <vector>

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/world/LcpSolver.h"

namespace Velmora::Exact::X86 {

// Writes the constants that the solver reads from the PC program's memory.
inline void PutSolverConstants(Cpu& cpu) {
    cpu.Put(Constant::One, F32(1));
    cpu.Put(Constant::Half, F32(0.5));
    cpu.Put(Constant::RootOfHalf, F32(0.70710678));
    cpu.Put(Constant::MinusOne, F32(-1));
    cpu.Put(Constant::NoUpperBound, F32(3.4028234663852886e38));
    cpu.Put(Constant::NoLowerBound, F32(-3.4028234663852886e38));
}

struct ContactProblem {
    std::vector<F32> Matrix, Solution, Rhs, Slack, Lo, Hi;
    std::vector<i32> Friction;

    // The first `unbounded` rows have no bounds. The others are contacts with three rows each: one along the
    // normal, and two for friction.
    explicit ContactProblem(i32 rows, i32 unbounded = 0)
        : Matrix(static_cast<std::size_t>(rows * rows)),
          Solution(static_cast<std::size_t>(rows)),
          Rhs(Solution),
          Slack(Solution),
          Lo(Solution),
          Hi(Solution),
          Friction(Solution.size(), -1) {
        const std::size_t n = Solution.size();
        const std::size_t bodies = n / 4 + 2;
        std::mt19937 random(static_cast<u32>(rows));
        auto number = [&random] { return random() / 2147483648.0 - 1; };
        std::vector<double> terms(n * bodies * 6);
        for (std::size_t i = 0; i < n; ++i) {
            for (std::size_t body : {random() % bodies, random() % bodies})
                for (std::size_t k = 0; k < 6; ++k) terms[(i * bodies + body) * 6 + k] = number();
            const std::size_t contact = i - static_cast<std::size_t>(unbounded);
            Rhs[i] = F32(number() + 0.5);
            Hi[i] = F32(3.4028234663852886e38);
            if (i < static_cast<std::size_t>(unbounded)) {
                Lo[i] = F32(-Hi[i]);
            } else if (contact % 3) {
                Hi[i] = F32(0.6);
                Lo[i] = F32(-0.6);
                Friction[i] = static_cast<i32>(i - contact % 3);
            }
        }
        for (std::size_t i = 0; i < n; ++i)
            for (std::size_t j = 0; j < n; ++j) {
                double sum = i == j ? 0.01 : 0;
                for (std::size_t k = 0; k < bodies * 6; ++k)
                    sum += terms[i * bodies * 6 + k] * terms[j * bodies * 6 + k];
                Matrix[i * n + j] = F32(sum);
            }
    }

    // Copies the arrays to emulated memory, one after the other from `address` on.
    LcpProblem PutInto(Cpu& cpu, u32 address) const {
        auto put = [&]<class T>(const std::vector<T>& array) {
            const Ptr<T> start(address);
            for (const T& element : array) cpu.Put(Ptr<T>(std::exchange(address, address + 4)), element);
            return start;
        };
        return {.RowCount = static_cast<i32>(Solution.size()),
                .Matrix = put(Matrix),
                .Solution = put(Solution),
                .Rhs = put(Rhs),
                .Slack = put(Slack),
                .UnboundedCount = 0,
                .Lo = put(Lo),
                .Hi = put(Hi),
                .FrictionIndex = put(Friction)};
    }
};

}  // namespace Velmora::Exact::X86

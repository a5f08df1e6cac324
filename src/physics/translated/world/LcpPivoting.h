// The pivoting method with which the constraint solver solves a linear complementarity problem: it finds x
// and w with A x = b + w, where each x is between its bounds, and its w is 0 unless x is at a bound. At the
// lower bound, w is positive or 0, at the upper bound negative or 0. (x is the force of a constraint row, w
// how far its speed after the step is above the target, divided by the length of the step.)
//
// The solver handles one variable after the other. The arrays are reordered in place, so that they always
// start with the free variables, whose w is 0 and whose part of A is factorised, followed by the variables at
// a bound, and then by those that are still to be handled.
#pragma once

#include <utility>

#include "physics/runtime/cpu/PagedArray.h"
#include "physics/translated/world/LcpKernels.h"

namespace Velmora::Exact::X86::Lcp {

// The solver works on arrays in host memory (HostView), which is fast, or in emulated memory (PagedView),
// which always works. A view has the types of the arrays, and allocates the solver's own arrays one after the
// other.
struct HostView {
    using Floats = F32*;
    using Ints = i32*;
    using Rows = F32**;
    u8* NextFree;

    template <class Array> Array Allocate(i64 count) {
        return reinterpret_cast<Array>(std::exchange(
            NextFree, NextFree + static_cast<std::size_t>(count) * sizeof(std::iter_value_t<Array>)));
    }
};

struct PagedView {
    using Floats = PagedArray<F32>;
    using Ints = PagedArray<i32>;
    using Rows = PagedArray<Floats>;
    Cpu& Memory;
    u32 NextFree;

    template <class Array> Array Allocate(i64 count) {
        return {Memory, std::exchange(NextFree, NextFree + 4 * static_cast<u32>(count))};
    }
};

// The fields of LcpProblem, with the types of a view.
template <class View> struct Problem {
    i32 RowCount;
    typename View::Floats Matrix, Solution, Rhs, Slack;
    i32 UnboundedCount;
    typename View::Floats Lo, Hi;
    typename View::Ints FrictionIndex;
};

// The variables in their current order, and the two sets. The parameters i and j of its functions are indices
// of variables.
template <class View> struct State {
    using Floats = typename View::Floats;
    using Ints = typename View::Ints;

    i32 RowCount;
    i64 RowStride;          // from one row of Matrix and Factor to the next, in elements
    i32 UnboundedCount;     // number of variables without bounds; they come first, and are always free
    typename View::Rows A;  // the address of each row of Matrix; only the lower triangle is valid
    Floats Matrix, X, B, W, Lo, Hi;
    Floats Factor, InvDiag;  // L and 1 / D of the free variables' part of A
    // The new row of L if the current variable becomes free: once multiplied by D, and once not.
    Floats NewRowTimesD, NewRow;
    Floats Scratch;
    Ints AtHigh;           // for each variable at a bound: 1 at the upper bound, 0 at the lower one
    Ints Friction;         // for each variable, the caller's row whose x scales its bounds, or -1
    Ints Permutation;      // for each variable, its row in the caller's problem
    Ints FactorVariables;  // for each row of Factor, its variable
    i32 FreeCount, AtBoundCount;
    Floats Spare;  // working memory of 3 * RowCount elements for the kernels
    Constants PcConstants;

    // Moves the variables without bounds to the front, those with friction to the end, and solves for the
    // former. They stay free from then on.
    void Prepare();

    // Adds variable i, which must directly follow the two sets, to the variables at a bound.
    void AppendAtBound(i32 i, i32 high) {
        AtHigh[i] = high;
        ++AtBoundCount;
    }

    // Adds variable i, for which NewRow must have been computed, to the free variables.
    void AppendFree(i32 i);

    // Moves variable i from the variables at a bound to the free ones.
    void MoveToFree(i32 i);

    // Moves variable i from the free variables to those at a bound.
    void MoveToBound(i32 i);

    // Computes NewRow for variable i. Unless onlyNewRow is set, also computes in `dx` how much x of each free
    // variable changes if x of variable i increases (`up`) or decreases by 1.
    void ComputeDirection(Floats dx, i32 i, bool up, bool onlyNewRow);

    // The product of row i of A and a vector, over the variables of one set.
    F32 RowTimesFree(i32 i, Floats q) const { return RowTimesRange(i, q, 0, FreeCount); }
    F32 RowTimesAtBound(i32 i, Floats q) const {
        return RowTimesRange(i, q, FreeCount, FreeCount + AtBoundCount);
    }

    // These three set the elements of p for the variables at a bound:
    void MultiplyAtBound(Floats p, Floats q) const;             // p = A q, over the free variables
    void AddMatrixRowAtBound(Floats p, i32 i, bool add) const;  // p += row i of A, or p -= row i of A
    void AddScaledAtBound(Floats p, F32 s, Floats q) const;     // p += s q

    // Exchanges two rows and the same two columns of A, where i < j. With swapPointers, only the addresses of
    // the rows are exchanged, not their contents.
    void ExchangeRowsAndColumns(i32 i, i32 j, bool swapPointers) const;

    // Exchanges two variables in all arrays.
    void ExchangeVariables(i32 i, i32 j, bool swapPointers) const;

    // Puts x and w back into the order of the caller's rows.
    void RestoreOrder() const;

  private:
    F32 RowTimesRange(i32 i, Floats q, i32 from, i32 to) const {
        const Floats row = A[i];
        F32 sum;
        for (i32 j = from; j < to; ++j) sum = F32(row[j] * q[j] + sum);
        return sum;
    }
};

template <class View> void State<View>::Prepare() {
    for (i32 k = 0; k < RowCount; ++k) {
        X[k] = F32();
        A[k] = Matrix + k * RowStride;
        Permutation[k] = k;
    }
    FreeCount = AtBoundCount = 0;
    for (i32 k = UnboundedCount; k < RowCount; ++k) {
        if (Friction && Friction[k] >= 0) continue;
        if (Lo[k] == PcConstants.NoLowerBound && Hi[k] == PcConstants.NoUpperBound)
            ExchangeVariables(UnboundedCount++, k, false);
    }
    if (UnboundedCount > 0) {
        for (i32 k = 0; k < UnboundedCount; ++k) {
            Copy(Floats(A[k]), k + 1, Factor + k * RowStride);
            X[k] = B[k];
            W[k] = F32();
            FactorVariables[k] = k;
        }
        Factorise(Factor, InvDiag, UnboundedCount, RowStride);
        SolveFactorised(Factor, InvDiag, X, UnboundedCount, RowStride);
        FreeCount = UnboundedCount;
    }
    if (!Friction) return;
    i32 end = RowCount;
    for (i32 k = RowCount - 1; k >= UnboundedCount; --k)
        if (Friction[k] >= 0) ExchangeVariables(k, --end, true);
}

template <class View> void State<View>::AppendFree(i32 i) {
    const i32 n = FreeCount;
    F32 sum;
    const Floats row = Factor + n * RowStride;
    for (i32 j = 0; j < n; ++j) {
        row[j] = NewRow[j];
        sum = F32(NewRow[j] * NewRowTimesD[j] + sum);
    }
    InvDiag[n] = F32(1 / (A[i][i] - sum));
    ExchangeVariables(n, i, true);
    FactorVariables[n] = n;
    ++FreeCount;
}

template <class View> void State<View>::MoveToFree(i32 i) {
    ComputeDirection({}, i, true, true);
    AppendFree(i);
    --AtBoundCount;
}

template <class View> void State<View>::MoveToBound(i32 i) {
    const i32 last = FreeCount - 1;
    for (i32 j = 0; j <= last; ++j) {
        if (FactorVariables[j] != i) continue;
        RemoveFactorRow(A, FactorVariables, Factor, InvDiag, FreeCount, j, RowStride, Spare, PcConstants);
        for (i32 k = 0; k <= last; ++k) {
            if (FactorVariables[k] != last) continue;
            FactorVariables[k] = FactorVariables[j];
            Copy(FactorVariables + (j + 1), last - j, FactorVariables + j);
            break;
        }
        break;
    }
    ExchangeVariables(i, last, true);
    --FreeCount;
    ++AtBoundCount;
}

template <class View> void State<View>::ComputeDirection(Floats dx, i32 i, bool up, bool onlyNewRow) {
    const i32 n = FreeCount;
    if (n <= 0) return;
    const Floats row = A[i];
    for (i32 j = 0; j < n; ++j) NewRowTimesD[j] = row[FactorVariables[j]];
    SolveLower(Factor, NewRowTimesD, n, RowStride);
    for (i32 j = 0; j < n; ++j) NewRow[j] = F32(NewRowTimesD[j] * InvDiag[j]);
    if (onlyNewRow) return;
    Copy(NewRow, n, Scratch);
    SolveLowerTransposed(Factor, Scratch, n, RowStride);
    for (i32 j = 0; j < n; ++j) dx[FactorVariables[j]] = up ? Negate(Scratch[j]) : F32(Scratch[j]);
}

template <class View> void State<View>::MultiplyAtBound(Floats p, Floats q) const {
    const i32 end = FreeCount + AtBoundCount;
    i32 k = FreeCount;
    for (; k + 4 <= end; k += 4) {
        const RowSums<Floats> sums(A[k], A[k + 1], A[k + 2], A[k + 3], q, FreeCount);
        p[k] = sums.s0;
        p[k + 1] = sums.s1;
        p[k + 2] = sums.s2;
        p[k + 3] = sums.s3;
    }
    for (; k < end; ++k) p[k] = RowTimesFree(k, q);
}

template <class View> void State<View>::AddMatrixRowAtBound(Floats p, i32 i, bool add) const {
    const Floats row = A[i];
    for (i32 k = FreeCount; k < FreeCount + AtBoundCount; ++k)
        p[k] = add ? F32(p[k] + row[k]) : F32(p[k] - row[k]);
}

template <class View> void State<View>::AddScaledAtBound(Floats p, F32 s, Floats q) const {
    for (i32 k = FreeCount; k < FreeCount + AtBoundCount; ++k) p[k] = F32(s * q[k] + p[k]);
}

template <class View> void State<View>::ExchangeRowsAndColumns(i32 i, i32 j, bool swapPointers) const {
    const Floats upper = A[i], lower = A[j];
    for (i32 k = i + 1; k < j; ++k) {
        upper[k] = A[k][i];
        A[k][i] = lower[k];
    }
    upper[j] = upper[i];
    upper[i] = lower[i];
    lower[i] = lower[j];
    if (swapPointers) {
        Exchange(A, i, j);
    } else {
        for (i32 k = 0; k < RowCount; ++k) {
            const F32 held = upper[k];
            upper[k] = lower[k];
            lower[k] = held;
        }
    }
    for (i32 k = j + 1; k < RowCount; ++k) Exchange(Floats(A[k]), i, j);
}

template <class View> void State<View>::ExchangeVariables(i32 i, i32 j, bool swapPointers) const {
    if (i == j) return;
    ExchangeRowsAndColumns(i, j, swapPointers);
    for (const Floats& array : {X, B, W, Lo, Hi}) Exchange(array, i, j);
    Exchange(Permutation, i, j);
    Exchange(AtHigh, i, j);
    if (Friction) Exchange(Friction, i, j);
}

template <class View> void State<View>::RestoreOrder() const {
    for (const Floats& array : {X, W}) {
        Copy(array, RowCount, Spare);
        for (i32 j = 0; j < RowCount; ++j) array[Permutation[j]] = Spare[j];
    }
}

// Solves one problem: construct it, then call Solve once.
template <class View> class PivotingSolver {
  public:
    using Floats = typename View::Floats;
    using Ints = typename View::Ints;

    // The number of bytes that the solver allocates from its view for a problem with n rows.
    static u64 WorkspaceBytes(i32 n) {
        const u64 rows = static_cast<u64>(n);
        return rows * (4 * (rows + 11) + sizeof(std::iter_value_t<typename View::Rows>));
    }

    // Sets problem.UnboundedCount to the number of variables without bounds.
    PivotingSolver(Problem<View>& problem, View view, const Constants& images);
    void Solve();

  private:
    // The possible reasons for the end of a step in which x of the current variable changes.
    enum class Limit {
        SlackIsZero,      // w of the current variable becomes 0
        OwnLow,           // the current variable reaches its lower bound
        OwnHigh,          // the current variable reaches its upper bound
        LeavesBound,      // w of a variable at a bound becomes 0
        FreeReachesLow,   // a free variable reaches its lower bound
        FreeReachesHigh,  // a free variable reaches its upper bound
    };

    void SetFrictionBounds(i32 i);

    // Puts variable i into one of the two sets. Returns false if the solver cannot go on.
    bool InsertVariable(i32 i);

    // Changes x of variable i step by step, until it can join the free variables or those at a bound. Other
    // variables may move from one of these sets to the other in between.
    bool DriveVariable(i32 i);

    State<View> _s;
    Floats _dx, _dw;  // the changes of x and w while x of the current variable changes by 1
    bool _frictionSet = false;
};

template <class View>
PivotingSolver<View>::PivotingSolver(Problem<View>& problem, View view, const Constants& images)
    : _s{.RowCount = problem.RowCount,
         .RowStride = problem.RowCount,
         .UnboundedCount = problem.UnboundedCount,
         .A = view.template Allocate<typename View::Rows>(problem.RowCount),
         .Matrix = problem.Matrix,
         .X = problem.Solution,
         .B = problem.Rhs,
         .W = problem.Slack,
         .Lo = problem.Lo,
         .Hi = problem.Hi,
         .Factor = view.template Allocate<Floats>(i64{problem.RowCount} * problem.RowCount),
         .InvDiag = view.template Allocate<Floats>(problem.RowCount),
         .NewRowTimesD = view.template Allocate<Floats>(problem.RowCount),
         .NewRow = view.template Allocate<Floats>(problem.RowCount),
         .Scratch = view.template Allocate<Floats>(problem.RowCount),
         .AtHigh = view.template Allocate<Ints>(problem.RowCount),
         .Friction = problem.FrictionIndex,
         .Permutation = view.template Allocate<Ints>(problem.RowCount),
         .FactorVariables = view.template Allocate<Ints>(problem.RowCount),
         .FreeCount = 0,
         .AtBoundCount = 0,
         .Spare = view.template Allocate<Floats>(i64{3} * problem.RowCount),
         .PcConstants = images},
      _dx(view.template Allocate<Floats>(problem.RowCount)),
      _dw(_s.Scratch) {
    _s.Prepare();
    problem.UnboundedCount = _s.UnboundedCount;
}

template <class View> void PivotingSolver<View>::Solve() {
    for (i32 i = _s.UnboundedCount; i < _s.RowCount && InsertVariable(i); ++i) {
    }
    _s.RestoreOrder();
}

// Computes the bounds of all variables with friction, which start at index i, from the solution found so far.
template <class View> void PivotingSolver<View>::SetFrictionBounds(i32 i) {
    for (i32 k = 0; k < _s.RowCount; ++k) _dw[_s.Permutation[k]] = _s.X[k];
    for (i32 k = i; k < _s.RowCount; ++k) {
        const F32 normal = _dw[_s.Friction[k]];
        const F32 bound = normal == 0 ? F32() : Abs(F32(_s.Hi[k] * normal));
        _s.Hi[k] = bound;
        _s.Lo[k] = normal == 0 ? bound : Negate(bound);
    }
    _frictionSet = true;
}

template <class View> bool PivotingSolver<View>::InsertVariable(i32 i) {
    if (!_frictionSet && _s.Friction && _s.Friction[i] >= 0) SetFrictionBounds(i);
    const F32 slack = F32(_s.RowTimesFree(i, _s.X) + _s.RowTimesAtBound(i, _s.X) - _s.B[i]);
    _s.W[i] = slack;
    if (_s.Lo[i] == 0 && slack >= 0) {
        _s.AppendAtBound(i, 0);
    } else if (_s.Hi[i] == 0 && slack <= 0) {
        _s.AppendAtBound(i, 1);
    } else if (slack == 0) {
        _s.ComputeDirection(_dx, i, true, true);
        _s.AppendFree(i);
    } else {
        return DriveVariable(i);
    }
    return true;
}

template <class View> bool PivotingSolver<View>::DriveVariable(i32 i) {
    const Floats x = _s.X, w = _s.W, lo = _s.Lo, hi = _s.Hi;
    for (;;) {
        const bool up = w[i] <= 0;
        const F32 direction = up ? F32(1) : _s.PcConstants.MinusOne;
        _s.ComputeDirection(_dx, i, up, false);
        _s.MultiplyAtBound(_dw, _dx);
        _s.AddMatrixRowAtBound(_dw, i, up);
        const F32 diagonal = _s.A[i][i];
        _dw[i] = F32(_s.RowTimesFree(i, _dx) + diagonal * direction);

        // Find the longest step that keeps all variables valid. If several limits allow the same step, the
        // first one counts.
        Limit limit = Limit::SlackIsZero;
        i32 limiting = 0;
        F32 step = F32(-w[i] / _dw[i]);
        auto shorten = [&](double length, Limit reason, i32 variable) {
            const F32 candidate = F32(length);
            if (!(candidate < step)) return;
            step = candidate;
            limit = reason;
            limiting = variable;
        };
        if (up && hi[i] < _s.PcConstants.NoUpperBound) shorten((hi[i] - x[i]) / direction, Limit::OwnHigh, i);
        if (!up && lo[i] > _s.PcConstants.NoLowerBound) shorten((lo[i] - x[i]) / direction, Limit::OwnLow, i);
        for (i32 j = _s.FreeCount; j < _s.FreeCount + _s.AtBoundCount; ++j) {
            if (!(_s.AtHigh[j] ? _dw[j] > 0 : _dw[j] < 0)) continue;
            if (lo[j] == 0 && hi[j] == 0) continue;
            shorten(-w[j] / _dw[j], Limit::LeavesBound, j);
        }
        for (i32 j = _s.UnboundedCount; j < _s.FreeCount; ++j) {
            if (_dx[j] < 0 && lo[j] > _s.PcConstants.NoLowerBound)
                shorten((lo[j] - x[j]) / _dx[j], Limit::FreeReachesLow, j);
            if (_dx[j] > 0 && hi[j] < _s.PcConstants.NoUpperBound)
                shorten((hi[j] - x[j]) / _dx[j], Limit::FreeReachesHigh, j);
        }

        if (step <= 0) {
            if (i < _s.RowCount - 1)
                for (i32 k = i; k < _s.RowCount; ++k) x[k] = w[k] = F32();
            return false;
        }
        for (i32 k = 0; k < _s.FreeCount; ++k) x[k] = F32(step * _dx[k] + x[k]);
        x[i] = F32(step * direction + x[i]);
        _s.AddScaledAtBound(w, step, _dw);
        w[i] = F32(step * _dw[i] + w[i]);

        switch (limit) {
            case Limit::SlackIsZero:
                w[i] = F32();
                _s.AppendFree(i);
                return true;
            case Limit::OwnLow:
                x[i] = lo[i];
                _s.AppendAtBound(i, 0);
                return true;
            case Limit::OwnHigh:
                x[i] = hi[i];
                _s.AppendAtBound(i, 1);
                return true;
            case Limit::LeavesBound:
                w[limiting] = F32();
                _s.MoveToFree(limiting);
                break;
            case Limit::FreeReachesLow:
                x[limiting] = lo[limiting];
                _s.AtHigh[limiting] = 0;
                _s.MoveToBound(limiting);
                break;
            case Limit::FreeReachesHigh:
                x[limiting] = hi[limiting];
                _s.AtHigh[limiting] = 1;
                _s.MoveToBound(limiting);
                break;
        }
    }
}

}  // namespace Velmora::Exact::X86::Lcp

// The pivoting of the constraint solver: finds x and w with A x = b + w where each w is 0 while its x lies
// between its bounds, and only pushes x against a bound it has reached.
//
// Positions are driven one after the other. Those done form two sets: first the clamped ones, whose w is held
// at 0 and whose block of A is factorised, then those at a bound. All arrays are permuted in place.
#pragma once

#include "physics/runtime/cpu/PagedArray.h"
#include "physics/translated/world/LcpKernels.h"

namespace Velmora::Exact::X86::Lcp {

// Where a problem's arrays lie, and where the solver takes its own from: plain host memory or emulated.
struct HostView {
    using Floats = F32*;
    using Ints = i32*;
    using Rows = F32**;
    u8* Free;

    template <class Array> Array Take(i64 count) {
        return reinterpret_cast<Array>(
            std::exchange(Free, Free + static_cast<std::size_t>(count) * sizeof(std::iter_value_t<Array>)));
    }
};

struct PagedView {
    using Floats = PagedArray<F32>;
    using Ints = PagedArray<i32>;
    using Rows = PagedArray<Floats>;
    Cpu& Memory;
    u32 Free;

    template <class Array> Array Take(i64 count) {
        return {Memory, std::exchange(Free, Free + 4 * static_cast<u32>(count))};
    }
};

template <class View> struct Problem {
    i32 RowCount;
    typename View::Floats Matrix, Solution, Rhs, Slack;
    i32 UnboundedCount;  // leading rows that have no bounds
    typename View::Floats Lo, Hi;
    // The row whose solution scales the bounds, negative for none. May be null.
    typename View::Ints FrictionIndex;
};

template <class View> struct State {
    using Floats = typename View::Floats;
    using Ints = typename View::Ints;

    i32 RowCount;
    i64 RowStride;
    i32 UnboundedCount;
    typename View::Rows A;
    Floats Matrix, X, B, W, Lo, Hi;
    Floats Factor, InvDiag;  // of the clamped block
    Floats Dell, Ell;  // the row that would join the factor next, before and after the scaling by InvDiag
    Floats Scratch;
    Ints AtHigh;  // by position at a bound: which
    Ints Friction;
    Ints Permutation;  // the caller's row at each position
    Ints ClampedMap;   // the position behind each row of the factor
    i32 ClampedCount, AtBoundCount;
    Floats Spare;  // 3n elements for the kernels
    Constants Images;

    // Takes the rows without bounds into the clamped set for good, and moves those with friction to the end.
    void Prepare();

    void JoinBound(i32 i, i32 high) {
        AtHigh[i] = high;
        ++AtBoundCount;
    }
    // Dell and Ell are those of position i.
    void JoinClamped(i32 i);
    void MoveToClamped(i32 i);
    void MoveToBound(i32 i);

    // Fills Dell and Ell for position i, and in `a` the change of the clamped x when that of i grows or
    // falls.
    void SolveDirection(Floats a, i32 i, bool up, bool onlyTransfer);

    // Products with the matrix, over one of the sets.
    F32 TimesClamped(i32 i, Floats q) const { return TimesRange(i, q, 0, ClampedCount); }
    F32 TimesAtBound(i32 i, Floats q) const {
        return TimesRange(i, q, ClampedCount, ClampedCount + AtBoundCount);
    }
    void SetAtBound(Floats p, Floats q) const;
    void AddRowAtBound(Floats p, i32 i, bool add) const;
    void AddAtBound(Floats p, F32 s, Floats q) const;

    void ExchangeRowsAndColumns(i32 i, i32 j, bool fast) const;
    void ExchangePositions(i32 i, i32 j, bool fast) const;
    void Unpermute() const;

  private:
    F32 TimesRange(i32 i, Floats q, i32 from, i32 to) const {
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
    ClampedCount = AtBoundCount = 0;
    for (i32 k = UnboundedCount; k < RowCount; ++k) {
        if (Friction && Friction[k] >= 0) continue;
        if (Lo[k] == Images.NoLowerBound && Hi[k] == Images.NoUpperBound)
            ExchangePositions(UnboundedCount++, k, false);
    }
    if (UnboundedCount > 0) {
        for (i32 k = 0; k < UnboundedCount; ++k) {
            Copy(Floats(A[k]), k + 1, Factor + k * RowStride);
            X[k] = B[k];
            W[k] = F32();
            ClampedMap[k] = k;
        }
        Factorise(Factor, InvDiag, UnboundedCount, RowStride);
        SolveFactorised(Factor, InvDiag, X, UnboundedCount, RowStride);
        ClampedCount = UnboundedCount;
    }
    if (!Friction) return;
    i32 end = RowCount;
    for (i32 k = RowCount - 1; k >= UnboundedCount; --k)
        if (Friction[k] >= 0) ExchangePositions(k, --end, true);
}

template <class View> void State<View>::JoinClamped(i32 i) {
    const i32 n = ClampedCount;
    F32 sum;
    const Floats row = Factor + n * RowStride;
    for (i32 j = 0; j < n; ++j) {
        row[j] = Ell[j];
        sum = F32(Ell[j] * Dell[j] + sum);
    }
    InvDiag[n] = F32(1 / (A[i][i] - sum));
    ExchangePositions(n, i, true);
    ClampedMap[n] = n;
    ++ClampedCount;
}

template <class View> void State<View>::MoveToClamped(i32 i) {
    SolveDirection({}, i, true, true);
    JoinClamped(i);
    --AtBoundCount;
}

template <class View> void State<View>::MoveToBound(i32 i) {
    const i32 last = ClampedCount - 1;
    for (i32 j = 0; j <= last; ++j) {
        if (ClampedMap[j] != i) continue;
        RemoveFactorRow(A, ClampedMap, Factor, InvDiag, ClampedCount, j, RowStride, Spare, Images);
        for (i32 k = 0; k <= last; ++k) {
            if (ClampedMap[k] != last) continue;
            ClampedMap[k] = ClampedMap[j];
            Copy(ClampedMap + (j + 1), last - j, ClampedMap + j);
            break;
        }
        break;
    }
    ExchangePositions(i, last, true);
    --ClampedCount;
    ++AtBoundCount;
}

template <class View> void State<View>::SolveDirection(Floats a, i32 i, bool up, bool onlyTransfer) {
    const i32 n = ClampedCount;
    if (n <= 0) return;
    const Floats row = A[i];
    for (i32 j = 0; j < n; ++j) Dell[j] = row[ClampedMap[j]];
    SolveLower(Factor, Dell, n, RowStride);
    for (i32 j = 0; j < n; ++j) Ell[j] = F32(Dell[j] * InvDiag[j]);
    if (onlyTransfer) return;
    Copy(Ell, n, Scratch);
    SolveLowerTransposed(Factor, Scratch, n, RowStride);
    for (i32 j = 0; j < n; ++j) a[ClampedMap[j]] = up ? Negate(Scratch[j]) : F32(Scratch[j]);
}

// p = A q
template <class View> void State<View>::SetAtBound(Floats p, Floats q) const {
    const i32 end = ClampedCount + AtBoundCount;
    i32 k = ClampedCount;
    for (; k + 4 <= end; k += 4) {
        const RowSums<Floats> sums(A[k], A[k + 1], A[k + 2], A[k + 3], q, ClampedCount);
        p[k] = sums.s0, p[k + 1] = sums.s1, p[k + 2] = sums.s2, p[k + 3] = sums.s3;
    }
    for (; k < end; ++k) p[k] = TimesClamped(k, q);
}

// p += row i of A, or p -= it
template <class View> void State<View>::AddRowAtBound(Floats p, i32 i, bool add) const {
    const Floats row = A[i];
    for (i32 k = ClampedCount; k < ClampedCount + AtBoundCount; ++k)
        p[k] = add ? F32(p[k] + row[k]) : F32(p[k] - row[k]);
}

// p += s q
template <class View> void State<View>::AddAtBound(Floats p, F32 s, Floats q) const {
    for (i32 k = ClampedCount; k < ClampedCount + AtBoundCount; ++k) p[k] = F32(s * q[k] + p[k]);
}

// Of the lower triangle, for i < j. Fast exchanges the row pointers, else the rows' contents move.
template <class View> void State<View>::ExchangeRowsAndColumns(i32 i, i32 j, bool fast) const {
    const Floats upper = A[i], lower = A[j];
    for (i32 k = i + 1; k < j; ++k) {
        upper[k] = A[k][i];
        A[k][i] = lower[k];
    }
    upper[j] = upper[i];
    upper[i] = lower[i];
    lower[i] = lower[j];
    if (fast) {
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

template <class View> void State<View>::ExchangePositions(i32 i, i32 j, bool fast) const {
    if (i == j) return;
    ExchangeRowsAndColumns(i, j, fast);
    for (const Floats& array : {X, B, W, Lo, Hi}) Exchange(array, i, j);
    Exchange(Permutation, i, j);
    Exchange(AtHigh, i, j);
    if (Friction) Exchange(Friction, i, j);
}

template <class View> void State<View>::Unpermute() const {
    for (const Floats& array : {X, W}) {
        Copy(array, RowCount, Spare);
        for (i32 j = 0; j < RowCount; ++j) array[Permutation[j]] = Spare[j];
    }
}

// What one solve keeps besides: the direction in which x and w move while a position is driven.
template <class View> class Solve {
  public:
    using Floats = typename View::Floats;
    using Ints = typename View::Ints;

    // Bytes that the solve takes from its view.
    static u64 Workspace(i32 n) {
        const u64 rows = static_cast<u64>(n);
        return rows * (4 * (rows + 11) + sizeof(std::iter_value_t<typename View::Rows>));
    }

    // `problem` keeps the count of unbounded rows that the solve found.
    Solve(Problem<View>& problem, View view, const Constants& images);
    void Run();

  private:
    // What ends a step of the driven position.
    enum class Limit { NoSlack, OwnLow, OwnHigh, Released, ClampedLow, ClampedHigh };

    void SetFrictionBounds(i32 i);
    bool Drive(i32 i);
    bool Push(i32 i);

    State<View> _s;
    Floats _dx, _dw;
    bool _frictionSet = false;
};

template <class View>
Solve<View>::Solve(Problem<View>& problem, View view, const Constants& images)
    : _s{.RowCount = problem.RowCount,
         .RowStride = problem.RowCount,
         .UnboundedCount = problem.UnboundedCount,
         .A = view.template Take<typename View::Rows>(problem.RowCount),
         .Matrix = problem.Matrix,
         .X = problem.Solution,
         .B = problem.Rhs,
         .W = problem.Slack,
         .Lo = problem.Lo,
         .Hi = problem.Hi,
         .Factor = view.template Take<Floats>(i64{problem.RowCount} * problem.RowCount),
         .InvDiag = view.template Take<Floats>(problem.RowCount),
         .Dell = view.template Take<Floats>(problem.RowCount),
         .Ell = view.template Take<Floats>(problem.RowCount),
         .Scratch = view.template Take<Floats>(problem.RowCount),
         .AtHigh = view.template Take<Ints>(problem.RowCount),
         .Friction = problem.FrictionIndex,
         .Permutation = view.template Take<Ints>(problem.RowCount),
         .ClampedMap = view.template Take<Ints>(problem.RowCount),
         .ClampedCount = 0,
         .AtBoundCount = 0,
         .Spare = view.template Take<Floats>(i64{3} * problem.RowCount),
         .Images = images},
      _dx(view.template Take<Floats>(problem.RowCount)),
      _dw(_s.Scratch) {
    _s.Prepare();
    problem.UnboundedCount = _s.UnboundedCount;
}

template <class View> void Solve<View>::Run() {
    for (i32 i = _s.UnboundedCount; i < _s.RowCount && Drive(i); ++i) {
    }
    _s.Unpermute();
}

// The bounds of all rows with friction, from the solution so far. They stand at the end, from i on.
template <class View> void Solve<View>::SetFrictionBounds(i32 i) {
    for (i32 k = 0; k < _s.RowCount; ++k) _dw[_s.Permutation[k]] = _s.X[k];
    for (i32 k = i; k < _s.RowCount; ++k) {
        const F32 normal = _dw[_s.Friction[k]];
        const F32 bound = normal == 0 ? F32() : Abs(F32(_s.Hi[k] * normal));
        _s.Hi[k] = bound;
        _s.Lo[k] = normal == 0 ? bound : Negate(bound);
    }
    _frictionSet = true;
}

// False when the solve makes no more progress.
template <class View> bool Solve<View>::Drive(i32 i) {
    if (!_frictionSet && _s.Friction && _s.Friction[i] >= 0) SetFrictionBounds(i);
    const F32 slack = F32(_s.TimesClamped(i, _s.X) + _s.TimesAtBound(i, _s.X) - _s.B[i]);
    _s.W[i] = slack;
    if (_s.Lo[i] == 0 && slack >= 0) {
        _s.JoinBound(i, 0);
    } else if (_s.Hi[i] == 0 && slack <= 0) {
        _s.JoinBound(i, 1);
    } else if (slack == 0) {
        _s.SolveDirection(_dx, i, true, true);
        _s.JoinClamped(i);
    } else {
        return Push(i);
    }
    return true;
}

template <class View> bool Solve<View>::Push(i32 i) {
    const Floats x = _s.X, w = _s.W, lo = _s.Lo, hi = _s.Hi;
    for (;;) {
        const bool up = w[i] <= 0;
        const F32 direction = up ? F32(1) : _s.Images.MinusOne;
        _s.SolveDirection(_dx, i, up, false);
        _s.SetAtBound(_dw, _dx);
        _s.AddRowAtBound(_dw, i, up);
        const F32 diagonal = _s.A[i][i];
        _dw[i] = F32(_s.TimesClamped(i, _dx) + diagonal * direction);

        // The longest step that keeps all positions valid; among equal ones the first found.
        Limit limit = Limit::NoSlack;
        i32 at = 0;
        F32 step = F32(-w[i] / _dw[i]);
        auto shorten = [&](double length, Limit reason, i32 position) {
            const F32 candidate = F32(length);
            if (candidate < step) step = candidate, limit = reason, at = position;
        };
        if (up && hi[i] < _s.Images.NoUpperBound) shorten((hi[i] - x[i]) / direction, Limit::OwnHigh, i);
        if (!up && lo[i] > _s.Images.NoLowerBound) shorten((lo[i] - x[i]) / direction, Limit::OwnLow, i);
        for (i32 j = _s.ClampedCount; j < _s.ClampedCount + _s.AtBoundCount; ++j) {
            if (!(_s.AtHigh[j] ? _dw[j] > 0 : _dw[j] < 0)) continue;
            if (lo[j] == 0 && hi[j] == 0) continue;
            shorten(-w[j] / _dw[j], Limit::Released, j);
        }
        for (i32 j = _s.UnboundedCount; j < _s.ClampedCount; ++j) {
            if (_dx[j] < 0 && lo[j] > _s.Images.NoLowerBound)
                shorten((lo[j] - x[j]) / _dx[j], Limit::ClampedLow, j);
            if (_dx[j] > 0 && hi[j] < _s.Images.NoUpperBound)
                shorten((hi[j] - x[j]) / _dx[j], Limit::ClampedHigh, j);
        }

        if (step <= 0) {
            if (i < _s.RowCount - 1)
                for (i32 k = i; k < _s.RowCount; ++k) x[k] = w[k] = F32();
            return false;
        }
        for (i32 k = 0; k < _s.ClampedCount; ++k) x[k] = F32(step * _dx[k] + x[k]);
        x[i] = F32(step * direction + x[i]);
        _s.AddAtBound(w, step, _dw);
        w[i] = F32(step * _dw[i] + w[i]);

        switch (limit) {
            case Limit::NoSlack: w[i] = F32(); return _s.JoinClamped(i), true;
            case Limit::OwnLow: x[i] = lo[i]; return _s.JoinBound(i, 0), true;
            case Limit::OwnHigh: x[i] = hi[i]; return _s.JoinBound(i, 1), true;
            case Limit::Released:
                w[at] = F32();
                _s.MoveToClamped(at);
                break;
            case Limit::ClampedLow:
                x[at] = lo[at];
                _s.AtHigh[at] = 0;
                _s.MoveToBound(at);
                break;
            case Limit::ClampedHigh:
                x[at] = hi[at];
                _s.AtHigh[at] = 1;
                _s.MoveToBound(at);
                break;
        }
    }
}

}  // namespace Velmora::Exact::X86::Lcp

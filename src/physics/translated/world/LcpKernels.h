// The numeric kernels of the constraint solver. They factorise a symmetric matrix A into L D Lt, solve
// equations with these factors, and update the factors when a row is removed. (Lt is the transpose of L.)
//
// L has ones on its diagonal, which are not stored. Its other elements are in the lower triangle of an array
// with `stride` elements in each row. The array d holds 1 / D.
//
// The results must have the same bits as on the PC. Do not change the order of the operations, the blocks of
// two and four rows, or where a value is rounded.
//
// Floats is F32* or PagedArray<F32>. Strides have 64 bits, because a routine can be called with any 32-bit
// number of rows.
#pragma once

#include "physics/runtime/cpu/Cpu.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86::Lcp {

// The constants in emulated memory that the solver needs.
struct Constants {
    explicit Constants(Cpu& cpu)
        : One(cpu.Get(Constant::One)),
          Half(cpu.Get(Constant::Half)),
          RootOfHalf(cpu.Get(Constant::RootOfHalf)),
          MinusOne(cpu.Get(Constant::MinusOne)),
          NoLowerBound(cpu.Get(Constant::NoLowerBound)),
          NoUpperBound(cpu.Get(Constant::NoUpperBound)) {}

    F32 One, Half, RootOfHalf, MinusOne, NoLowerBound, NoUpperBound;
};

// Copies from the first element to the last, so that an array can also be moved to a lower address.
template <class Array> void Copy(Array from, i32 count, Array to) {
    for (i32 i = 0; i < count; ++i) to[i] = from[i];
}

template <class Array> void Exchange(Array array, i32 i, i32 j) {
    const std::iter_value_t<Array> held = array[i];
    array[i] = array[j];
    array[j] = held;
}

// The products of four rows with a vector. The four sums grow together, because the processor can then add to
// all of them at the same time.
template <class Floats> struct RowSums {
    F32 s0, s1, s2, s3;

    RowSums(Floats r0, Floats r1, Floats r2, Floats r3, Floats b, i32 n) {
        for (i32 j = 0; j < n; ++j) {
            const F32 x = b[j];
            s0 = F32(r0[j] * x + s0);
            s1 = F32(r1[j] * x + s1);
            s2 = F32(r2[j] * x + s2);
            s3 = F32(r3[j] * x + s3);
        }
    }
};

// Solves L x = b, and stores x in b.
template <class Floats> void SolveLower(Floats l, Floats b, i32 n, i64 stride) {
    i32 i = 0;
    for (; i + 4 <= n; i += 4) {
        const Floats l0 = l + i * stride;
        const Floats l1 = l0 + stride;
        const Floats l2 = l1 + stride;
        const Floats l3 = l2 + stride;
        const auto [s0, s1, s2, s3] = RowSums<Floats>(l0, l1, l2, l3, b, i);
        const F32 x0 = F32(b[i] - s0);
        const F32 x1 = F32(b[i + 1] - s1 - l1[i] * x0);
        const F32 x2 = F32(b[i + 2] - s2 - l2[i] * x0 - l2[i + 1] * x1);
        const F32 x3 = F32(b[i + 3] - s3 - l3[i] * x0 - l3[i + 1] * x1 - l3[i + 2] * x2);
        b[i] = x0;
        b[i + 1] = x1;
        b[i + 2] = x2;
        b[i + 3] = x3;
    }
    for (; i < n; ++i) {
        const Floats row = l + i * stride;
        F32 sum;
        for (i32 j = 0; j < i; ++j) sum = F32(row[j] * b[j] + sum);
        b[i] = F32(b[i] - sum);
    }
}

// Solves Lt x = b from the last row to the first, and stores x in b. In the sums over later rows, each
// product is rounded before it is added; the products within a block of rows are not.
template <class Floats> void SolveLowerTransposed(Floats l, Floats b, i32 n, i64 stride) {
    i32 i = n - 1;
    for (; i >= 3; i -= 4) {
        F32 s0, s1, s2, s3;
        for (i32 j = n - 1; j > i; --j) {
            const Floats row = l + (j * stride + i);
            const F32 x = b[j];
            s0 = F32(s0 + F32(row[0] * x));
            s1 = F32(s1 + F32(row[-1] * x));
            s2 = F32(s2 + F32(row[-2] * x));
            s3 = F32(s3 + F32(row[-3] * x));
        }
        const Floats l0 = l + (i * stride + i);
        const Floats l1 = l0 + -stride;
        const Floats l2 = l1 + -stride;
        const F32 x0 = F32(b[i] - s0);
        const F32 x1 = F32(b[i - 1] - s1 - l0[-1] * x0);
        const F32 x2 = F32(b[i - 2] - s2 - l0[-2] * x0 - l1[-2] * x1);
        const F32 x3 = F32(b[i - 3] - s3 - l0[-3] * x0 - l1[-3] * x1 - l2[-3] * x2);
        b[i] = x0;
        b[i - 1] = x1;
        b[i - 2] = x2;
        b[i - 3] = x3;
    }
    for (; i >= 0; --i) {
        F32 sum;
        for (i32 j = n - 1; j > i; --j) sum = F32(sum + F32((l + j * stride)[i] * b[j]));
        b[i] = F32(b[i] - sum);
    }
}

// Solves L D Lt x = b, and stores x in b.
template <class Floats> void SolveFactorised(Floats l, Floats d, Floats b, i32 n, i64 stride) {
    SolveLower(l, b, n, stride);
    for (i32 i = 0; i < n; ++i) b[i] = F32(b[i] * d[i]);
    SolveLowerTransposed(l, b, n, stride);
}

// Solves L x = b for an even n, in blocks of two rows, and stores x in b. Unlike in SolveLower, each product
// in the sums over earlier rows is rounded before it is added; the product within a block is not.
template <class Floats> void SolveLowerByPairs(Floats l, Floats b, i32 n, i64 stride) {
    for (i32 i = 0; i < n; i += 2) {
        const Floats l0 = l + i * stride;
        const Floats l1 = l0 + stride;
        F32 s0, s1;
        for (i32 j = 0; j < i; ++j) {
            const F32 x = b[j];
            s0 = F32(s0 + F32(l0[j] * x));
            s1 = F32(s1 + F32(l1[j] * x));
        }
        const F32 x0 = F32(b[i] - s0);
        b[i] = x0;
        b[i + 1] = F32(b[i + 1] - s1 - l1[i] * x0);
    }
}

// Does the same as SolveLowerByPairs for two vectors: b, and the one that starts `stride` elements later.
template <class Floats> void SolveLowerByPairsTwice(Floats l, Floats b, i32 n, i64 stride) {
    const Floats c = b + stride;
    for (i32 i = 0; i < n; i += 2) {
        const Floats l0 = l + i * stride;
        const Floats l1 = l0 + stride;
        F32 s0, s1, t0, t1;
        for (i32 j = 0; j < i; ++j) {
            const F32 x = b[j], y = c[j], p0 = l0[j], p1 = l1[j];
            s0 = F32(s0 + F32(p0 * x));
            t0 = F32(t0 + F32(p0 * y));
            s1 = F32(s1 + F32(p1 * x));
            t1 = F32(t1 + F32(p1 * y));
        }
        const F32 x0 = F32(b[i] - s0);
        const F32 y0 = F32(c[i] - t0);
        b[i] = x0;
        c[i] = y0;
        b[i + 1] = F32(b[i + 1] - s1 - l1[i] * x0);
        c[i + 1] = F32(c[i + 1] - t1 - l1[i] * y0);
    }
}

// Factorises the matrix a, and stores L in its lower triangle and 1 / D in d.
template <class Floats> void Factorise(Floats a, Floats d, i32 n, i64 stride) {
    i32 i = 0;
    for (; i + 2 <= n; i += 2) {
        const Floats l0 = a + i * stride;
        const Floats l1 = l0 + stride;
        SolveLowerByPairsTwice(a, l0, i, stride);
        F32 s00, s10, s11;
        for (i32 j = 0; j < i; ++j) {
            const F32 p0 = l0[j], p1 = l1[j];
            const F32 q0 = F32(p0 * d[j]);
            const F32 q1 = F32(p1 * d[j]);
            l0[j] = q0;
            l1[j] = q1;
            s00 = F32(s00 + F32(p0 * q0));
            s10 = F32(s10 + F32(p1 * q0));
            s11 = F32(s11 + F32(p1 * q1));
        }
        d[i] = F32(1 / F32(l0[i] - s00));
        const F32 p = F32(l1[i] - s10);
        const F32 q = F32(p * d[i]);
        d[i + 1] = F32(1 / (F32(l1[i + 1] - s11) - F32(p * q + 0)));
        l1[i] = q;
    }
    if (i == n - 1) {
        const Floats row = a + i * stride;
        SolveLowerByPairs(a, row, i, stride);
        F32 sum;
        for (i32 j = 0; j < i; ++j) {
            const F32 p = row[j];
            const F32 q = F32(p * d[j]);
            row[j] = q;
            sum = F32(sum + F32(p * q));
        }
        d[i] = F32(1 / F32(row[i] - sum));
    }
}

// Updates L and d for the matrix whose first row and first column grow by a. Leaves the first column of L and
// the first element of d unchanged, because the caller removes them. `spare` is working memory for 2 * n
// elements.
template <class Floats>
void AddToFirstRowAndColumn(Floats l, Floats d, Floats a, i32 n, i64 stride, Floats spare,
                            const Constants& k) {
    if (n < 2) return;
    const Floats v = spare;
    const Floats w = spare + n;
    for (i32 j = 1; j < n; ++j) v[j] = w[j] = F32(a[j] * k.RootOfHalf);
    const F32 v0 = F32((k.Half * a[0] + k.One) * k.RootOfHalf);
    const F32 w0 = F32((k.Half * a[0] - k.One) * k.RootOfHalf);

    F32 alphaV = F32(1), alphaW = F32(1);
    {
        const F32 next = F32(v0 * v0 * d[0] + alphaV);
        const F32 scaled = F32(d[0] / next);
        const F32 gamma = F32(v0 * scaled);
        alphaW = F32(alphaW - w0 * w0 * F32(scaled * alphaV));
        alphaV = next;
        const F32 fromV = F32(1 - w0 * gamma);
        const F32 fromL = F32(w0 * gamma * v0 - w0);
        for (i32 p = 1; p < n; ++p) {
            const F32 old = v[p];
            const F32 element = (l + p * stride)[0];
            v[p] = F32(old - v0 * element);
            w[p] = F32(fromV * old + fromL * element);
        }
    }
    for (i32 j = 1; j < n; ++j) {
        const F32 vj = v[j], wj = w[j];
        F32 next = F32(vj * vj * d[j] + alphaV);
        F32 scaled = F32(d[j] / next);
        const F32 gammaV = F32(vj * scaled);
        scaled = F32(scaled * alphaV);
        alphaV = next;
        next = F32(alphaW - wj * wj * scaled);
        scaled = F32(scaled / next);
        const F32 gammaW = F32(wj * scaled);
        d[j] = F32(scaled * alphaW);
        alphaW = next;
        for (i32 p = j + 1; p < n; ++p) {
            const Floats row = l + p * stride;
            F32 element = row[j];
            const F32 vp = F32(v[p] - vj * element);
            element = F32(gammaV * vp + element);
            v[p] = vp;
            const F32 wp = F32(w[p] - wj * element);
            row[j] = F32(element - gammaW * wp);
            w[p] = wp;
        }
    }
}

// Removes row r and column r of an n x n matrix.
template <class Floats> void RemoveRowAndColumn(Floats a, i32 n, i64 stride, i32 r) {
    if (r >= n - 1) return;
    const i32 after = n - r - 1;
    for (i32 i = 0; i < r; ++i) Copy(a + (i * stride + r + 1), after, a + (i * stride + r));
    for (i32 i = r; i < n - 1; ++i) {
        Copy(a + (i + 1) * stride, r, a + i * stride);
        Copy(a + ((i + 1) * stride + r + 1), after, a + (i * stride + r));
    }
}

// Updates l and d when a row and column are removed from the factorised matrix. This m x m matrix consists of
// the rows and columns of a larger symmetric matrix whose indices are in `chosen`; r is an index in `chosen`.
// `rows` has the rows of the larger matrix, of which only the lower triangle is read. `spare` is working
// memory for 3 * m elements.
template <class Rows, class Ints, class Floats>
void RemoveFactorRow(Rows rows, Ints chosen, Floats l, Floats d, i32 m, i32 r, i64 stride, Floats spare,
                     const Constants& k) {
    if (r == m - 1) return;
    auto symmetric = [rows](i32 u, i32 v) -> F32 { return u > v ? rows[u][v] : rows[v][u]; };
    const i32 below = m - r;
    const Floats a = spare;
    const Floats scaled = spare + below;
    for (i32 i = 0; i < r; ++i) scaled[i] = F32((l + r * stride)[i] / d[i]);
    for (i32 i = 0; i < below; ++i) {
        const Floats row = l + (r + i) * stride;
        const F32 element = symmetric(chosen[r + i], chosen[r]);
        if (r == 0) {
            a[i] = Negate(element);
            continue;
        }
        F32 sum;
        for (i32 j = 0; j < r; ++j) sum = F32(row[j] * scaled[j] + sum);
        a[i] = F32(sum - element);
    }
    a[0] = F32(a[0] + k.One);
    AddToFirstRowAndColumn(l + (r * stride + r), d + r, a, below, stride, spare + below, k);
    RemoveRowAndColumn(l, m, stride, r);
    Copy(d + (r + 1), below - 1, d + r);
}

}  // namespace Velmora::Exact::X86::Lcp

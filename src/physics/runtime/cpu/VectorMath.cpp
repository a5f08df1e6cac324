/*
 * Calculates inverses, determinants and products of small matrices, and products and rotation
 * matrices of quaternions. Each function returns a new value and shares no state with the others.
 * Arithmetic on F32 runs in double precision and each F32(...) rounds, so the temporaries, the
 * parentheses and the order of operations are part of the result; a rearrangement that is equal in
 * algebra can change the last bits.
 */
#include "physics/runtime/cpu/VectorMath.h"

namespace Velmora::Exact::X86 {

// Divides the transposed cofactors by the determinant. For a diagonal of 2, 4, 5, c0 is 20 and the
// determinant 40, so the first element is 0.5.
Mat3 Inverse(const Mat3& in) {
    const auto& m = in.m;
    // The determinant of the four elements in the rows r0 and r1 and the columns c0 and c1.
    auto minor = [&m](int r0, int c0, int r1, int c1) {
        return F32(m[r0][c0] * m[r1][c1] - m[r0][c1] * m[r1][c0]);
    };
    const F32 c0 = minor(1, 1, 2, 2);
    // The cofactor's minus sign is contained in the order of the products. Negating a minor
    // instead would turn a zero result into -0.
    const F32 c1 = F32(m[1][2] * m[2][0] - m[1][0] * m[2][2]);
    const F32 c2 = minor(1, 0, 2, 1);
    // The reciprocal is rounded before it is multiplied, so dividing each cofactor directly could
    // give other bits.
    const F32 inverse = F32(1.0 / ((c0 * m[0][0] + c1 * m[0][1]) + c2 * m[0][2]));
    auto scaled = [inverse](F32 cofactor) { return F32(cofactor * inverse); };
    return {{{scaled(c0), scaled(F32(m[0][2] * m[2][1] - m[0][1] * m[2][2])), scaled(minor(0, 1, 1, 2))},
             {scaled(c1), scaled(minor(0, 0, 2, 2)), scaled(F32(m[0][2] * m[1][0] - m[0][0] * m[1][2]))},
             {scaled(c2), scaled(F32(m[0][1] * m[2][0] - m[0][0] * m[2][1])), scaled(minor(0, 0, 1, 1))}}};
}

// Applies b first, then a, as if both had a fourth row of 0, 0, 0, 1.
Pose Compose(const Pose& a, const Pose& b) {
    Pose out;
    for (int r = 0; r < 3; ++r) {
        for (int c = 0; c < 3; ++c)
            out.m[r][c] = F32((a.m[r][0] * b.m[0][c] + a.m[r][1] * b.m[1][c]) + a.m[r][2] * b.m[2][c]);
        out.m[r][3] =
            F32(((a.m[r][0] * b.m[0][3] + a.m[r][1] * b.m[1][3]) + a.m[r][2] * b.m[2][3]) + a.m[r][3]);
    }
    return out;
}

// The determinant of m without one row and one column. It is not rounded to single precision.
static double Minor(const Mat4& m, int row, int column) {
    // Selects the remaining rows in ascending order: row 1 leaves 0, 2, 3.
    const int r0 = row == 0;
    const int r1 = row <= 1 ? 2 : 1;
    const int r2 = row <= 2 ? 3 : 2;
    const int c0 = column == 0;
    const int c1 = column <= 1 ? 2 : 1;
    const int c2 = column <= 2 ? 3 : 2;
    auto pair = [&](int x, int y) { return m.m[r1][x] * m.m[r2][y] - m.m[r2][x] * m.m[r1][y]; };
    return (pair(c1, c2) * m.m[r0][c0] - pair(c0, c2) * m.m[r0][c1]) + pair(c0, c1) * m.m[r0][c2];
}

double Determinant(const Mat4& m) {
    return ((Minor(m, 0, 0) * m.m[0][0] - Minor(m, 0, 1) * m.m[0][1]) + Minor(m, 0, 2) * m.m[0][2]) -
           Minor(m, 0, 3) * m.m[0][3];
}

Mat4 Inverse(const Mat4& m) {
    const F32 determinant = F32(Determinant(m));
    Mat4 out;
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 4; ++c) {
            // Row and column are swapped because the inverse uses the transposed cofactors.
            const F32 minor = F32(Minor(m, c, r));
            out.m[r][c] = F32(((r + c) % 2 ? Negate(minor) : minor) / determinant);
        }
    return out;
}

// The order matters: x times y gives +z, y times x gives -z.
Quat Product(const Quat& a, const Quat& b) {
    return {F32(((a.w * b.w - a.x * b.x) - a.y * b.y) - a.z * b.z),
            F32(((a.x * b.w + a.w * b.x) + a.y * b.z) - a.z * b.y),
            F32(((a.y * b.w + a.w * b.y) + a.z * b.x) - a.x * b.z),
            F32(((a.z * b.w + a.w * b.z) + a.x * b.y) - a.y * b.x)};
}

// With two = 2, q must have unit length to give a rotation. The matrix is for column vectors: a
// quarter turn about z has -1 in m[0][1].
Mat3 RotationOf(const Quat& q, F32 two) {
    const F32 tx = F32(two * q.x);
    const F32 ty = F32(two * q.y);
    const F32 tz = F32(two * q.z);
    const F32 wx = F32(tx * q.w);
    const F32 wy = F32(ty * q.w);
    const F32 wz = F32(tz * q.w);
    const F32 xx = F32(tx * q.x);
    const F32 xy = F32(ty * q.x);
    const F32 xz = F32(tz * q.x);
    const F32 yy = F32(ty * q.y);
    const F32 yz = F32(tz * q.y);
    const F32 zz = F32(tz * q.z);
    return {{{F32(1 - (yy + zz)), F32(xy - wz), F32(wy + xz)},
             {F32(wz + xy), F32(1 - (xx + zz)), F32(yz - wx)},
             {F32(xz - wy), F32(wx + yz), F32(1 - (xx + yy))}}};
}

// The axis must have unit length and the angle is in radians. The layout is the transpose of
// RotationOf's: a quarter turn about z has +1 in m[0][1].
Mat3 RotationAbout(F32 angle, const Vec3& a) {
    const F32 c = F32(std::cos(static_cast<double>(angle)));
    const F32 s = F32(std::sin(static_cast<double>(angle)));
    const F32 t = F32(1 - c);
    const F32 xx = F32(a.x * a.x);
    const F32 yy = F32(a.y * a.y);
    const F32 zz = F32(a.z * a.z);
    const F32 xy = F32((a.x * a.y) * t);
    const F32 xz = F32((a.x * a.z) * t);
    const F32 yz = F32((a.y * a.z) * t);
    const F32 sx = F32(s * a.x);
    const F32 sy = F32(s * a.y);
    const F32 sz = F32(s * a.z);
    return {{{F32(t * xx + c), F32(sz + xy), F32(xz - sy)},
             {F32(xy - sz), F32(t * yy + c), F32(sx + yz)},
             {F32(sy + xz), F32(yz - sx), F32(t * zz + c)}}};
}

}  // namespace Velmora::Exact::X86

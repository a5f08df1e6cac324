// Arithmetic on vectors, matrices and quaternions that gives the same bits as the PC program. Each component
// of a sum or a product is rounded to single precision once, at the end. Lengths, inverses and rotations are
// also rounded in between, where the PC program does so. Sums of products are calculated with double
// precision, in the order written here: do not reorder them.
#pragma once

#include <bit>
#include <cmath>

#include "physics/runtime/cpu/Values.h"

namespace Velmora::Exact::X86 {

// Changes the sign, even of zero and NaN.
inline F32 Negate(F32 a) { return std::bit_cast<F32>(std::bit_cast<u32>(a) ^ 0x80000000u); }

// The absolute value.
inline F32 Abs(F32 a) { return std::bit_cast<F32>(std::bit_cast<u32>(a) & 0x7FFFFFFFu); }

inline F32 SquareRoot(F32 a) { return F32(std::sqrt(static_cast<double>(a))); }

inline Vec3 operator-(const Vec3& v) { return {Negate(v.x), Negate(v.y), Negate(v.z)}; }
inline Vec3 operator+(const Vec3& a, const Vec3& b) {
    return {F32(a.x + b.x), F32(a.y + b.y), F32(a.z + b.z)};
}
inline Vec3 operator-(const Vec3& a, const Vec3& b) {
    return {F32(a.x - b.x), F32(a.y - b.y), F32(a.z - b.z)};
}
inline Vec3 operator*(const Vec3& v, double s) { return {F32(v.x * s), F32(v.y * s), F32(v.z * s)}; }
inline Vec3 operator/(const Vec3& v, double s) { return {F32(v.x / s), F32(v.y / s), F32(v.z / s)}; }

// The dot product and the squared length are not rounded to single precision.
inline double Dot(const Vec3& a, const Vec3& b) { return (a.x * b.x + a.y * b.y) + a.z * b.z; }
inline double SquaredLength(const Vec3& v) { return Dot(v, v); }

inline F32 Length(const Vec3& v) { return SquareRoot(F32(SquaredLength(v))); }
inline Vec3 Normalised(const Vec3& v) { return v / Length(v); }

// Multiplies a vector by its own length and a factor.
inline Vec3 ScaledByLength(const Vec3& v, F32 factor) { return v * F32(Length(v) * factor); }

inline Vec3 Cross(const Vec3& a, const Vec3& b) {
    return {F32(a.y * b.z - a.z * b.y), F32(a.z * b.x - a.x * b.z), F32(a.x * b.y - a.y * b.x)};
}

inline Vec3 Column(const Mat3& m, int i) { return {m.m[0][i], m.m[1][i], m.m[2][i]}; }

inline Mat3 Transposed(const Mat3& m) {
    Mat3 out;
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 3; ++c) out.m[r][c] = m.m[c][r];
    return out;
}

inline Vec3 Rotate(const Mat3& m, const Vec3& v) {
    auto row = [&](int r) { return F32((m.m[r][0] * v.x + m.m[r][1] * v.y) + m.m[r][2] * v.z); };
    return {row(0), row(1), row(2)};
}

inline Mat3 Product(const Mat3& a, const Mat3& b) {
    Mat3 out;
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 3; ++c)
            out.m[r][c] = F32((a.m[r][0] * b.m[0][c] + a.m[r][1] * b.m[1][c]) + a.m[r][2] * b.m[2][c]);
    return out;
}

inline Mat3 operator+(const Mat3& a, const Mat3& b) {
    Mat3 out;
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 3; ++c) out.m[r][c] = F32(a.m[r][c] + b.m[r][c]);
    return out;
}

// Calculates the inverse from the cofactors and the rounded reciprocal of the unrounded determinant.
Mat3 Inverse(const Mat3& m);

inline Pose PoseOf(const Mat3& rotation, const Vec3& position) {
    const auto& m = rotation.m;
    return {{{m[0][0], m[0][1], m[0][2], position.x},
             {m[1][0], m[1][1], m[1][2], position.y},
             {m[2][0], m[2][1], m[2][2], position.z}}};
}

inline Vec3 Transform(const Pose& pose, const Vec3& p) {
    auto row = [&](int r) {
        return F32(((pose.m[r][0] * p.x + pose.m[r][1] * p.y) + pose.m[r][2] * p.z) + pose.m[r][3]);
    };
    return {row(0), row(1), row(2)};
}

// The pose that applies b first and then a.
Pose Compose(const Pose& a, const Pose& b);

// Adds the row (0, 0, 0, 1).
inline Mat4 ToMat4(const Pose& pose) {
    Mat4 out{};
    for (int r = 0; r < 3; ++r)
        for (int c = 0; c < 4; ++c) out.m[r][c] = pose.m[r][c];
    out.m[3][3] = F32(1);
    return out;
}

inline Vec4 Transform(const Mat4& m, const Vec3& p) {
    auto row = [&](int r) {
        return F32(((m.m[r][0] * p.x + m.m[r][1] * p.y) + m.m[r][2] * p.z) + m.m[r][3]);
    };
    return {row(0), row(1), row(2), row(3)};
}

inline Vec4 Product(const Mat4& m, const Vec4& v) {
    auto row = [&](int r) {
        return F32(((m.m[r][0] * v.x + m.m[r][1] * v.y) + m.m[r][2] * v.z) + m.m[r][3] * v.w);
    };
    return {row(0), row(1), row(2), row(3)};
}

double Determinant(const Mat4& m);
Mat4 Inverse(const Mat4& m);

inline Quat operator+(const Quat& a, const Quat& b) {
    return {F32(a.w + b.w), F32(a.x + b.x), F32(a.y + b.y), F32(a.z + b.z)};
}
inline Quat operator-(const Quat& a, const Quat& b) {
    return {F32(a.w - b.w), F32(a.x - b.x), F32(a.y - b.y), F32(a.z - b.z)};
}
inline Quat operator*(const Quat& q, double s) {
    return {F32(q.w * s), F32(q.x * s), F32(q.y * s), F32(q.z * s)};
}
inline Quat operator/(const Quat& q, double s) {
    return {F32(q.w / s), F32(q.x / s), F32(q.y / s), F32(q.z / s)};
}

inline Quat Normalised(const Quat& q) {
    return q / SquareRoot(F32(((q.w * q.w + q.x * q.x) + q.y * q.y) + q.z * q.z));
}

// The Hamilton product.
Quat Product(const Quat& a, const Quat& b);

// The rotation matrix of a unit quaternion. `two` is the number 2, which the PC program reads from its
// memory.
Mat3 RotationOf(const Quat& q, F32 two);

// A rotation by minus the angle about the axis, which must have the length 1.
Mat3 RotationAbout(F32 angle, const Vec3& axis);

}  // namespace Velmora::Exact::X86

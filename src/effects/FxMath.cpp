/*
 * Does the vector and matrix maths of the effects. Matrices are stored row by row and multiply
 * column vectors, so Product(a, b) applies b first. A Mat34 has its translation in elements 3, 7
 * and 11.
 */
#include "effects/FxMath.h"

#include <cmath>
#include <limits>

#include "base/Random.h"

namespace Velmora::World::FxPcSys {

using Platform::Vec3;

Vec3 FxMath::TransformPoint(const Mat34& m, const Vec3& p) {
    const auto row = [&](std::size_t i) { return m[i] * p.X + m[i + 1] * p.Y + m[i + 2] * p.Z + m[i + 3]; };
    return {row(0), row(4), row(8)};
}

Vec3 FxMath::Rotate(const Mat33& r, const Vec3& v) {
    const auto row = [&](std::size_t i) { return r[i] * v.X + r[i + 1] * v.Y + r[i + 2] * v.Z; };
    return {row(0), row(3), row(6)};
}

Mat33 FxMath::Product(const Mat33& a, const Mat33& b) {
    Mat33 o;
    for (std::size_t i = 0; i < 9; i += 3)
        for (std::size_t j = 0; j < 3; ++j)
            o[i + j] = a[i] * b[j] + a[i + 1] * b[3 + j] + a[i + 2] * b[6 + j];
    return o;
}

Mat34 FxMath::Product(const Mat34& a, const Mat34& b) {
    Mat34 o;
    for (std::size_t i = 0; i < 12; i += 4) {
        for (std::size_t j = 0; j < 4; ++j)
            o[i + j] = a[i] * b[j] + a[i + 1] * b[4 + j] + a[i + 2] * b[8 + j];
        // The fourth row that b lacks counts as 0, 0, 0, 1, so a's translation goes into this
        // column only.
        o[i + 3] = a[i + 3] + o[i + 3];
    }
    return o;
}

// Scales the columns of r, so a point is scaled first, then rotated, then moved.
Mat34 FxMath::Compose(const Mat33& r, const Vec3& t, const Vec3& s) {
    return {s.X * r[0], s.Y * r[1], s.Z * r[2], t.X,        s.X * r[3], s.Y * r[4],
            s.Z * r[5], t.Y,        s.X * r[6], s.Y * r[7], s.Z * r[8], t.Z};
}

// Needs a quaternion of length one, because nothing here normalises it.
Mat33 FxMath::RotationFromQuaternion(float w, float x, float y, float z) {
    const float a = 2 * y;
    const float b = 2 * z;
    const float c = 2 * x;
    return {1 - (a * y + b * z), a * x - b * w, a * w + b * x, a * x + b * w,      1 - (c * x + b * z),
            b * y - c * w,       b * x - a * w, c * w + b * y, 1 - (c * x + a * y)};
}

Mat33 FxMath::RotationAboutX(float a) {
    const float cosine = std::cos(a);
    const float sine = std::sin(a);
    return {1, 0, 0, 0, cosine, -sine, 0, sine, cosine};
}

std::int64_t FxMath::RoundHalfToEven(double v) {
    // 2^63 is exact as a double, but the largest int64 is not. NaN fails both comparisons and
    // gives the minimum, as values out of range do.
    constexpr double limit = 0x1p63;
    return v >= -limit && v < limit ? std::llrint(v) : std::numeric_limits<std::int64_t>::min();
}

int FxMath::Rand() { return Random::Below(32768); }

}  // namespace Velmora::World::FxPcSys

// The arithmetic of the newer effects, which must give what the PC game gives: game space, single precision,
// sums in this order. The functions bear the numbers of the PC game's own.
#pragma once

#include <array>
#include <cstdint>

#include "platform/core/Math.h"

namespace Velmora::World::FxPcSys {

// Row by row, for columns: M * v. A product applies its second factor first.
using Mat33 = std::array<float, 9>;
using Mat34 = std::array<float, 12>;  // the last column is the translation

class FxMath {
  public:
    using Vec3 = Platform::Vec3;

    static Vec3 F5C1F44(const Mat34& m, const Vec3& point);
    static Vec3 F5C4AA3(const Mat33& r, const Vec3& v);
    static Mat33 F5B56A2(const Mat33& a, const Mat33& b);
    static Mat34 F630A5F(const Mat34& a, const Mat34& b);
    // Rotation, translation and scale as one.
    static Mat34 F741850(const Mat33& r, const Vec3& t, const Vec3& s);
    // Of a unit quaternion.
    static Mat33 F44A8A4(float w, float x, float y, float z);
    static Mat33 RotX(float radians);

    // To the nearest integer, halves to even. What is too large, or no number, gives the lowest one.
    static std::int64_t Ftol(double v);
    // 0 to 32767.
    static int Rand();
};

}  // namespace Velmora::World::FxPcSys

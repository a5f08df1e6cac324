// The arithmetic of the newer effects. Its results must be those of the PC game, so it works in game space
// and in single precision, and adds in a fixed order.
#pragma once

#include <array>
#include <cstdint>

#include "platform/core/Math.h"

namespace Velmora::World::FxPcSys {

// Matrices are stored row by row and multiply column vectors: M * v. The product A * B applies B first.
using Mat33 = std::array<float, 9>;
using Mat34 = std::array<float, 12>;  // the last column is the translation

class FxMath {
  public:
    using Vec3 = Platform::Vec3;

    // Applies a transform to a point (PC game: F5C1F44).
    static Vec3 TransformPoint(const Mat34& transform, const Vec3& point);
    // Applies a rotation to a vector (PC game: F5C4AA3).
    static Vec3 Rotate(const Mat33& rotation, const Vec3& vector);
    // Returns a * b (PC game: F5B56A2).
    static Mat33 Product(const Mat33& a, const Mat33& b);
    // Returns a * b (PC game: F630A5F).
    static Mat34 Product(const Mat34& a, const Mat34& b);
    // Returns the transform that scales first, then rotates, then translates (PC game: F741850).
    static Mat34 Compose(const Mat33& rotation, const Vec3& translation, const Vec3& scale);
    // Converts a quaternion, whose length must be 1, to a matrix (PC game: F44A8A4).
    static Mat33 RotationFromQuaternion(float w, float x, float y, float z);
    static Mat33 RotationAboutX(float radians);

    // Rounds to the nearest integer, halves to the even one. Returns the lowest integer for NaN and for
    // values that are out of range.
    static std::int64_t RoundHalfToEven(double value);
    // Returns a random number from 0 to 32767.
    static int Rand();
};

}  // namespace Velmora::World::FxPcSys

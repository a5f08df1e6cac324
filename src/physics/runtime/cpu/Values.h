// Value types of the emulated program: what stands in its memory, copied bit for bit.
#pragma once

#include <cfloat>
#include <cmath>
#include <cstdint>

namespace Velmora::Exact::X86 {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using i16 = std::int16_t;
using i32 = std::int32_t;
using i64 = std::int64_t;

// What is computed in a wider type than its own would drive differently.
static_assert(FLT_EVAL_METHOD == 0);

// As the PC's processor adds: past the largest number it begins anew.
constexpr i32 WrappingSum(i32 a, i32 b) {
    return static_cast<i32>(static_cast<u32>(a) + static_cast<u32>(b));
}

// A number of single precision. It takes part in every expression as a double, so nothing is rounded by the
// way: making an F32 is the one visible rounding point. F32(a + b) of two F32 is the exact single sum.
class F32 {
  public:
    constexpr F32() = default;
    constexpr explicit F32(double value) : _value(static_cast<float>(value)) {}
    constexpr operator double() const { return _value; }

  private:
    float _value = 0;
};

struct Vec2 {
    F32 x, y;
};

struct Vec3 {
    F32 x, y, z;
};

// Scalar part first.
struct Quat {
    F32 w, x, y, z;
};

struct Vec4 {
    F32 x, y, z, w;
};

// Row-major; m[r][c] stands at byte 12r + 4c.
struct Mat3 {
    F32 m[3][3];
};

// Rotation with the translation in column 3; three rows of 16 bytes.
struct Pose {
    F32 m[3][4];
};

struct Mat4 {
    F32 m[4][4];
};

// Lower and upper corner.
struct Box {
    Vec3 low, high;
};

}  // namespace Velmora::Exact::X86

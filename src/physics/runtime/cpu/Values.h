// The types of the values in emulated memory. They have the same bits there as in C++.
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

// The physics would give other results if the compiler calculated with more precision than the types have.
static_assert(FLT_EVAL_METHOD == 0);

// The sum of two integers, with defined overflow: it wraps around, as on the PC.
constexpr i32 WrappingSum(i32 a, i32 b) {
    return static_cast<i32>(static_cast<u32>(a) + static_cast<u32>(b));
}

// A number with single precision. In expressions it is converted to double, so no intermediate result is
// rounded to single precision: that only happens where an F32 is constructed. For example, F32(a + b * c)
// rounds once.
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

// A quaternion; w is its scalar part.
struct Quat {
    F32 w, x, y, z;
};

struct Vec4 {
    F32 x, y, z, w;
};

// m[r][c] is the element in row r and column c.
struct Mat3 {
    F32 m[3][3];
};

// A rotation in the first three columns, and a position in the last one.
struct Pose {
    F32 m[3][4];
};

struct Mat4 {
    F32 m[4][4];
};

// An axis-aligned box, given by the corners with the lowest and the highest coordinates.
struct Box {
    Vec3 low, high;
};

}  // namespace Velmora::Exact::X86

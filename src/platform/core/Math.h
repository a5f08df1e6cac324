// Vectors, rotations and matrices in engine space, which is left-handed: x points right, y up, z forward. All
// numbers have single precision. The product a * b of two rotations or matrices applies b first.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>
#include <numbers>
#include <span>

namespace Velmora::Platform {

struct Vec2 {
    float X = 0, Y = 0;
    bool operator==(const Vec2&) const = default;
};

struct Vec3 {
    float X = 0, Y = 0, Z = 0;
    bool operator==(const Vec3&) const = default;

    static constexpr Vec3 Right() { return {1, 0, 0}; }
    static constexpr Vec3 Up() { return {0, 1, 0}; }
    static constexpr Vec3 Forward() { return {0, 0, 1}; }
    static constexpr Vec3 One() { return {1, 1, 1}; }
};

struct Vec4 {
    float X = 0, Y = 0, Z = 0, W = 0;
    bool operator==(const Vec4&) const = default;
};

constexpr Vec2 operator+(Vec2 a, Vec2 b) { return {a.X + b.X, a.Y + b.Y}; }
constexpr Vec2 operator-(Vec2 a, Vec2 b) { return {a.X - b.X, a.Y - b.Y}; }
constexpr Vec2 operator*(Vec2 a, float s) { return {a.X * s, a.Y * s}; }
constexpr Vec2 operator*(Vec2 a, Vec2 b) { return {a.X * b.X, a.Y * b.Y}; }

constexpr Vec3 operator+(const Vec3& a, const Vec3& b) { return {a.X + b.X, a.Y + b.Y, a.Z + b.Z}; }
constexpr Vec3 operator-(const Vec3& a, const Vec3& b) { return {a.X - b.X, a.Y - b.Y, a.Z - b.Z}; }
constexpr Vec3 operator-(const Vec3& a) { return {-a.X, -a.Y, -a.Z}; }
constexpr Vec3 operator*(const Vec3& a, float s) { return {a.X * s, a.Y * s, a.Z * s}; }
constexpr Vec3 operator*(const Vec3& a, const Vec3& b) { return {a.X * b.X, a.Y * b.Y, a.Z * b.Z}; }
constexpr float Dot(const Vec3& a, const Vec3& b) { return a.X * b.X + a.Y * b.Y + a.Z * b.Z; }
constexpr Vec3 Cross(const Vec3& a, const Vec3& b) {
    return {a.Y * b.Z - a.Z * b.Y, a.Z * b.X - a.X * b.Z, a.X * b.Y - a.Y * b.X};
}
inline float Length(const Vec3& a) { return std::sqrt(Dot(a, a)); }
// The vector with length 1. Zero stays zero.
inline Vec3 Normalised(const Vec3& a) {
    const float length = Length(a);
    return length > 1e-30f ? a * (1 / length) : Vec3{};
}

// Red, green, blue and alpha from 0 to 1. Light and HDR colours may be brighter than 1.
struct Colour {
    float R = 1, G = 1, B = 1, A = 1;
    bool operator==(const Colour&) const = default;

    static constexpr Colour White() { return {}; }
    static constexpr Colour Black() { return {0, 0, 0, 1}; }
    static constexpr Colour Clear() { return {0, 0, 0, 0}; }
};
constexpr Colour operator*(const Colour& a, const Colour& b) {
    return {a.R * b.R, a.G * b.G, a.B * b.B, a.A * b.A};
}
// Returns a for t = 0, b for t = 1, and the colours between them otherwise.
constexpr Colour Mix(const Colour& a, const Colour& b, float t) {
    return {a.R + (b.R - a.R) * t, a.G + (b.G - a.G) * t, a.B + (b.B - a.B) * t, a.A + (b.A - a.A) * t};
}

struct Colour32 {
    std::uint8_t R = 255, G = 255, B = 255, A = 255;
    bool operator==(const Colour32&) const = default;
};
// Converts a number from 0 to 1 into a byte from 0 to 255. Clamps other numbers; rounds halves to the nearest
// even byte.
std::uint8_t ToByte(float value);
Colour32 ToBytes(const Colour& colour);

// A rotation, stored as a unit quaternion.
struct Quat {
    float X = 0, Y = 0, Z = 0, W = 1;
    bool operator==(const Quat&) const = default;

    // The rotation about an axis. A positive angle about Vec3::Up() turns to the right. Returns no rotation
    // if the axis is zero.
    static Quat AngleAxis(float degrees, const Vec3& axis);
    // Rotates Vec3::Forward() to `forward`, and Vec3::Up() as close to `up` as possible.
    static Quat LookRotation(const Vec3& forward, const Vec3& up = Vec3::Up());
    // The shortest rotation from one direction to another.
    static Quat FromTo(const Vec3& from, const Vec3& to);
    // Interpolates along the shorter path from a (t = 0) to b (t = 1).
    static Quat Slerp(const Quat& a, const Quat& b, float t);
};
Quat operator*(const Quat& a, const Quat& b);
Vec3 operator*(const Quat& q, const Vec3& v);
constexpr Quat Inverse(const Quat& q) { return {-q.X, -q.Y, -q.Z, q.W}; }
Quat Normalised(const Quat& q);

// A matrix in the layout that OpenGL expects: M[4 * column + row].
struct Mat4 {
    std::array<float, 16> M{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    bool operator==(const Mat4&) const = default;

    // Scales, then rotates, then moves.
    static Mat4 Placement(const Vec3& position, const Quat& rotation, const Vec3& scale);
    // Perspective and Orthographic map what a camera sees along +z to OpenGL's clip space. `aspect` is the
    // width divided by the height.
    static Mat4 Perspective(float verticalDegrees, float aspect, float near, float far);
    static Mat4 Orthographic(float left, float right, float bottom, float top, float near, float far);

    float At(int row, int column) const { return M[static_cast<std::size_t>(4 * column + row)]; }
    Vec3 TransformPoint(const Vec3& p) const;   // does not divide by w, so do not use it with a perspective
    Vec3 TransformVector(const Vec3& v) const;  // ignores the translation
    Vec3 Translation() const { return {M[12], M[13], M[14]}; }
    // The determinant of the upper left 3 x 3 matrix. It is negative if the matrix mirrors.
    float Determinant() const;
};
Mat4 operator*(const Mat4& a, const Mat4& b);
Vec4 operator*(const Mat4& m, const Vec4& v);
// Returns the identity for a matrix that has no inverse.
Mat4 Inverse(const Mat4& m);

// A box with edges along the axes. `Half` is half of its size in each direction.
struct Bounds {
    Vec3 Centre, Half;
    bool operator==(const Bounds&) const = default;

    Vec3 Min() const { return Centre - Half; }
    Vec3 Max() const { return Centre + Half; }
};
Bounds BoundsOf(const Vec3& low, const Vec3& high);
// The smallest box that contains both boxes.
Bounds Joined(const Bounds& a, const Bounds& b);
// The smallest box along the axes that contains `box` after the matrix has moved it.
Bounds Transformed(const Mat4& placement, const Bounds& box);

// A point p is in front of the plane if Normal · p + Distance >= 0.
struct Plane {
    Vec3 Normal;
    float Distance = 0;
};
// Returns false if the whole box is behind one of the planes. With the planes of a camera, such a box is
// invisible.
bool IsInFront(std::span<const Plane> planes, const Bounds& box);

// A rectangle. (X, Y) is the lower left corner, except in Gui.h, where y points down and it is the upper left
// corner.
struct Rect {
    float X = 0, Y = 0, Width = 0, Height = 0;
    bool operator==(const Rect&) const = default;

    bool Contains(Vec2 p) const { return p.X >= X && p.X < X + Width && p.Y >= Y && p.Y < Y + Height; }
};

constexpr float Radians(float degrees) { return degrees * (std::numbers::pi_v<float> / 180); }

}  // namespace Velmora::Platform

/*
 * Builds and applies the rotations, matrices and boxes that are declared in Math.h, without any
 * shared state. The functions that build a rotation return a unit quaternion, which the product of
 * a rotation and a vector relies on. Where a direction is zero or a matrix has no inverse, the
 * result is the identity, so callers get no error and must check beforehand if the difference
 * matters.
 */
#include "platform/core/Math.h"

namespace Velmora::Platform {

std::uint8_t ToByte(float value) {
    // In the default rounding mode, 0.5 becomes 127.5 and then 128, the even neighbour.
    return static_cast<std::uint8_t>(std::lrint(std::clamp(value, 0.0f, 1.0f) * 255));
}
Colour32 ToBytes(const Colour& c) { return {ToByte(c.R), ToByte(c.G), ToByte(c.B), ToByte(c.A)}; }

Quat Quat::AngleAxis(float degrees, const Vec3& axis) {
    const Vec3 unit = Normalised(axis);
    if (unit == Vec3{}) return {};
    // Applying a quaternion to a vector uses it twice, so it holds half the angle. 90 degrees
    // about Vec3::Up() gives about {0, 0.707, 0, 0.707}, which turns forward to the right.
    const float half = Radians(degrees) / 2;
    const float s = std::sin(half);
    return {unit.X * s, unit.Y * s, unit.Z * s, std::cos(half)};
}

Quat Quat::LookRotation(const Vec3& forward, const Vec3& up) {
    const Vec3 z = Normalised(forward);
    if (z == Vec3{}) return {};
    const Vec3 x = Normalised(Cross(up, z));
    // If `up` is zero or parallel to `forward`, as when looking straight up, there is no sideways
    // axis, and only the direction of `forward` is kept.
    if (x == Vec3{}) return FromTo(Vec3::Forward(), z);
    // Already has length 1, because z and x are perpendicular unit vectors.
    const Vec3 y = Cross(z, x);
    // Converts the matrix with the columns x, y and z. Starts with a component that is at least 0.5, because
    // the others are divided by it.
    const float m00 = x.X, m11 = y.Y, m22 = z.Z;
    // The sum plus 1 is 4 * W * W, so W is above 0.5 here and s is 4 * W. No rotation gives s = 2
    // * sqrt(4) = 4 and W = 1.
    if (m00 + m11 + m22 > 0) {
        const float s = 2 * std::sqrt(1 + m00 + m11 + m22);
        return {(y.Z - z.Y) / s, (z.X - x.Z) / s, (x.Y - y.X) / s, s / 4};
    }
    // Otherwise, the largest diagonal element shows which of X, Y and Z is largest, and s is 4
    // times that one.
    if (m00 > m11 && m00 > m22) {
        const float s = 2 * std::sqrt(1 + m00 - m11 - m22);
        return {s / 4, (y.X + x.Y) / s, (z.X + x.Z) / s, (y.Z - z.Y) / s};
    }
    // Looking along (0, 0, -1) ends here: m11 is 1, the other two are -1, so s = 4 and the result
    // is half a turn about y, {0, 1, 0, 0}.
    if (m11 > m22) {
        const float s = 2 * std::sqrt(1 + m11 - m00 - m22);
        return {(y.X + x.Y) / s, s / 4, (z.Y + y.Z) / s, (z.X - x.Z) / s};
    }
    const float s = 2 * std::sqrt(1 + m22 - m00 - m11);
    return {(z.X + x.Z) / s, (z.Y + y.Z) / s, s / 4, (x.Y - y.X) / s};
}

Quat Quat::FromTo(const Vec3& from, const Vec3& to) {
    const Vec3 a = Normalised(from);
    const Vec3 b = Normalised(to);
    const float cosine = Dot(a, b);
    // For opposite directions, the cross product and 1 + cosine both vanish, which leaves no axis
    // to normalise.
    if (cosine < -0.999999f) {
        // Half a turn about an axis that is perpendicular to both: x, if possible.
        Vec3 axis = Normalised(Vec3::Right() - a * a.X);
        // If `a` lies along x, the subtraction above leaves nearly nothing, but y is perpendicular
        // to it.
        if (std::abs(a.X) > 0.999999f) axis = Vec3::Up();
        return {axis.X, axis.Y, axis.Z, 0};
    }
    const Vec3 axis = Cross(a, b);
    // The cross product has the length sin(angle) and W is 1 + cos(angle), so normalising yields
    // the half angle without trigonometry. For 90 degrees, W = 1 / sqrt(2). If an input is zero,
    // the result is no rotation.
    return Normalised(Quat{axis.X, axis.Y, axis.Z, 1 + cosine});
}

Quat Quat::Slerp(const Quat& a, const Quat& b, float t) {
    float cosine = a.X * b.X + a.Y * b.Y + a.Z * b.Z + a.W * b.W;
    // A quaternion and its negative are the same rotation. Flipping b when the two point apart
    // selects the shorter path.
    const float sign = cosine < 0 ? -1.0f : 1.0f;
    cosine *= sign;
    float ka = 1 - t;
    float kb = t;
    // For nearly equal rotations, s would be close to 0, and rounding could push the cosine above
    // 1, where acos gives NaN. The linear weights are close enough there, and normalising corrects
    // the length.
    if (cosine < 0.9995f) {
        const float angle = std::acos(cosine);
        const float s = std::sin(angle);
        ka = std::sin(ka * angle) / s;
        kb = std::sin(kb * angle) / s;
    }
    kb *= sign;
    return Normalised(
        Quat{ka * a.X + kb * b.X, ka * a.Y + kb * b.Y, ka * a.Z + kb * b.Z, ka * a.W + kb * b.W});
}

Quat operator*(const Quat& a, const Quat& b) {
    return {a.W * b.X + a.X * b.W + a.Y * b.Z - a.Z * b.Y, a.W * b.Y + a.Y * b.W + a.Z * b.X - a.X * b.Z,
            a.W * b.Z + a.Z * b.W + a.X * b.Y - a.Y * b.X, a.W * b.W - a.X * b.X - a.Y * b.Y - a.Z * b.Z};
}

// Equals q * v * Inverse(q) for a unit quaternion, but takes only two cross products. Other
// lengths would distort the vector.
Vec3 operator*(const Quat& q, const Vec3& v) {
    const Vec3 axis{q.X, q.Y, q.Z};
    const Vec3 t = Cross(axis, v) * 2;
    return v + t * q.W + Cross(axis, t);
}

Quat Normalised(const Quat& q) {
    const float length = std::sqrt(q.X * q.X + q.Y * q.Y + q.Z * q.Z + q.W * q.W);
    return length > 1e-30f ? Quat{q.X / length, q.Y / length, q.Z / length, q.W / length} : Quat{};
}

Mat4 Mat4::Placement(const Vec3& position, const Quat& rotation, const Vec3& scale) {
    // The first three columns are the images of the axes. Scaling before rotating stretches an
    // object along its own axes.
    const Vec3 x = rotation * Vec3{scale.X, 0, 0};
    const Vec3 y = rotation * Vec3{0, scale.Y, 0};
    const Vec3 z = rotation * Vec3{0, 0, scale.Z};
    return {{x.X, x.Y, x.Z, 0, y.X, y.Y, y.Z, 0, z.X, z.Y, z.Z, 0, position.X, position.Y, position.Z, 1}};
}

Mat4 Mat4::Perspective(float verticalDegrees, float aspect, float near, float far) {
    // The 1 in the third column copies z into w for the later division. With near = 1 and far = 3,
    // depth becomes (2 * z - 3) / z, which is -1 at z = 1 and 1 at z = 3.
    const float f = 1 / std::tan(Radians(verticalDegrees) / 2);
    const float depth = far - near;
    return {
        {f / aspect, 0, 0, 0, 0, f, 0, 0, 0, 0, (far + near) / depth, 1, 0, 0, -2 * far * near / depth, 0}};
}

Mat4 Mat4::Orthographic(float left, float right, float bottom, float top, float near, float far) {
    // Each range is mapped to -1 to 1: from left = 0 to right = 800, x = 800 gives 2 - 1 = 1.
    // Opposite limits must differ, as their differences are divisors.
    const float w = right - left;
    const float h = top - bottom;
    const float d = far - near;
    return {{2 / w, 0, 0, 0, 0, 2 / h, 0, 0, 0, 0, 2 / d, 0, -(right + left) / w, -(top + bottom) / h,
             -(far + near) / d, 1}};
}

Vec3 Mat4::TransformPoint(const Vec3& p) const { return TransformVector(p) + Translation(); }

Vec3 Mat4::TransformVector(const Vec3& v) const {
    return {M[0] * v.X + M[4] * v.Y + M[8] * v.Z, M[1] * v.X + M[5] * v.Y + M[9] * v.Z,
            M[2] * v.X + M[6] * v.Y + M[10] * v.Z};
}

float Mat4::Determinant() const {
    return Dot(Cross({M[0], M[1], M[2]}, {M[4], M[5], M[6]}), {M[8], M[9], M[10]});
}

Mat4 operator*(const Mat4& a, const Mat4& b) {
    Mat4 out;
    for (int c = 0; c < 4; ++c)
        for (int r = 0; r < 4; ++r)
            out.M[static_cast<std::size_t>(4 * c + r)] = a.At(r, 0) * b.At(0, c) + a.At(r, 1) * b.At(1, c) +
                                                         a.At(r, 2) * b.At(2, c) + a.At(r, 3) * b.At(3, c);
    return out;
}

Vec4 operator*(const Mat4& m, const Vec4& v) {
    auto row = [&](int r) {
        return m.At(r, 0) * v.X + m.At(r, 1) * v.Y + m.At(r, 2) * v.Z + m.At(r, 3) * v.W;
    };
    return {row(0), row(1), row(2), row(3)};
}

// Gauss-Jordan elimination with partial pivoting.
Mat4 Inverse(const Mat4& m) {
    // The left half starts as m and the right half as the identity. The steps that turn the left
    // half into the identity turn the right half into the inverse.
    float rows[4][8];
    for (int r = 0; r < 4; ++r)
        for (int c = 0; c < 8; ++c) rows[r][c] = c < 4 ? m.At(r, c) : static_cast<float>(c - 4 == r);
    for (int c = 0; c < 4; ++c) {
        // The largest element of the column becomes the divisor, which avoids zeros and keeps
        // rounding errors small.
        int pivot = c;
        for (int r = c + 1; r < 4; ++r)
            if (std::abs(rows[r][c]) > std::abs(rows[pivot][c])) pivot = r;
        // Only an exact 0 counts as having no inverse; a matrix that is nearly singular yields
        // very large numbers.
        if (rows[pivot][c] == 0) return {};
        std::swap(rows[c], rows[pivot]);
        const float scale = 1 / rows[c][c];
        for (float& element : rows[c]) element *= scale;
        for (int r = 0; r < 4; ++r) {
            // Copied first, because the loop below overwrites rows[r][c]. The factor 0 leaves the
            // pivot row itself unchanged.
            const float factor = r == c ? 0 : rows[r][c];
            for (int k = 0; k < 8; ++k) rows[r][k] -= factor * rows[c][k];
        }
    }
    Mat4 out;
    for (int c = 0; c < 4; ++c)
        for (int r = 0; r < 4; ++r) out.M[static_cast<std::size_t>(4 * c + r)] = rows[r][c + 4];
    return out;
}

// `low` must not exceed `high` in any direction, or Half becomes negative.
Bounds BoundsOf(const Vec3& low, const Vec3& high) { return {(low + high) * 0.5f, (high - low) * 0.5f}; }

Bounds Joined(const Bounds& a, const Bounds& b) {
    const Vec3 from = a.Min();
    const Vec3 to = a.Max();
    const Vec3 low = b.Min();
    const Vec3 high = b.Max();
    return BoundsOf({std::min(from.X, low.X), std::min(from.Y, low.Y), std::min(from.Z, low.Z)},
                    {std::max(to.X, high.X), std::max(to.Y, high.Y), std::max(to.Z, high.Z)});
}

Bounds Transformed(const Mat4& placement, const Bounds& box) {
    const auto& m = placement.M;
    // Absolute values add up the reach of all three edges, whatever their signs. A cube with
    // halves of 1, turned by 45 degrees about y, reaches 0.707 + 0.707 = 1.414 along x.
    auto half = [&](std::size_t r) {
        return std::abs(m[r]) * box.Half.X + std::abs(m[r + 4]) * box.Half.Y +
               std::abs(m[r + 8]) * box.Half.Z;
    };
    return {placement.TransformPoint(box.Centre), {half(0), half(1), half(2)}};
}

bool IsInFront(std::span<const Plane> planes, const Bounds& box) {
    return std::ranges::all_of(planes, [&](const Plane& plane) {
        const Vec3 &n = plane.Normal, &half = box.Half;
        // How far the box extends from its centre along the normal. A centre 2 behind the plane
        // with a reach of 3 still passes, as -2 + 3 >= 0. Since each plane is tested alone, a box
        // near a corner of the view can pass and still be invisible.
        const float reach = std::abs(n.X) * half.X + std::abs(n.Y) * half.Y + std::abs(n.Z) * half.Z;
        return Dot(n, box.Centre) + plane.Distance + reach >= 0;
    });
}

}  // namespace Velmora::Platform

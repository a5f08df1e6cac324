// Tests of vectors, rotations, matrices, boxes and colours.
#include "platform/core/Math.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace Velmora::Platform {
namespace {

// The tests use these as the x, y and z axes. A quarter turn about up takes forward to right, and
// the expected values below depend on that sense of rotation.
constexpr Vec3 right = Vec3::Right(), up = Vec3::Up(), forward = Vec3::Forward();

std::string Text(const Vec3& v) { return fmt::format("({} {} {})", v.X, v.Y, v.Z); }

// A NaN in either vector fails the check, because a comparison with NaN is false. The result
// carries both vectors, so that a failed EXPECT_TRUE shows them.
testing::AssertionResult IsNear(const Vec3& a, const Vec3& b) {
    if (Length(a - b) < 1e-5f) return testing::AssertionSuccess();
    return testing::AssertionFailure() << Text(a) << " is not " << Text(b);
}

// Returns directions to all 26 neighbours of a cube: along the axes, and halfway between them.
std::vector<Vec3> Directions() {
    std::vector<Vec3> all;
    for (const float x : {-1.0f, 0.0f, 1.0f})
        for (const float y : {-1.0f, 0.0f, 1.0f})
            for (const float z : {-1.0f, 0.0f, 1.0f})
                if (const Vec3 v{x, y, z}; v != Vec3()) all.push_back(Normalised(v));
    return all;
}

TEST(MathTest, TurnsAboutAnAxis) {
    // The rows also cover an axis that is not of unit length, an angle above a full turn (450 acts
    // as 90), a diagonal axis that moves x to y, and a zero axis, which gives no turn.
    const struct {
        float Degrees;
        Vec3 Axis, From, To;
    } turns[] = {{90, up, forward, right},
                 {90, right, up, forward},
                 {90, forward, right, up},
                 {-90, up * 7, forward, -right},
                 {450, up, right, -forward},
                 {120, {1, 1, 1}, right, up},
                 {90, {}, up, up}};
    for (const auto& [degrees, axis, from, to] : turns)
        EXPECT_TRUE(IsNear(Quat::AngleAxis(degrees, axis) * from, to)) << degrees << " about " << Text(axis);
    const Quat first = Quat::AngleAxis(90, up), second = Quat::AngleAxis(90, right);
    // The right factor of a product acts first. Here, forward goes to right and stays there. In
    // the other order it would end at -up, so a swapped product fails.
    EXPECT_TRUE(IsNear((second * first) * forward, second * (first * forward)));
    EXPECT_TRUE(IsNear(Inverse(first) * (first * Vec3{1, 2, 3}), {1, 2, 3}));
}

TEST(MathTest, LooksInEveryDirectionWithItsHeadUp) {
    for (const Vec3& ahead : Directions())
        for (const Vec3& above : Directions()) {
            const Quat q = Quat::LookRotation(ahead * 3, above * 2);
            EXPECT_TRUE(IsNear(q * forward, ahead));
            const Vec3 side = Cross(above, ahead);
            // If both directions lie on one line, their cross product is zero and does not define
            // a right side. Otherwise they are at least 35 degrees apart, far above this limit.
            if (Length(side) > 0.01f) {
                EXPECT_TRUE(IsNear(q * right, Normalised(side)));
            }
        }
    EXPECT_EQ(Quat::LookRotation({}), Quat());
}

TEST(MathTest, TurnsTheShortestWayFromOneDirectionToAnother) {
    for (const Vec3& from : Directions())
        for (const Vec3& to : Directions()) {
            const Quat q = Quat::FromTo(from * 2, to * 3);
            EXPECT_TRUE(IsNear(q * from, to));
            // W is the cosine of half the angle, hence the doubling formula. Reaching the target
            // is not enough: a detour with an additional spin would also arrive there, but with a
            // larger angle.
            EXPECT_NEAR(2 * q.W * q.W - 1, Dot(from, to), 1e-5f);  // the cosine of the angle
        }
}

TEST(MathTest, InterpolatesRotationsAlongTheShorterPath) {
    const Vec3 axis{1, 2, 3};
    for (const auto& [from, to] : {std::pair(0.0f, 120.0f), {10, -10}, {0, 1}, {30, 30}})
        for (const float t : {0.0f, 0.25f, 0.5f, 1.0f}) {
            const Quat expected = Quat::AngleAxis(from + (to - from) * t, axis);
            // A whole turn more is the same rotation, but a quaternion with the opposite sign.
            for (const float turn : {0.0f, 360.0f}) {
                // From 0 to 120 degrees, halfway is 60. Without attention to the sign, the second
                // end, 480, would lead the other way round to -120.
                const Quat q = Quat::Slerp(Quat::AngleAxis(from, axis), Quat::AngleAxis(to + turn, axis), t);
                EXPECT_TRUE(IsNear(q * right, expected * right)) << from << " to " << to << " at " << t;
            }
        }
}

TEST(MathTest, MatricesPlaceThingsAndCanBeInverted) {
    const Mat4 car = Mat4::Placement({10, 20, 30}, Quat::AngleAxis(90, up), {2, 3, -4});
    // Scale comes first, then rotation, then translation: (1, 1, 1) becomes (2, 3, -4), then (-4,
    // 3, -2), then (6, 23, 28). A vector skips the last step.
    EXPECT_TRUE(IsNear(car.TransformPoint({1, 1, 1}), {6, 23, 28}));
    EXPECT_TRUE(IsNear(car.TransformVector({1, 1, 1}), {-4, 3, -2}));
    EXPECT_FLOAT_EQ(car.Determinant(), -24);
    const Mat4 wheel = Mat4::Placement({1, 2, 3}, Quat::AngleAxis(30, {1, 2, 3}), {1, 1, 1});
    EXPECT_TRUE(
        IsNear((car * wheel).TransformPoint({5, 6, 7}), car.TransformPoint(wheel.TransformPoint({5, 6, 7}))));

    const Mat4 camera = Mat4::Perspective(60, 2, 0.5f, 100) * car;
    const Mat4 same = camera * Inverse(camera);
    for (std::size_t i = 0; i < same.M.size(); ++i) EXPECT_NEAR(same.M[i], Mat4().M[i], 1e-4f) << i;
    // A scale of zero flattens space and cannot be undone. The result is then the identity,
    // without a division by zero.
    EXPECT_EQ(Inverse(Mat4::Placement({1, 2, 3}, {}, {1, 0, 1})), Mat4());
}

TEST(MathTest, ProjectionsMapWhatACameraSeesToClipSpace) {
    // Half of the 60 degree field of view. At distance z, the visible area reaches up to top * z,
    // and twice as far sideways because the aspect ratio is 2.
    const float top = std::tan(Radians(30));
    const Mat4 perspective = Mat4::Perspective(60, 2, 0.5f, 100);
    const Mat4 orthographic = Mat4::Orthographic(-10, 30, 5, 25, 0.5f, 100);
    for (const float z : {0.5f, 100.0f}) {
        // The near plane maps to -1 and the far plane to 1.
        const float depth = z < 1 ? -1.0f : 1.0f;
        const Vec4 corner = perspective * Vec4{2 * top * z, top * z, z, 1};
        EXPECT_TRUE(IsNear(Vec3{corner.X, corner.Y, corner.Z} * (1 / corner.W), {1, 1, depth}));
        EXPECT_TRUE(IsNear(orthographic.TransformPoint({30, 25, z}), {1, 1, depth}));
        EXPECT_TRUE(IsNear(orthographic.TransformPoint({-10, 5, z}), {-1, -1, depth}));
    }
}

TEST(MathTest, BoxesContainWhatTheyShould) {
    const Bounds box = BoundsOf({1, 2, 3}, {3, 8, 13});
    EXPECT_EQ(box, (Bounds{{2, 5, 8}, {1, 3, 5}}));
    EXPECT_EQ(Joined(box, BoundsOf({0, 3, 20}, {2, 9, 21})), BoundsOf({0, 2, 3}, {3, 9, 21}));
    EXPECT_EQ(Joined(BoundsOf({0, 3, 20}, {2, 9, 21}), box), BoundsOf({0, 2, 3}, {3, 9, 21}));
    // The centre (2, 5, 8) is stretched to (2, 5, 16), turned to (16, 5, -2) and moved to z = 98.
    // The half sizes swap x and z too, but stay positive.
    const Bounds turned = Transformed(Mat4::Placement({0, 0, 100}, Quat::AngleAxis(90, up), {1, 1, 2}), box);
    EXPECT_TRUE(IsNear(turned.Centre, {16, 5, 98}));
    EXPECT_TRUE(IsNear(turned.Half, {10, 3, 1}));

    // A camera at the origin that sees everything with z > 0 and x > 0.
    const Plane planes[] = {{forward, 0}, {right, 0}};
    const struct {
        Vec3 Centre;
        bool IsVisible;
    } boxes[] = {{{5, -9, 5}, true}, {{-0.5f, 0, 2}, true}, {{-1.5f, 0, 2}, false}, {{5, 0, -4}, false}};
    // A box counts as visible if any part of it is in front of each plane. With a half width of 1,
    // a centre at x = -0.5 reaches 0.5, but one at -1.5 only reaches -0.5.
    for (const auto& [centre, isVisible] : boxes)
        EXPECT_EQ(IsInFront(planes, {centre, {1, 2, 3}}), isVisible) << Text(centre);
    EXPECT_TRUE(IsInFront(std::array{Plane{-up, 4}}, {{0, 5, 0}, {1, 2, 3}}));
    EXPECT_FALSE(IsInFront(std::array{Plane{-up, 2}}, {{0, 5, 0}, {1, 2, 3}}));

    const Rect button{10, 20, 30, 40};
    // The lower edges belong to the rectangle, but the upper ones at x = 40 and y = 60 do not.
    for (const Vec2 inside : {Vec2{10, 20}, {39.9f, 59.9f}}) EXPECT_TRUE(button.Contains(inside)) << inside.X;
    for (const Vec2 outside : {Vec2{9, 30}, {40, 30}, {20, 19}, {20, 60}})
        EXPECT_FALSE(button.Contains(outside)) << outside.X << ' ' << outside.Y;
}

TEST(MathTest, ConvertsColoursToBytes) {
    // Values outside 0 to 1 are clamped. 0.5 * 255 is 127.5, which rounds to the even 128.
    EXPECT_EQ(ToBytes({-1, 0.5f, 0.2f, 7}), (Colour32{0, 128, 51, 255}));
    EXPECT_EQ(ToByte(0.5f / 255), 0);  // a half, rounded to the nearest even byte
    EXPECT_EQ(Mix({0, 1, 0.5f, 1}, {1, 0, 0.5f, 0}, 0.25f), (Colour{0.25f, 0.75f, 0.5f, 0.75f}));
}

}  // namespace
}  // namespace Velmora::Platform

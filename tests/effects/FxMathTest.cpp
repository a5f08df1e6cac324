// The arithmetic of the newer effects and their camera.
#include "effects/FxMath.h"

#include <gtest/gtest.h>

#include <limits>

#include "effects/FxCam.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;

// Checks the rounding, matrix and camera helpers against values that can be worked out by hand. In
// both kinds of matrix product the right factor acts on the point first, and the camera's view
// matrix goes through the same point transform.
TEST(FxMathTest, RoundsHalvesToEvenAndInfinityToTheLowestInteger) {
    EXPECT_EQ(FxMath::RoundHalfToEven(2.5), 2);
    EXPECT_EQ(FxMath::RoundHalfToEven(3.5), 4);
    EXPECT_EQ(FxMath::RoundHalfToEven(-2.5), -2);
    EXPECT_EQ(FxMath::RoundHalfToEven(std::numeric_limits<double>::infinity()),
              std::numeric_limits<std::int64_t>::min());
}

TEST(FxMathTest, AppliesTheSecondFactorOfAProductFirst) {
    const auto isNear = [](const Vec3& a, const Vec3& b) { return Length(a - b) < 1e-5f; };
    const float half = std::sqrt(0.5f);
    const Mat33 quarterTurnAboutZ = FxMath::RotationFromQuaternion(half, 0, 0, half);
    const Mat33 noTurn = FxMath::RotationAboutX(0);

    // The scale acts first, then the rotation, then the shift: (1, 1, 1) becomes (1, 2, 3), then
    // (-2, 1, 3), then (8, 21, 33). Lifting first makes z 6 before the scale, hence 6 * 3 + 30 =
    // 48, while lifting last only adds 5.
    const Mat34 place = FxMath::Compose(quarterTurnAboutZ, {10, 20, 30}, {1, 2, 3});
    const Mat34 lift = FxMath::Compose(noTurn, {0, 0, 5}, {1, 1, 1});
    const Vec3 point{1, 1, 1};
    EXPECT_TRUE(isNear(FxMath::TransformPoint(place, point), {8, 21, 33}));
    EXPECT_TRUE(isNear(FxMath::TransformPoint(FxMath::Product(place, lift), point), {8, 21, 48}));
    EXPECT_TRUE(isNear(FxMath::TransformPoint(FxMath::Product(lift, place), point), {8, 21, 38}));

    const Mat33 turned = FxMath::Product(quarterTurnAboutZ, FxMath::RotationAboutX(Radians(90)));
    EXPECT_TRUE(isNear(FxMath::Rotate(turned, {0, 1, 0}), {0, 0, 1}));
    EXPECT_TRUE(isNear(FxMath::Rotate(turned, {0, 0, 1}), {1, 0, 0}));
}

TEST(FxCamTest, ConvertsTheCameraToGameSpace) {
    MainThread::Claim();
    const auto camera = SceneObject::Create("camera")->Add<Camera>();
    camera->Object()->SetPosition({0, 10, 0});
    FxCam cam;
    cam.CopyFrom(*camera);
    EXPECT_EQ(cam.Eye, (Vec3{0, 0, 10}));
    EXPECT_EQ(cam.Forward, (Vec3{0, 1, 0}));
    EXPECT_EQ(cam.Up, (Vec3{0, 0, 1}));
    // Seen from the eye the point is at (3, 5, 1). The view negates x and the depth and keeps the
    // height, so points ahead get a negative second coordinate.
    EXPECT_EQ(FxMath::TransformPoint(cam.View, {3, 5, 11}), (Vec3{-3, -5, 1}));
    Destroy(camera->Object());
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

#include "effects/FxMath.h"

#include <gtest/gtest.h>

#include <limits>

#include "effects/FxCam.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;

TEST(FxMath, RoundsToEven) {
    EXPECT_EQ(FxMath::Ftol(2.5), 2);
    EXPECT_EQ(FxMath::Ftol(3.5), 4);
    EXPECT_EQ(FxMath::Ftol(-2.5), -2);
    EXPECT_EQ(FxMath::Ftol(std::numeric_limits<double>::infinity()),
              std::numeric_limits<std::int64_t>::min());
}

TEST(FxMath, MultipliesSoThatTheSecondComesFirst) {
    // A quarter turn about z, as a quaternion, with a different scale along each axis.
    const float half = std::sqrt(0.5f);
    const Mat34 place = FxMath::F741850(FxMath::F44A8A4(half, 0, 0, half), {10, 20, 30}, {1, 2, 3});
    const Mat34 lift = FxMath::F741850(FxMath::RotX(0), {0, 0, 5}, {1, 1, 1});
    const Vec3 point{1, 1, 1};
    const auto near = [](const Vec3& a, const Vec3& b) { return Length(a - b) < 1e-5f; };
    EXPECT_TRUE(near(FxMath::F5C1F44(place, point), {8, 21, 33}));
    EXPECT_TRUE(near(FxMath::F5C1F44(FxMath::F630A5F(place, lift), point), {8, 21, 48}));
    EXPECT_TRUE(near(FxMath::F5C1F44(FxMath::F630A5F(lift, place), point), {8, 21, 38}));
    const Mat33 turned = FxMath::F5B56A2(FxMath::F44A8A4(half, 0, 0, half), FxMath::RotX(Radians(90)));
    EXPECT_TRUE(near(FxMath::F5C4AA3(turned, {0, 1, 0}), {0, 0, 1}));
    EXPECT_TRUE(near(FxMath::F5C4AA3(turned, {0, 0, 1}), {1, 0, 0}));
}

TEST(FxCam, SeesInGameSpace) {
    MainThread::Claim();
    const auto camera = SceneObject::Create("camera")->Add<Camera>();
    camera->Object()->SetPosition({0, 10, 0});
    FxCam cam;
    cam.Set(*camera);
    EXPECT_EQ(cam.Eye, (Vec3{0, 0, 10}));
    EXPECT_EQ(cam.Fwd, (Vec3{0, 1, 0}));
    EXPECT_EQ(cam.Up, (Vec3{0, 0, 1}));
    EXPECT_EQ(FxMath::F5C1F44(cam.View, {3, 5, 11}), (Vec3{-3, -5, 1}));
    Destroy(camera->Object());
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

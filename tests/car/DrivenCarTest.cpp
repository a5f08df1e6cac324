#include "car/DrivenCar.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Routines.h"
#include "platform/Frame.h"
#include "standins/files/CarImages.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"

namespace Velmora::World {
namespace {

using namespace Platform;

// Adds four wheels to the body of a car.
std::vector<Ref<SceneObject>> AddWheels(const Ref<SceneObject>& body) {
    std::vector<Ref<SceneObject>> wheels;
    for (const float x : {-0.8f, 0.8f})
        for (const float z : {-1.3f, 1.3f}) {
            wheels.push_back(SceneObject::Create(fmt::format("wheel {} {}", x, z), body));
            wheels.back()->SetLocalPosition({x, 0.33f, z});
        }
    return wheels;
}

class DrivenCarTest : public testing::TestWithParam<float> {};

// The parameter is the z direction of the model's nose.
TEST_P(DrivenCarTest, StandsOnTheGroundAndRollsAndSteersItsWheels) {
    const float nose = GetParam();
    const Demo::CarImages images = Demo::MakeCarImages();
    FieldTriangles field;
    Demo::AddGround(field.Grid, false);
    field.SetFrame({}, {7, 0, 0}, 0);
    Exact::CarPhysics physics(images.World, images.Pages, field.Grid);
    physics.Apply(Demo::MakeCarSpec());

    const auto body = SceneObject::Create("car");
    const std::vector<Ref<SceneObject>> wheels = AddWheels(body);
    DrivenCar car(physics, field, body, wheels,
                  nose > 0 ? DrivenCar::Nose::AtPlusZ : DrivenCar::Nose::AtMinusZ);
    EXPECT_EQ(body->Position().X, 7);  // even before the first tick

    const auto drive = [&](int ticks, float throttle, float steer) {
        for (int i = 0; i < ticks; ++i) {
            physics.SetThrottle(throttle);
            physics.SetSteer(steer);
            physics.Tick();
            car.FollowPhysics();
        }
    };
    drive(200, 0, 0);
    EXPECT_NEAR(body->Position().X, 7, 0.01f);
    for (const auto& wheel : wheels) EXPECT_NEAR(wheel->Position().Y, 0.33f, 0.02f);
    EXPECT_NEAR(body->Position().Y, 0.05f, 0.05f);

    // After a distance of one radius, the wheel has turned by one radian.
    constexpr float radius = 0.33f;
    const Vec3 treadBefore = wheels[0]->LocalRotation() * Vec3::Up();
    const float start = body->Position().Z;
    while (std::abs(body->Position().Z - start) < radius) drive(1, 1, 0);
    const Vec3 treadAfter = wheels[0]->LocalRotation() * Vec3::Up();
    EXPECT_NEAR(Dot(treadBefore, treadAfter), std::cos(1.0f), 0.1f);
    EXPECT_GT(Cross(treadBefore, treadAfter).X * nose, 0);  // The top of the wheel moves forwards.

    const Vec3 before = body->Position();
    drive(100, 1, 0.3f);
    const Vec3 direction = Normalised(body->Position() - before);
    EXPECT_GT(Dot(direction, body->Forward()) * nose, 0.9f);
    for (const auto& wheel : wheels) {
        const bool isFront = wheel->LocalPosition().Z * nose > 0;
        // Only the front wheels are turned to the left.
        EXPECT_EQ(Dot(wheel->Right(), body->Forward()) > 0.02f, isFront);
    }
    Destroy(body);
}

// Drives over a ramp, with a frame rate that does not match the ticks of the physics.
TEST(DrivenCar, MovesAsRecorded) {
    const Demo::CarImages images = Demo::MakeCarImages();
    FieldTriangles field;
    Demo::AddGround(field.Grid, true);
    field.SetFrame({}, {20, -60, 0}, 0.25f);
    Exact::CarPhysics physics(images.World, images.Pages, field.Grid);
    physics.Apply(Demo::MakeCarSpec());
    const auto body = SceneObject::Create("car");
    const std::vector<Ref<SceneObject>> wheels = AddWheels(body);
    DrivenCar car(physics, field, body, wheels, DrivenCar::Nose::AtMinusZ);

    constexpr double frameSeconds = 0.016;
    Frame::Run(frameSeconds);  // so that the next frame has a known length
    std::string text;
    for (int frame = 0; frame <= 500; ++frame) {
        const double time = frame * frameSeconds;
        physics.SetThrottle(time < 5 ? 1 : 0);
        physics.SetSteer(time > 1.5 && time < 2 ? 0.4f : 0);
        const auto dueTicks = static_cast<std::uint64_t>(std::lround(100 * time));
        while (physics.TickCount() < dueTicks) physics.Tick();
        Frame::Run(frameSeconds);
        car.FollowPhysics();
        if (frame % 50 != 0) continue;
        text += fmt::format("after {:.2f} s: {}\n", time, Testing::DescribePlace(*body));
        for (const auto& wheel : wheels) text += "  " + Testing::DescribePlace(*wheel) + "\n";
    }
    EXPECT_TRUE(Testing::IsAsRecorded("car/Drive.txt", text, Testing::SceneTolerance));
    Destroy(body);
}

// A game logic can put the car somewhere else after the last tick of a frame.
TEST(DrivenCar, AppearsAtOnceWhereTheCarIsPlaced) {
    using namespace Exact::X86;
    const Demo::CarImages images = Demo::MakeCarImages();
    FieldTriangles field;
    Exact::CarPhysics physics(images.World, images.Pages, field.Grid);
    physics.Apply(Demo::MakeCarSpec());
    const auto body = SceneObject::Create("car");
    DrivenCar car(physics, field, body, {}, DrivenCar::Nose::AtPlusZ);
    physics.Tick();

    Cpu& cpu = physics.Machine();
    const Ptr<Exact::X86::Vec3> position(cpu.Alloc(12));
    cpu.Put(position, {F32(80), F32(0), F32(1)});
    const std::uint32_t arguments[] = {position.Address, Constant::Identity.Address};
    physics.Invoke(Routines::PlaceCar, physics.Car, arguments);
    Frame::Run(0.005);
    car.FollowPhysics();
    EXPECT_EQ(body->Position().X, 80);
    Destroy(body);
    car.FollowPhysics();  // does nothing, because the model is gone
}

INSTANTIATE_TEST_SUITE_P(BothNoseDirections, DrivenCarTest, testing::Values(1.0f, -1.0f));

}  // namespace
}  // namespace Velmora::World

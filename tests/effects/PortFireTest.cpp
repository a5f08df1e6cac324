#include "effects/cars/PortFire.h"

#include <gtest/gtest.h>

#include "effects/PortPoint.h"
#include "platform/Frame.h"
#include "platform/drawing/Camera.h"
#include "standins/files/FakeCar.h"
#include "tests/support/CaughtLog.h"
#include "world/light/GraphicsQuality.h"

namespace Velmora::Drive {
namespace {

using namespace Platform;
using Testing::FakeCar;

struct PortFireTest : testing::Test {
    PortFireTest() {
        MainThread::Claim();
        World::GraphicsQuality::Set(3, false);
        const auto eye = SceneObject::Create("eye", Root)->Add<Camera>();
        eye->Object()->SetPosition({0, 0, -10});
        Camera::SetMain(eye);
        Car->Body = Model({{0.25f, 1, 2}, {-0.25f, 1, 2}});
        Fire->On = true;
    }
    ~PortFireTest() override {
        Destroy(Fire->Object());
        Destroy(Root);
        Frame::Run(0);
    }

    Ref<SceneObject> Model(const std::vector<Vec3>& ports) const {
        const auto model = SceneObject::Create("model", Root);
        for (const Vec3& at : ports) {
            const auto port = SceneObject::Create("port", model);
            port->SetLocalPosition(at);
            port->Add<World::PortPoint>()->Scale = 0.1f;
        }
        return model;
    }
    Mesh& Flames() const { return *Fire->Object()->Get<MeshRenderer>()->Shape; }
    int Count() const { return Flames().VertexCount() / 4; }

    Testing::CaughtLog Said;
    Ref<SceneObject> Root = SceneObject::Create("world");
    std::shared_ptr<FakeCar> Car = std::make_shared<FakeCar>();
    Ref<PortFire> Fire = PortFire::Attach(Car);
};

TEST_F(PortFireTest, BurnsAtEveryPipeWhileTheCarBoosts) {
    Frame::Run(0.1);
    EXPECT_EQ(Said.Last(), "port fire: 2 pipes, first at (0.25, 1.00, 2.00) size 0.10");
    EXPECT_EQ(Count(), 0);
    Frame::Run(0.0801);
    EXPECT_EQ(Count(), 20);  // one each 8 ms
    const auto newest = [&] {
        const auto at = Flames().Positions();
        return (at.at(0) + at.at(2)) * 0.5f;
    };
    EXPECT_LT(Length(newest() - Vec3{0.25f, 1, 2}), 1e-4f);
    Car->Body->SetLocalPosition({0, 5, 0});
    Frame::Run(0);
    EXPECT_LT(Length(newest() - Vec3{0.25f, 6, 2}), 1e-4f);  // they go with the car
    for (const Vec3& at : Flames().Positions()) EXPECT_TRUE(at.Z > 1.8f && at.Z < 2.9f) << at.Z;

    Fire->On = false;
    Frame::Run(0.15);
    EXPECT_GT(Count(), 0);
    Frame::Run(0.1);
    EXPECT_EQ(Count(), 0);

    Fire->On = true;
    Frame::Run(0.01);
    Frame::Run(3);  // after a long frame only what still lives
    EXPECT_EQ(Count(), 50);
}

TEST_F(PortFireTest, FollowsTheCarsModelAndState) {
    Frame::Run(0.1);
    Frame::Run(0.1);
    Destroy(Car->Body);
    Car->Body = Model({{}});
    Frame::Run(0.1);
    EXPECT_EQ(Said.Last(), "port fire: 1 pipes, first at (0.00, 0.00, 0.00) size 0.10");
    EXPECT_EQ(Count(), 0);
    Frame::Run(0.1001);
    EXPECT_EQ(Count(), 12);
    Car->IsReady = false;
    Frame::Run(1);
    EXPECT_EQ(Count(), 12);
    Car->IsReady = true;
    for (const int quiet : {0, 1}) {
        World::GraphicsQuality::Set(quiet ? 3 : 0, false);
        Fire->SetBoostType(quiet ? 7 : 0);
        Frame::Run(0.3);
        Frame::Run(0.1);
        EXPECT_EQ(Count(), 0);
    }
}

TEST_F(PortFireTest, BeginsOtherBoostsWithAPulse) {
    Fire->SetBoostType(3);
    const auto size = [&] {
        const auto at = Flames().Positions();
        return Length(at.at(0) - at.at(1)) / 2;
    };
    Frame::Run(0.1);
    Frame::Run(0.05);
    EXPECT_TRUE(size() >= 0.75f * 0.69f && size() < 0.75f * 1.31f);
    Frame::Run(0.25);
    EXPECT_TRUE(size() >= 0.3f * 0.69f && size() < 0.3f * 1.31f);
    const auto at = Flames().Positions();
    EXPECT_NEAR((at[0].Z + at[2].Z) / 2, 2.5f, 1e-4f);  // half a unit from the pipe
}

}  // namespace
}  // namespace Velmora::Drive

// The flames from the exhaust pipes.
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
    // The members below are set up before this body runs, so the fire is attached while the car
    // has no model yet. The model follows here.
    PortFireTest() {
        MainThread::Claim();
        World::GraphicsQuality::Set(3, false);
        const auto eye = SceneObject::Create("eye", Root)->Add<Camera>();
        eye->Object()->SetPosition({0, 0, -10});
        Camera::SetMain(eye);
        Car->Body = Model({{0.25f, 1, 2}, {-0.25f, 1, 2}});
        Fire->On = true;
    }
    // No test here runs in a process of its own, so its objects have to go before the next test
    // starts.
    ~PortFireTest() override {
        Destroy(Fire->Object());
        Destroy(Root);
        Frame::Run(0);
    }

    // The model hangs below Root, so the destructor also takes those that a test puts in later.
    Ref<SceneObject> Model(const std::vector<Vec3>& pipes) const {
        const auto model = SceneObject::Create("model", Root);
        for (const Vec3& position : pipes) {
            const auto pipe = SceneObject::Create("port", model);
            pipe->SetLocalPosition(position);
            pipe->Add<World::PortPoint>()->Scale = 0.1f;
        }
        return model;
    }
    Mesh& Flames() const { return *Fire->Object()->Get<MeshRenderer>()->Shape; }
    int FlameCount() const { return Flames().VertexCount() / 4; }
    // Corners 0 and 2 of a flame lie opposite each other, so the point halfway between them is its
    // centre.
    Vec3 FirstFlame() const {
        const auto corners = Flames().Positions();
        return (corners.at(0) + corners.at(2)) * 0.5f;
    }

    // The order matters: Log comes first to catch what is logged while the others are created, and
    // Car must exist before Fire is attached to it.
    Testing::CaughtLog Log;
    Ref<SceneObject> Root = SceneObject::Create("world");
    std::shared_ptr<FakeCar> Car = std::make_shared<FakeCar>();
    Ref<PortFire> Fire = PortFire::Attach(Car);
};

TEST_F(PortFireTest, BurnsAtEveryPipeWhileTheCarBoosts) {
    Frame::Run(0.1);
    EXPECT_EQ(Log.Last(), "port fire: 2 pipes, first at (0.25, 1.00, 2.00) size 0.10");
    EXPECT_EQ(FlameCount(), 0);
    // The first frame only found the pipes. Now 80 ms / 8 ms gives 10 flames for each of the two,
    // and the extra 0.1 ms keeps rounding from costing the last one.
    Frame::Run(0.0801);
    EXPECT_EQ(FlameCount(), 20);                                 // one every 8 ms from each pipe
    EXPECT_LT(Length(FirstFlame() - Vec3{0.25f, 1, 2}), 1e-4f);  // just created
    Car->Body->SetLocalPosition({0, 5, 0});
    Frame::Run(0);
    EXPECT_LT(Length(FirstFlame() - Vec3{0.25f, 6, 2}), 1e-4f);  // flames move with the car
    for (const Vec3& corner : Flames().Positions())
        EXPECT_TRUE(corner.Z > 1.8f && corner.Z < 2.9f) << corner.Z;
    EXPECT_LT(Length(Flames().Box.Centre - FirstFlame()), 1);  // otherwise, the camera would cull them
    const auto renderer = Fire->Object()->Get<MeshRenderer>();
    EXPECT_FALSE(renderer->CastsShadow || renderer->ReceivesShadow);

    Fire->On = false;
    Frame::Run(0.15);
    EXPECT_GT(FlameCount(), 0);
    Frame::Run(0.1);
    EXPECT_EQ(FlameCount(), 0);

    Fire->On = true;
    Frame::Run(0.01);
    // In 3 s, each pipe has time for 3000 / 8 = 375 flames, but only the 25 of the last 200 ms are
    // still alive.
    Frame::Run(3);  // flames whose life is already over are not created
    EXPECT_EQ(FlameCount(), 50);
}

TEST_F(PortFireTest, FindsThePipesOfANewModelAndWaitsForTheCar) {
    Frame::Run(0.1);
    Frame::Run(0.1);
    Destroy(Car->Body);
    Car->Body = Model({{}});
    Frame::Run(0.1);
    EXPECT_EQ(Log.Last(), "port fire: 1 pipes, first at (0.00, 0.00, 0.00) size 0.10");
    EXPECT_EQ(FlameCount(), 0);
    Frame::Run(0.1001);
    EXPECT_EQ(FlameCount(), 12);
    Car->IsReady = false;
    // While the car is not ready, flames are neither made nor aged: 1 s is longer than any of them
    // lives.
    Frame::Run(1);
    EXPECT_EQ(FlameCount(), 12);
    Car->IsReady = true;
    Destroy(Car->Body);
    Frame::Run(0.01);
    EXPECT_EQ(FlameCount(), 0);
}

TEST_F(PortFireTest, BurnsAsMuchWithManyShortFrames) {
    Frame::Run(0.01);
    // Flames are due every 8 ms, but a frame takes 5 ms and the time left over is not carried on.
    // So each pipe makes one flame in two frames, 10 in these 100 ms.
    for (int i = 0; i < 20; ++i) Frame::Run(0.005);
    EXPECT_EQ(FlameCount(), 20);  // one each 10 ms from each pipe
    Destroy(Car->Body->Child(0));
    Frame::Run(0);
    EXPECT_EQ(FlameCount(), 10);
    // The ten old flames are at most 190 ms old and still burn, and 100 ms / 8 ms brings 12 new
    // ones.
    Frame::Run(0.1);
    EXPECT_EQ(FlameCount(), 22);
}

TEST_F(PortFireTest, BurnsLessAtLowerGraphicsLevels) {
    struct Case {
        int GraphicsLevel, FlamesPerPipe;  // in 180 ms
    };
    for (const auto& [level, flames] : {Case{3, 22}, Case{2, 13}, Case{1, 10}}) {
        World::GraphicsQuality::Set(level, false);
        Fire->On = false;
        // Long enough for all flames of the case before to burn out, so each count starts from
        // zero. At level 3, 180 ms / 8 ms = 22.5 then gives 22 flames for each pipe.
        Frame::Run(0.3);
        Fire->On = true;
        Frame::Run(0.01);
        Frame::Run(0.1801);
        EXPECT_EQ(FlameCount(), 2 * flames);
    }
}

TEST_F(PortFireTest, DoesNotBurnAtTheLowestGraphicsLevelOrWithABoostWithoutFlames) {
    struct Case {
        int GraphicsLevel, BoostType;
    };
    // The first case has a boost with a sheet but the lowest level, the second a high level but
    // type 7, which has no sheet.
    for (const auto& [level, boostType] : {Case{0, 0}, Case{3, 7}}) {
        World::GraphicsQuality::Set(level, false);
        Fire->SetBoostType(boostType);
        Frame::Run(0.3);
        Frame::Run(0.1);
        EXPECT_EQ(FlameCount(), 0);
    }
}

TEST_F(PortFireTest, ChoosesTheFlamesByTheKindOfBoost) {
    std::string sheets;
    for (int boostType = 0; boostType <= 8; ++boostType) {
        // Null for a type without flames. A std::string must not be made from null, so the word
        // none takes its place.
        const char* sheet = PortFire::Sheet(boostType);
        sheets += std::string(sheet ? sheet : "none") + ' ';
    }
    EXPECT_EQ(sheets,
              "boostfire boostfireflame boostfireflame boostfireflame2 boostfire_red boostfire_blue "
              "boostfire_green none boostfireflame ");
}

TEST_F(PortFireTest, StartsTypedBoostsWithAPulseOfLargerFlames) {
    Fire->SetBoostType(3);
    const auto size = [&] {
        const auto corners = Flames().Positions();
        return Length(corners.at(0) - corners.at(1)) / 2;
    };
    Frame::Run(0.1);
    // The size is about 0.75 in the pulse and 0.3 after it. With 31 percent either way, that is
    // 0.52 to 0.98 and 0.21 to 0.39, so the two ranges do not overlap.
    Frame::Run(0.05);
    EXPECT_TRUE(size() >= 0.75f * 0.69f && size() < 0.75f * 1.31f);
    // Longer than the 200 ms that a flame lives, so the first flame is now a newer one than that
    // measured above.
    Frame::Run(0.25);
    EXPECT_TRUE(size() >= 0.3f * 0.69f && size() < 0.3f * 1.31f);
    EXPECT_NEAR(FirstFlame().Z, 2.5f, 1e-4f);  // half a unit from the pipe
}

}  // namespace
}  // namespace Velmora::Drive

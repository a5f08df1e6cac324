// Tests the particles of the older effects by the meshes that they become.
#include "scenes/FxLayer.h"

#include <gtest/gtest.h>

#include <set>

#include "base/Files.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectFlags.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::TempFolder;

// One emitter in front of a camera, which looks along the game's y axis. In the image, x points to the right
// and the game's z axis upwards.
struct FxLayerTest : testing::Test {
    FxLayerTest() {
        MainThread::Claim();
        GameData::SetRoot(Folder.Path);
        World = SceneObject::Create("world");
        const auto eye = SceneObject::Create("eye", World)->Add<Camera>();
        eye->Object()->SetPosition({0, 0, -10});
        Camera::SetMain(eye);
        Node->LayerEnd = 1000;
        FxEmitter& e = Node->Emitters.emplace_back();
        e.Count = 1;
        e.SizeMin = {2, 4, 1};
    }
    ~FxLayerTest() override {
        Destroy(World);
        Frame::Run(0);
        EffectFlags::Current() = {};
    }

    FxEmitter& Emitter() { return Node->Emitters[0]; }
    void Start() {
        const auto object = SceneObject::Create("effect", World);
        Player = object->Add<EffectPlayer>();
        Player->Length = 5;
        Player->Loop = true;
        Layer = FxLayer::Attach(object, Node, Player);
        Shown = SceneObject::Find("fx emitter")->Get<MeshRenderer>();
        Frame::Run(0);
    }
    void End() {
        Destroy(Player->Object());
        Frame::Run(0);
    }
    std::vector<Vec3> Corners() const { return Shown->Shape->Positions(); }  // four for each particle
    std::size_t Count() const { return Corners().size() / 4; }
    Vec3 Centre(std::size_t particle) const {
        const auto corners = Corners();
        return (corners.at(4 * particle) + corners.at(4 * particle + 2)) * 0.5f;
    }

    TempFolder Folder;
    Ref<SceneObject> World;
    std::shared_ptr<EffectNode> Node = std::make_shared<EffectNode>();
    Ref<EffectPlayer> Player;
    Ref<FxLayer> Layer;
    Ref<MeshRenderer> Shown;
};

bool IsNear(const Vec3& a, const Vec3& b) { return Length(a - b) < 1e-3f; }

TEST_F(FxLayerTest, CreatesParticlesAtFixedTimesAtAnyFrameRate) {
    Emitter().Count = 3;
    Emitter().Interval = 100;
    Emitter().MaxEmits = 5;
    Emitter().Life = 1000;
    Emitter().SpeedMin = 1;
    Start();
    EXPECT_EQ(Count(), 3u);
    Frame::Run(0.45);
    ASSERT_EQ(Count(), 15u);
    std::set<int> heights;  // in millimetres; they show how long ago each burst was
    for (std::size_t i = 0; i < 15; ++i) heights.insert(static_cast<int>(std::lround(Centre(i).Y * 1000)));
    EXPECT_EQ(heights, (std::set{50, 150, 250, 350, 450}));
    Frame::Run(0.6);
    EXPECT_EQ(Count(), 12u);  // the first burst has died
    Player->Object()->SetActive(false);
    EXPECT_FALSE(Shown->Object()->IsActive());
    Player->Object()->SetActive(true);
    Frame::Run(4);
    EXPECT_EQ(Count(), 3u);  // the scene has started again
    End();
    EXPECT_FALSE(Shown);
}

TEST_F(FxLayerTest, WaitsWithoutACameraOrAPlayer) {
    Start();
    const Testing::CaughtLog log;  // an exception would be logged
    const auto camera = Camera::Main();
    Camera::SetMain({});
    Frame::Run(0.1);
    Camera::SetMain(camera);
    Destroy(Player);
    Frame::Run(0.1);
    EXPECT_EQ(log.Last(), "");
    EXPECT_EQ(Count(), 1u);
}

TEST_F(FxLayerTest, LimitsTheParticlesOfEndlessEmitters) {
    Emitter().Count = 1'000'000'000;
    Emitter().Interval = 0;
    Emitter().MaxEmits = 2'000'000'000;
    Start();
    EXPECT_GT(Count(), 1000u);
    EXPECT_LE(Count(), 10'000u);
}

TEST_F(FxLayerTest, DrawsFarParticlesFirstAndNoneBehindTheCamera) {
    Emitter().Count = 8;
    Emitter().Shape = 3;
    Emitter().ShapeInner = {4, 0, 1};
    Emitter().ShapeSize = {20, 20, 5};
    Start();
    // The sphere has six points. The two poles are used twice, and one point is behind the camera.
    ASSERT_EQ(Count(), 7u);
    EXPECT_TRUE(IsNear(Centre(0), {0, 0, 20}));
    for (std::size_t i = 1; i < Count(); ++i) EXPECT_GE(Centre(i - 1).Z, Centre(i).Z - 1e-3f);
    Emitter().Offset = {0, 975, 0};  // moves one point farther away than 1000 m
    Frame::Run(0);
    EXPECT_EQ(Count(), 7u);
    Emitter().Offset = {};
    EffectFlags::Current().PcSort = false;
    Frame::Run(0);
    ASSERT_EQ(Count(), 8u);
    EXPECT_TRUE(IsNear(Centre(0), {0, 5, 0}));
    EXPECT_TRUE(IsNear(Centre(4), {0, 0, -20}));
    EXPECT_TRUE(IsNear(Centre(6), {0, 5, 0}));
}

// Two spheres inside each other, each with its poles and two circles of six points.
TEST_F(FxLayerTest, UsesThePointsOfSpheresInTurn) {
    Emitter().Shape = 3;
    Emitter().ShapeInner = {6, 0, 2};
    Emitter().ShapeSize = {2, 2, 2};
    std::set<std::tuple<int, int, int>> points;
    for (int nextPoint = 0, i = 0; i < 30; ++i) {
        const Vec3 start = FxParticle::Spawn(Emitter(), 0, nextPoint).Start;
        EXPECT_NEAR(Length(start), i < 14 || i >= 28 ? 1 : 2, 1e-4f) << i;
        const int heights[] = {2, -2, 1, 1, 1, 1, 1, 1, -1, -1, -1, -1, -1, -1};  // in halves of the radius
        EXPECT_NEAR(start.Z / Length(start) * 2, heights[i % 14], 1e-4f) << i;
        const auto rounded = [](float value) { return static_cast<int>(std::lround(value * 1000)); };
        points.emplace(rounded(start.X), rounded(start.Y), rounded(start.Z));
    }
    EXPECT_EQ(points.size(), 28u);
}

TEST_F(FxLayerTest, PlacesAndTurnsTheRectangleOfAParticle) {
    struct Case {
        int Pivot, Align;
        Vec3 First, Third;  // the first and the third corner
    };
    // The particle is 2 m wide and 4 m high, and flies to the right.
    const Case cases[] = {{4, 0, {-1, -2, 0}, {1, 2, 0}}, {0, 0, {0, 0, 0}, {2, 4, 0}},
                          {8, 0, {-2, -4, 0}, {0, 0, 0}}, {4, 3, {0, -2, -1}, {0, 2, 1}},
                          {4, 4, {-2, -1, 0}, {2, 1, 0}}, {4, 5, {-1, 0, -2}, {1, 0, 2}},
                          {4, 6, {-1, -2, 0}, {1, 2, 0}}, {4, 7, {2, -1, 0}, {-2, 1, 0}}};
    Emitter().Dir = {1, 0, 0};
    Emitter().SpeedMin = 1;
    for (const Case& expected : cases) {
        Emitter().Pivot = expected.Pivot;
        Emitter().Align = expected.Align;
        Start();
        EXPECT_EQ(Shown->Shape->Triangles(), (std::vector<std::uint32_t>{0, 2, 1, 0, 3, 2}));
        EXPECT_TRUE(IsNear(Corners().at(0), expected.First) && IsNear(Corners().at(2), expected.Third))
            << expected.Pivot << ' ' << expected.Align;
        End();
    }
}

TEST_F(FxLayerTest, LeavesParticlesBehindIfBothFlagsSaySo) {
    Emitter().World = true;
    Emitter().Offset = {0, 0, 1};
    for (const bool isInWorld : {false, true}) {
        Node->LayerWorld = isInWorld;
        Start();
        Player->Object()->SetLocalPosition({5, 0, 0});
        Frame::Run(0.1);
        EXPECT_TRUE(IsNear(Centre(0), {isInWorld ? 0.0f : 5.0f, 1, 0}));
        End();
    }
}

TEST_F(FxLayerTest, MultipliesTheColoursOfEmitterAndLayer) {
    Emitter().Life = 1000;
    Emitter().Color0 = Emitter().Color1 = 0x80FF8000;
    Emitter().Color = {{0}, {{1, 1, 0.5f, 0.5f}}};
    Node->LayerColor = {{0}, {{0.5f, 1, 1, 0}}};
    Node->LayerAlpha = {{0, 1000}, {1, 0}};
    Start();
    const auto colour = [&] { return Shown->Shape->Colours().at(0); };
    EXPECT_EQ(colour(), (Colour{0.5f, 128 / 255.0f, 0, 64 / 255.0f}));
    Emitter().Alpha = {{0, 1000}, {0, 1}};  // replaces the alphas of Color and Color0
    Player->Fade = 0.5f;
    Frame::Run(0.5);
    EXPECT_NEAR(colour().A, 0.5f * 0.5f * 0.5f, 1e-5f);
}

TEST_F(FxLayerTest, ShowsASliceOfItsTexture) {
    Files::CreateFolders(Folder / "effect");
    Files::Replace(Folder / "effect/sheet.png", EncodePng({8, 1, std::vector<Colour32>(8)}));
    Files::Replace(Folder / "effect/sheet.vol", std::string_view(" 8\r\n"));
    Emitter().Texture = "Sheet";
    Emitter().HasAni = true;
    Emitter().AniMin = 2.5f;
    Start();
    EXPECT_EQ(Shown->MainMaterial()->Get("_VolDepth").Float(), 8);
    EXPECT_EQ(Shown->Shape->Uv0().at(1), (Vec3{1, 0, 2.5f}));
    EffectFlags::Current().PcVolLerp = false;
    End();
    Start();
    EXPECT_EQ(Shown->Shape->Uv0().at(0), (Vec3{0.5f, 0, 2.5f}));
    EXPECT_EQ(Shown->Shape->Uv0().at(2), (Vec3{0.625f, 1, 2.5f}));
}

}  // namespace
}  // namespace Velmora::World

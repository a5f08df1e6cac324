// Particles of the older effects, as the meshes that they become.
#include "scenes/FxLayer.h"

#include <gtest/gtest.h>

#include <set>

#include "base/Files.h"
#include "base/Log.h"
#include "data/GameData.h"
#include "platform/Frame.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectFlags.h"
#include "standins/files/TempFolder.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::TempFolder;

// The camera looks along the game's y axis: x is right, z up.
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

    FxEmitter& E() { return Node->Emitters[0]; }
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
    std::vector<Vec3> Corners() const { return Shown->Shape->Positions(); }
    std::size_t Count() const { return Corners().size() / 4; }
    Vec3 Centre(std::size_t i) const {
        const auto at = Corners();
        return (at.at(4 * i) + at.at(4 * i + 2)) * 0.5f;
    }

    TempFolder Folder;
    Ref<SceneObject> World;
    std::shared_ptr<EffectNode> Node = std::make_shared<EffectNode>();
    Ref<EffectPlayer> Player;
    Ref<FxLayer> Layer;
    Ref<MeshRenderer> Shown;
};

bool IsNear(const Vec3& a, const Vec3& b) { return Length(a - b) < 1e-3f; }

TEST_F(FxLayerTest, GivesBirthOnTheClockWhateverTheFrames) {
    E().Count = 3, E().Interval = 100, E().MaxEmits = 5, E().Life = 1000, E().SpeedMin = 1;
    Start();
    EXPECT_EQ(Count(), 3u);
    Frame::Run(0.45);
    ASSERT_EQ(Count(), 15u);
    std::set<int> heights;  // each burst has risen for as long as it lives
    for (std::size_t i = 0; i < 15; ++i) heights.insert(static_cast<int>(std::lround(Centre(i).Y * 1000)));
    EXPECT_EQ(heights, (std::set{50, 150, 250, 350, 450}));
    Frame::Run(0.6);
    EXPECT_EQ(Count(), 12u);  // the first ones are gone
    Player->Object()->SetActive(false);
    EXPECT_FALSE(Shown->Object()->IsActive());
    Player->Object()->SetActive(true);
    Frame::Run(4);
    EXPECT_EQ(Count(), 3u);  // the scene starts anew
    End();
    EXPECT_FALSE(Shown);
}

TEST_F(FxLayerTest, BearsEmittersWithoutPausesOrEnd) {
    E().Count = 1'000'000'000, E().Interval = 0, E().MaxEmits = 2'000'000'000;
    Start();
    EXPECT_GT(Count(), 1000u);
    EXPECT_LE(Count(), 10'000u);
}

TEST_F(FxLayerTest, DrawsFarOnesFirstAndNoneBehindTheCamera) {
    E().Count = 8, E().Shape = 3, E().ShapeInner = {4, 0, 1}, E().ShapeSize = {20, 20, 5};
    Start();
    // Six points of a sphere, the poles twice; one of them lies behind the camera.
    ASSERT_EQ(Count(), 7u);
    EXPECT_TRUE(IsNear(Centre(0), {0, 0, 20}));
    for (std::size_t i = 1; i < Count(); ++i) EXPECT_GE(Centre(i - 1).Z, Centre(i).Z - 1e-3f);
    EffectFlags::Current().PcSort = false;
    Frame::Run(0);
    ASSERT_EQ(Count(), 8u);
    EXPECT_TRUE(IsNear(Centre(0), {0, 5, 0}));
    EXPECT_TRUE(IsNear(Centre(4), {0, 0, -20}));
}

TEST_F(FxLayerTest, PlacesQuadsRoundTheirAnchor) {
    struct Case {
        int Pivot, Align;
        Vec3 First, Third;  // corners
    };
    // 2 wide, 4 high, and moving to the right.
    const Case cases[] = {{4, 0, {-1, -2, 0}, {1, 2, 0}}, {0, 0, {0, 0, 0}, {2, 4, 0}},
                          {8, 0, {-2, -4, 0}, {0, 0, 0}}, {4, 3, {0, -2, -1}, {0, 2, 1}},
                          {4, 6, {-1, -2, 0}, {1, 2, 0}}, {4, 7, {2, -1, 0}, {-2, 1, 0}}};
    E().Dir = {1, 0, 0}, E().SpeedMin = 1;
    for (const Case& one : cases) {
        E().Pivot = one.Pivot, E().Align = one.Align;
        Start();
        EXPECT_TRUE(IsNear(Corners().at(0), one.First) && IsNear(Corners().at(2), one.Third))
            << one.Pivot << ' ' << one.Align;
        End();
    }
}

TEST_F(FxLayerTest, LeavesWorldParticlesBehindWhenItMoves) {
    E().World = true, E().Offset = {0, 0, 1};
    for (const bool isInWorld : {false, true}) {
        Node->LayerWorld = isInWorld;
        Start();
        Player->Object()->SetLocalPosition({5, 0, 0});
        Frame::Run(0.1);
        EXPECT_TRUE(IsNear(Centre(0), {isInWorld ? 0.0f : 5.0f, 1, 0}));
        End();
    }
}

TEST_F(FxLayerTest, ColoursByAllItsCurves) {
    E().Life = 1000, E().Color0 = E().Color1 = 0x80FF8000;
    E().Color = {{0}, {{1, 1, 0.5f, 0.5f}}};
    Node->LayerColor = {{0}, {{0.5f, 1, 1, 0}}};
    Node->LayerAlpha = {{0, 1000}, {1, 0}};
    Start();
    const auto colour = [&] { return Shown->Shape->Colours().at(0); };
    EXPECT_EQ(colour(), (Colour{0.5f, 128 / 255.0f, 0, 64 / 255.0f}));
    E().Alpha = {{0, 1000}, {0, 1}};  // in place of both other alphas
    Player->Fade = 0.5f;
    Frame::Run(0.5);
    EXPECT_NEAR(colour().A, 0.5f * 0.5f * 0.5f, 1e-5f);
}

TEST_F(FxLayerTest, PicksTheFrameOfItsTexture) {
    Files::CreateFolders(Folder / "effect");
    Files::Replace(Folder / "effect/sheet.png", EncodePng({8, 1, std::vector<Colour32>(8)}));
    Files::Replace(Folder / "effect/sheet.vol", std::string_view(" 8\r\n"));
    E().Texture = "Sheet", E().HasAni = true, E().AniMin = 2.5f;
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

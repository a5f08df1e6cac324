// How playing effects run through their time.
#include "effects/playing/FxNode.h"

#include <gtest/gtest.h>

#include "formats/effects/FxArchive.h"
#include "standins/files/SceneWriter.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

std::shared_ptr<const FxNodeDef> Read(const SceneNode& root) {
    const StreamWriter file = root.Written();
    return std::dynamic_pointer_cast<const FxNodeDef>(FxArchive(file.Bytes).Obj());
}
StreamWriter FxBody(std::uint32_t length, bool waits = false) {
    return StreamWriter().Zeros(12)(std::uint32_t{waits}, length).Zeros(2);
}
SceneNode Layer(std::int32_t start, std::int32_t end) {
    Testing::FxEmitter e;
    e.Life = 300, e.Interval = 100, e.Count = 1, e.MaxEmits = 100;
    return {.Class = "ReParticle",
            .Body = ParticleNode{.Start = start, .End = end, .Emitters = {e}}.Written()};
}

TEST(FxNodeTest, TimesItsLayers) {
    FxNode root(Read({.Class = "ReFx", .Body = FxBody(1000), .Children = {Layer(200, 800)}}));
    FxNode& layer = *root.Children.at(0);
    const FxCam cam;
    struct Case {
        std::uint32_t At;
        bool Emits, IsShown;
        std::uint32_t LayerTime;
    };
    constexpr std::uint32_t start = 5000;
    root.Start(start);
    for (const Case& one : {Case{100, false, false, 100u - 200u}, Case{500, true, true, 300},
                            Case{816, true, true, 600}, Case{900, false, true, 700}}) {
        EXPECT_TRUE(root.DE0E10(start + one.At));
        layer.E0DAF3(root.T1C0);
        EXPECT_EQ(std::tuple(layer.B190, layer.B191, layer.T194),
                  std::tuple(one.Emits, one.IsShown, one.LayerTime));
        if (layer.B191) layer.DE0171(cam.View);
    }
    EXPECT_EQ(layer.Emitters[0].Emitted(), 7u);
    EXPECT_EQ(root.DDCDAC(), 1000u);

    root.SetCycleD9A82A(0);
    EXPECT_TRUE(root.DE0E10(start + 2500));
    EXPECT_EQ(root.T1C0, 500u);
    EXPECT_EQ(layer.Emitters[0].LiveCount(), 0u);
    root.StartAt(start, 300);
    EXPECT_TRUE(root.DE0E10(start + 100));
    EXPECT_EQ(root.T1C0, 400u);
}

TEST(FxNodeTest, EmitsNothingInALayerThatEndsBeforeItStarts) {
    FxNode root(Read({.Class = "ReFx", .Body = FxBody(1000), .Children = {Layer(800, 200)}}));
    root.Start(1);
    EXPECT_TRUE(root.DE0E10(901));
    root.Children[0]->E0DAF3(root.T1C0);
    root.Children[0]->DE0171({});
    EXPECT_EQ(root.Children[0]->Emitters[0].Emitted(), 0u);
}

TEST(FxNodeTest, EndsOnceItsParticlesAreGone) {
    FxNode root(Read({.Class = "ReFx", .Body = FxBody(100, true), .Children = {Layer(0, 100)}}));
    root.Start(1);
    const auto lives = [&](std::uint32_t at) {
        if (!root.DE0E10(1 + at)) return false;
        root.Children[0]->E0DAF3(root.T1C0);
        root.Children[0]->DE0171({});
        return true;
    };
    EXPECT_TRUE(lives(50) && lives(200) && lives(450));
    EXPECT_FALSE(lives(460) || lives(470));
}

TEST(FxNodeTest, MovesShowsAndFadesByItsKeys) {
    const StreamWriter value = Floats({{0, {0}}, {1000, {4}}});
    FxNode root(Read({.Properties = {Places(Track(1, {{0, {0, 0, 0}}, {1000, {10, 0, 20}}}, 16)),
                                     Visible({{0, true}, {500, false}}), Skin("", {}, value)},
                      .Children = {{.Pos = {0, 0, 1}}}}));
    root.Start(1);
    const FxCam cam;
    root.UpdateD97CF6(501, cam);
    EXPECT_FALSE(root.VisOn);
    EXPECT_EQ(root.Alpha15C->V48, 2);
    const Mat34& child = root.Children[0]->W108;
    EXPECT_EQ((Vec3{child[3], child[7], child[11]}), (Vec3{5, 0, 11}));
    root.UpdateD97CF6(1101, cam);  // again from the start
    EXPECT_TRUE(root.VisOn);
}

TEST(FxNodeTest, StaysWhereItIsWithoutKeys) {
    StreamWriter partly = StreamWriter()(std::uint32_t{5}, std::uint32_t{1}).Zeros(16);
    partly.Append(Track(1, {{0, {3}}}, 8)).Append(Track(1, {}, 8)).Append(Track(1, {}, 8));
    FxNode root(Read(
        {.Properties = {Places(Track(1, {}, 16), {}, partly), Skin("", {}, Floats({}))}, .Pos = {1, 2, 3}}));
    root.UpdateD97CF6(1, {});
    EXPECT_EQ(root.T50, (Vec3{1, 2, 3}));
    EXPECT_EQ(root.S5C, (Vec3{3, 1, 1}));
    EXPECT_FALSE(root.Alpha15C);
}

TEST(FxNodeTest, TurnsBillboardsToTheCamera) {
    FxCam cam;
    cam.Eye = {0, -10, 0}, cam.Right = {1, 0, 0}, cam.Fwd = {0, 1, 0}, cam.Up = {0, 0, 1};
    // By mode, where its x and z axes point, turned by its parent and twice as large. Those that look at the
    // eye are skewed.
    struct Case {
        std::uint32_t Mode;
        Vec3 X, Z;
    };
    const Case cases[] = {{0, {0, 0, -2}, {2, 0, 0}},
                          {1, {2, 0, 0}, {0, 2, 0}},
                          {2, {1.6f, 1.2f, 0}, {1.2f, 1.6f, 0}},
                          {4, {-2, 0, 0}, {0, -2, 0}},
                          {5, {-1.6f, -1.2f, 0}, {1.2f, 1.6f, 0}}};
    for (const auto& [mode, x, z] : cases) {
        FxNode root(
            Read({.Children = {{.Class = "ReBillboard", .Body = StreamWriter()(mode), .Scale = {2, 2, 2}}},
                  .Pos = {7.5f, 0, 0},
                  .X = {0, 0, 1},
                  .Y = {0, 1, 0},
                  .Z = {-1, 0, 0}}));
        root.UpdateD97CF6(1, cam);
        const Mat34& m = root.Children[0]->W108;
        EXPECT_LT(Length(Vec3{m[0], m[4], m[8]} - x), 1e-4f) << mode;
        EXPECT_LT(Length(Vec3{m[2], m[6], m[10]} - z), 1e-4f) << mode;
        EXPECT_EQ(m[3], 7.5f);
    }
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

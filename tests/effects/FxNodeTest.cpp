// How the nodes of the newer effects change over time.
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
    return std::dynamic_pointer_cast<const FxNodeDef>(FxArchive(file.Bytes).ReadObject());
}
StreamWriter EffectBody(std::uint32_t length, bool waitsForParticles = false) {
    return StreamWriter().Zeros(12)(std::uint32_t{waitsForParticles}, length).Zeros(2);
}
// Emits a particle each 100 ms, which lives for 300 ms.
SceneNode ParticleLayer(std::int32_t emitsFrom, std::int32_t emitsUntil) {
    Testing::FxEmitter e;
    e.Life = 300;
    e.Interval = 100;
    e.Count = 1;
    e.MaxEmits = 100;
    return {.Class = "ReParticle",
            .Body = ParticleNode{.Start = emitsFrom, .End = emitsUntil, .Emitters = {e}}.Written()};
}

// An effect with one layer of particles.
struct LayeredEffect {
    LayeredEffect(std::uint32_t length, const SceneNode& layer, bool waitsForParticles = false)
        : Root(Read({.Class = "ReFx", .Body = EffectBody(length, waitsForParticles), .Children = {layer}})),
          Layer(*Root.Children.at(0)) {
        Root.Start(Start);
    }
    // Advances the effect to a time after its start. Returns false if it has ended.
    bool AdvanceTo(std::uint32_t time) {
        if (!Root.AdvanceEffect(Start + time)) return false;
        Layer.SetEffectTime(Root.EffectTime);
        if (Layer.ShowsParticles) Layer.UpdateParticles({});
        return true;
    }
    const FxEmitter& Emitter() const { return Layer.Emitters.at(0); }

    static constexpr std::uint32_t Start = 5000;
    FxNode Root;
    FxNode& Layer;
};

TEST(FxNodeTest, EmitsParticlesOnlyWithinTheTimeOfTheLayer) {
    LayeredEffect effect(1000, ParticleLayer(200, 800));
    struct Case {
        std::uint32_t Time;
        bool Emits, ShowsParticles;
        std::uint32_t LayerTime;
    };
    // The first frame after the end, at 816, still emits what was due until 800.
    for (const Case& test : {Case{100, false, false, 100u - 200u}, Case{500, true, true, 300},
                             Case{816, true, true, 600}, Case{900, false, true, 700}}) {
        EXPECT_TRUE(effect.AdvanceTo(test.Time));
        EXPECT_EQ(std::tuple(effect.Layer.Emits, effect.Layer.ShowsParticles, effect.Layer.LayerTime),
                  std::tuple(test.Emits, test.ShowsParticles, test.LayerTime));
    }
    EXPECT_EQ(effect.Emitter().Emissions(), 7u);
    EXPECT_EQ(effect.Root.TotalLength(), 1000u);
}

TEST(FxNodeTest, RepeatsWithoutItsOldParticlesAndCanStartLater) {
    LayeredEffect effect(1000, ParticleLayer(200, 800));
    EXPECT_TRUE(effect.AdvanceTo(500));
    EXPECT_GT(effect.Emitter().LiveCount(), 0u);
    effect.Root.SetCycle(FxCycle::Repeat);
    EXPECT_TRUE(effect.Root.AdvanceEffect(effect.Start + 2500));
    EXPECT_EQ(effect.Root.EffectTime, 500u);
    EXPECT_EQ(effect.Emitter().LiveCount(), 0u);
    effect.Root.StartAt(effect.Start, 300);
    EXPECT_TRUE(effect.Root.AdvanceEffect(effect.Start + 100));
    EXPECT_EQ(effect.Root.EffectTime, 400u);
}

TEST(FxNodeTest, EmitsNothingInALayerThatEndsBeforeItStarts) {
    LayeredEffect effect(1000, ParticleLayer(800, 200));
    EXPECT_TRUE(effect.AdvanceTo(900));
    EXPECT_EQ(effect.Emitter().Emissions(), 0u);
}

TEST(FxNodeTest, EndsWhenItsParticlesAreGone) {
    LayeredEffect effect(100, ParticleLayer(0, 100), /*waitsForParticles*/ true);
    EXPECT_TRUE(effect.AdvanceTo(50) && effect.AdvanceTo(200) && effect.AdvanceTo(450));
    EXPECT_FALSE(effect.AdvanceTo(460) || effect.AdvanceTo(470));
}

// ---- Controllers

TEST(FxNodeTest, MovesHidesAndFadesAsItsKeysSay) {
    const StreamWriter alpha = Floats({{0, {0}}, {1000, {4}}});
    FxNode root(Read({.Properties = {PoseTracks(Track(1, {{0, {0, 0, 0}}, {1000, {10, 0, 20}}}, 16)),
                                     Visible({{0, true}, {500, false}}), TextureProperty("", {}, alpha)},
                      .Children = {{.Pos = {0, 0, 1}}}}));
    root.Start(1);
    const FxCam cam;
    root.Update(501, cam);
    EXPECT_FALSE(root.IsVisible);
    EXPECT_EQ(root.Alpha->Value, 2);
    const Mat34& child = root.Children[0]->ToWorld;
    EXPECT_EQ((Vec3{child[3], child[7], child[11]}), (Vec3{5, 0, 11}));
    root.Update(1101, cam);  // the keys repeat after a second
    EXPECT_TRUE(root.IsVisible);
}

TEST(FxNodeTest, KeepsTheValuesOfItsDefinitionWithoutKeys) {
    // A compound track for the scale, which has keys only for the x axis.
    StreamWriter scaleOfX = StreamWriter()(std::uint32_t{5}, std::uint32_t{1}).Zeros(16);
    scaleOfX.Append(Track(1, {{0, {3}}}, 8)).Append(Track(1, {}, 8)).Append(Track(1, {}, 8));
    FxNode root(
        Read({.Properties = {PoseTracks(Track(1, {}, 16), {}, scaleOfX), TextureProperty("", {}, Floats({}))},
              .Pos = {1, 2, 3}}));
    root.Update(1, {});
    EXPECT_EQ(root.Position, (Vec3{1, 2, 3}));
    EXPECT_EQ(root.Scale, (Vec3{3, 1, 1}));
    EXPECT_FALSE(root.Alpha);
}

// ---- Billboards

TEST(FxNodeTest, TurnsBillboardsTowardsTheCamera) {
    FxCam cam;
    cam.Eye = {0, -10, 0};
    cam.Right = {1, 0, 0};
    cam.Forward = {0, 1, 0};
    cam.Up = {0, 0, 1};
    // The billboard is scaled by 2 and its parent is rotated. Modes 2 and 5 skew the axes, as the PC game
    // does.
    struct Case {
        std::uint32_t Mode;
        Vec3 X, Z;  // the axes of the billboard in the world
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
        root.Update(1, cam);
        const Mat34& m = root.Children[0]->ToWorld;
        EXPECT_LT(Length(Vec3{m[0], m[4], m[8]} - x), 1e-4f) << mode;
        EXPECT_LT(Length(Vec3{m[2], m[6], m[10]} - z), 1e-4f) << mode;
        EXPECT_EQ(m[3], 7.5f);
    }
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

// How the nodes of the newer effects change over time.
#include "effects/playing/FxNode.h"

#include <gtest/gtest.h>

#include "formats/effects/FxArchive.h"
#include "tests/effects/Stage.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

// Builds small effects as serialised nodes, reads them back into definitions through the archive
// and runs nodes made from these at chosen times. The particle tests step the root with
// AdvanceEffect, pass its time on to the layer and then update the particles. The controller and
// billboard tests call Update on the root with a camera and check the resulting values and
// matrices. Times are absolute milliseconds, so the expected values depend on the time given to
// Start.
std::shared_ptr<const FxNodeDef> Read(const SceneNode& root) {
    const StreamWriter file = root.Written();
    return std::dynamic_pointer_cast<const FxNodeDef>(FxArchive(file.Bytes).ReadObject());
}
// Emits a particle each 100 ms, which lives for 300 ms.
SceneNode ParticleLayer(std::int32_t emitsFrom, std::int32_t emitsUntil) {
    // This is the description that is written to the archive. The unqualified FxEmitter further
    // down is the running emitter of a node.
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
    LayeredEffect(std::uint32_t length, const SceneNode& layer, bool waitsForParticles = false,
                  bool outlivesLength = false)
        : Root(Read({.Class = "ReFx",
                     .Body = EffectBody(length, waitsForParticles, outlivesLength),
                     .Children = {layer}})),
          Layer(*Root.Children.at(0)) {
        Root.Start(Start);
    }
    // Advances the effect to a time after its start. Returns false if it has ended.
    bool AdvanceTo(std::uint32_t time) {
        if (!Root.AdvanceEffect(Start + time)) return false;
        // The root must advance first because the layer takes its time from EffectTime.
        // ShowsParticles is read only after the layer has its new time, so a layer that has just
        // been hidden emits nothing more in this frame.
        Layer.SetEffectTime(Root.EffectTime);
        if (Layer.ShowsParticles) Layer.UpdateParticles({});
        return true;
    }
    const FxEmitter& Emitter() const { return Layer.Emitters.at(0); }

    static constexpr std::uint32_t Start = 5000;
    FxNode Root;
    // Refers to a child that Root owns, so Root has to be declared, and thereby constructed,
    // before it.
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
        // LayerTime counts from the start of the layer, so it wraps around at 100. The catch-up
        // frame at 816 is held at 800 - 200 = 600 instead of 616, but at 900 the time runs on to
        // 700.
        EXPECT_TRUE(effect.AdvanceTo(test.Time));
        EXPECT_EQ(std::tuple(effect.Layer.Emits, effect.Layer.ShowsParticles, effect.Layer.LayerTime),
                  std::tuple(test.Emits, test.ShowsParticles, test.LayerTime));
    }
    // One emission at each layer time from 0 to 600 in steps of 100: four by the frame at 500 and
    // the other three in the frame at 816.
    EXPECT_EQ(effect.Emitter().Emissions(), 7u);
    EXPECT_EQ(effect.Root.TotalLength(), 1000u);
}

TEST(FxNodeTest, RepeatsWithoutItsOldParticlesAndCanStartLater) {
    LayeredEffect effect(1000, ParticleLayer(200, 800));
    EXPECT_TRUE(effect.AdvanceTo(500));
    EXPECT_GT(effect.Emitter().LiveCount(), 0u);
    effect.Root.SetCycle(FxCycle::Repeat);
    // Only the root advances here, not the layer, so the old particles must vanish within
    // AdvanceEffect itself. The time wraps to 2500 - 1000 - 1000 = 500.
    EXPECT_TRUE(effect.Root.AdvanceEffect(effect.Start + 2500));
    EXPECT_EQ(effect.Root.EffectTime, 500u);
    EXPECT_EQ(effect.Emitter().LiveCount(), 0u);
    // The second case puts the calculated start at time 0, and its clock is also earlier than the
    // times used before. Both must give 300 + 100 = 400.
    for (const std::uint32_t now : {effect.Start, 300u}) {
        effect.Root.StartAt(now, 300);
        EXPECT_TRUE(effect.Root.AdvanceEffect(now + 100));
        EXPECT_EQ(effect.Root.EffectTime, 400u);
    }
}

TEST(FxNodeTest, EmitsInEachRepetitionWhatWasStillDueAtTheEndOfTheLayer) {
    LayeredEffect effect(1000, ParticleLayer(200, 800));
    effect.Root.SetCycle(FxCycle::Repeat);
    for (const std::uint32_t start : {0u, 1000u}) {
        EXPECT_TRUE(effect.AdvanceTo(start + 500) && effect.AdvanceTo(start + 816));
        // The count starts again with each repetition, otherwise the second round would end at 14.
        EXPECT_EQ(effect.Emitter().Emissions(), 7u);
    }
}

TEST(FxNodeTest, KeepsEmittingOrDisappearsAtTheEndOfTheLayer) {
    for (const bool keepsEmitting : {true, false}) {
        SceneNode layer = ParticleLayer(200, 800);
        // Patches the flag in the serialised bytes, so the offsets must follow the layout that
        // ParticleNode writes.
        layer.Body.Bytes[keepsEmitting ? 9 : 10] = 1;  // KeepsEmitting or DisappearsAtEnd
        LayeredEffect effect(2000, layer);
        EXPECT_TRUE(effect.AdvanceTo(500) && effect.AdvanceTo(1500));
        EXPECT_EQ(effect.Layer.Emits, keepsEmitting);
        EXPECT_EQ(effect.Layer.ShowsParticles, keepsEmitting);
        // By 500 four particles are out, at layer times 0 to 300. If the layer goes on, 1500 is
        // layer time 1300, which makes 14. If it disappears, the three still due until 800 are
        // dropped, since hidden layers are not updated.
        EXPECT_EQ(effect.Emitter().Emissions(), keepsEmitting ? 14u : 4u);
    }
}

TEST(FxNodeTest, StandsStillWhileItIsHeld) {
    LayeredEffect effect(1000, ParticleLayer(200, 800));
    effect.AdvanceTo(300);
    effect.Root.B1BC = 1;
    effect.AdvanceTo(900);
    EXPECT_EQ(effect.Root.EffectTime, 300u);
    effect.Root.B1BC = 0;
    // Frames during the hold still move the reference time, so only the 50 ms since the frame at
    // 900 are added to 300, not the whole 650.
    effect.AdvanceTo(950);
    EXPECT_EQ(effect.Root.EffectTime, 350u);
}

TEST(FxNodeTest, EmitsNothingInALayerThatEndsBeforeItStarts) {
    LayeredEffect effect(1000, ParticleLayer(800, 200));
    EXPECT_TRUE(effect.AdvanceTo(900));
    EXPECT_EQ(effect.Emitter().Emissions(), 0u);
}

TEST(FxNodeTest, EndsWhenItsParticlesAreGone) {
    LayeredEffect effect(100, ParticleLayer(0, 100), /*waitsForParticles*/ true);
    // The last particle is due at 100 and is gone by 400. The frame at 450 still succeeds because
    // the root advances before UpdateParticles removes it; the next frame finds none left.
    EXPECT_TRUE(effect.AdvanceTo(50) && effect.AdvanceTo(200) && effect.AdvanceTo(450));
    EXPECT_FALSE(effect.AdvanceTo(460) || effect.AdvanceTo(470));
    LayeredEffect lasting(100, ParticleLayer(0, 100), true, /*outlivesLength*/ true);
    EXPECT_TRUE(lasting.AdvanceTo(10000));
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
    // Halfway between the keys 0 and 4. The value is not limited to 1.
    EXPECT_EQ(root.Alpha->Value, 2);
    const Mat34& child = root.Children[0]->ToWorld;
    // Elements 3, 7 and 11 hold the translation. The root has moved to (5, 0, 10) and the child
    // adds its own offset of 1 in z.
    EXPECT_EQ((Vec3{child[3], child[7], child[11]}), (Vec3{5, 0, 11}));
    root.Update(1101, cam);  // the keys repeat after a second
    EXPECT_TRUE(root.IsVisible);
}

TEST(FxNodeTest, KeepsTheValuesOfItsDefinitionWithoutKeys) {
    // A compound track for the scale, which has keys only for the x axis.
    StreamWriter scaleOfX = StreamWriter()(std::uint32_t{5}, std::uint32_t{1}).Zeros(16);
    // The axes follow in the order x, y, z, and an axis without keys still needs its empty track.
    // Its value then comes from the definition, which gives (3, 4, 5).
    scaleOfX.Append(Track(1, {{0, {3}}}, 8)).Append(Track(1, {}, 8)).Append(Track(1, {}, 8));
    FxNode root(
        Read({.Properties = {PoseTracks(Track(1, {}, 16), {}, scaleOfX), TextureProperty("", {}, Floats({}))},
              .Pos = {1, 2, 3},
              .Scale = {2, 4, 5}}));
    root.Update(1, {});
    EXPECT_EQ(root.Position, (Vec3{1, 2, 3}));
    EXPECT_EQ(root.Scale, (Vec3{3, 4, 5}));
    // An alpha track without keys leaves the value unset, which differs from an alpha of 0.
    EXPECT_FALSE(root.Alpha);
}

// All kinds of properties with controllers that use this clock. Each controller changes its value from 0 to
// 10 in a second.
std::vector<StreamWriter> AllControllers(const ControllerClock& clock) {
    const StreamWriter number = Number(clock, Linear, {{0, {0}}, {1000, {10}}});
    const StreamWriter positions = Track(1, {{0, {0, 0, 0}}, {1000, {10, 0, 0}}}, 16);
    // OverridesTheCyclesOfAllControllers picks from this list by index, so the order matters:
    // pose, visibility, texture coordinates, alpha, material. The visibility has no number to
    // change; it switches off at 500.
    return {Controller("PRSTontroller", clock)(true).Inline(2).Append(positions)(false, false).Zeros(24),
            Controller("VisTontroller", clock).Inline(3)(3u, 2u, 0u, true, 500u, false),
            TextureProperty("", {number}), TextureProperty("", {}, number),
            MaterialProperty({StreamWriter(), number})};
}

TEST(FxNodeTest, LastsAsLongAsItsLongestController) {
    for (const StreamWriter& property : AllControllers({FxCycle::Once, 0.5f, 0, 200, 3000})) {
        const SceneNode node{.Properties = {property}};
        // The length is the span of the clock times its factor: (3000 - 200) * 0.5 = 1400.
        EXPECT_EQ(FxNode(Read(node)).TotalLength(), 1400u);
        // The controller sits on the middle child, so the search has to go through all children
        // and keep the longest.
        EXPECT_EQ(FxNode(Read({.Children = {{}, node, {}}})).TotalLength(), 1400u);
    }
}

TEST(FxNodeTest, OverridesTheCyclesOfAllControllers) {
    const std::vector<StreamWriter> properties = AllControllers({FxCycle::Once, 1, 0, 0, 1000});
    FxNode root(
        Read({.Children = {{.Properties = {properties[0], properties[1], properties[3], properties[4]}},
                           {.Properties = {properties[2]}}}}));
    for (const bool repeats : {false, true}) {
        // The cycle set on the root must reach the controllers of its children. The run with their
        // own cycles comes first, as the override stays in place.
        if (repeats) root.SetCycle(FxCycle::Repeat);
        root.Start(1);
        // This is 1250 ms after the start. Playing once holds the last key, 10, and stays hidden;
        // repeating is 250 ms into the second round, so it gives 2.5 and is visible again.
        root.Update(1251, {});
        const FxNode& node = *root.Children[0];
        const float value = repeats ? 2.5f : 10;
        EXPECT_EQ(node.Position.X, value);
        EXPECT_EQ(node.IsVisible, repeats);
        EXPECT_EQ(node.Alpha->Value, value);
        EXPECT_EQ(node.MaterialValues->at(1)->Value, value);
        EXPECT_EQ(root.Children[1]->Uv[0]->Value, value);
    }
}

// ---- Billboards

// Returns a camera that looks along the y axis.
FxCam CameraAt(const Vec3& eye) {
    // Only the eye and the axes are set. View keeps its default, so this camera does not suit code
    // that transforms points with it.
    FxCam cam;
    cam.Eye = eye;
    cam.Right = {1, 0, 0};
    cam.Forward = {0, 1, 0};
    cam.Up = {0, 0, 1};
    return cam;
}

TEST(FxNodeTest, TurnsBillboardsTowardsTheCamera) {
    const FxCam cam = CameraAt({0, -10, 0});
    // The billboard is scaled by 2 and its parent is rotated. Modes 2 and 5 skew the axes, as the PC game
    // does.
    struct Case {
        std::uint32_t Mode;
        Vec3 X, Z;  // the axes of the billboard in the world
    };
    // Mode 0 keeps the parent's rotation. Modes 1 and 4 use the camera's axes, negated in 4,
    // wherever the billboard is. Modes 2 and 5 depend on the direction from the eye, (7.5, 10, 0)
    // / 12.5 = (0.6, 0.8, 0), which gives z = (1.2, 1.6, 0) after the scale of 2.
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
        // The columns of the matrix are the axes, so 0, 4, 8 is x and 2, 6, 10 is z.
        EXPECT_LT(Length(Vec3{m[0], m[4], m[8]} - x), 1e-4f) << mode;
        EXPECT_LT(Length(Vec3{m[2], m[6], m[10]} - z), 1e-4f) << mode;
        EXPECT_EQ(m[3], 7.5f);
    }
}

TEST(FxNodeTest, LeavesBillboardsAloneThatCannotTurn) {
    struct Case {
        std::uint32_t Mode;
        Vec3 Eye, Scale;
    };
    constexpr Vec3 one{1, 1, 1};
    const Case cases[] = {{2, {0, 0, 0.005f}, one},      // the camera is too close
                          {3, {0, 7, 0}, one},           // the camera is on the axis of the rotation
                          {1, {0, -10, 0}, {1, 0, 1}}};  // without a height
    for (const auto& [mode, eye, scale] : cases) {
        FxNode node(Read({.Class = "ReBillboard", .Body = StreamWriter()(mode), .Scale = scale}));
        node.Update(1, CameraAt(eye));
        // Without a parent, an unturned node has the same matrix in both spaces.
        EXPECT_EQ(node.ToWorld, node.ToParent) << mode;
    }
    // The node's z axis already points to the camera.
    FxNode node(Read({.Class = "ReBillboard",
                      .Body = StreamWriter()(1u),
                      .X = {1, 0, 0},
                      .Y = {0, 0, -1},
                      .Z = {0, 1, 0}}));
    node.Update(1, CameraAt({0, -10, 0}));
    // The columns follow the camera's Right, Up and Forward. The z axis ends at (0, 1, 0), away
    // from the camera, although it began at (0, -1, 0).
    const Mat34 facing{1, 0, 0, 0, 0, 0, 1, 0, 0, 1, 0, 0};
    EXPECT_EQ(node.ToWorld, facing);
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

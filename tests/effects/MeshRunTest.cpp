// A recorded run of an effect with meshes: where and how the renderer draws them at several moments.
#include <gtest/gtest.h>

#include "effects/manager/FxManager.h"
#include "tests/effects/Stage.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

// ---- Controllers and properties in files

// A track with keys of its own for each axis.
StreamWriter Compound(std::uint32_t type, std::size_t unused, const std::array<StreamWriter, 3>& axes) {
    // Writes the type, a count of 1, the zero bytes and then the three axis tracks back to back.
    // The number of zero bytes has to fit the type: 20 for rotation (4) and 16 for scale (5).
    StreamWriter w;
    w(type, 1u).Zeros(unused);
    for (const StreamWriter& axis : axes) w.Append(axis);
    return w;
}

StreamWriter Placement() {
    // The 16 bytes of a key are a 32-bit time and three floats.
    const StreamWriter positions = Track(1, {{0, {0, 0, 0}}, {600, {1, 2, 3}}, {1000, {3, 1, 2}}}, 16);
    const StreamWriter angles = Compound(4, 20,
                                         {NumberTrack(Hermite, {{0, {0.4f, 0.5f, 1}}, {800, {2, -1, 0.7f}}}),
                                          NumberTrack(Bezier, {{100, {0.3f, 0.001f, 0.004f, 0.2f, 0.4f}},
                                                               {900, {1.5f, 0.006f, 0.002f, 0.5f, 0.3f}}}),
                                          NumberTrack(Linear, {{0, {0.2f}}, {1000, {1}}})});
    const StreamWriter scales = Compound(
        5, 16,
        {NumberTrack(Step, {{0, {0.8f}}, {300, {1.3f}}}), NumberTrack(Linear, {{0, {1}}, {1000, {2}}}),
         NumberTrack(Linear, {{0, {1.5f}}, {1000, {0.5f}}})});
    // A flag before each track says that it is present. The order of position, rotation and scale
    // is fixed by the file.
    StreamWriter w = Controller("PRSTontroller", {FxCycle::PingPong, 1, 150, 0, 1000});
    for (const StreamWriter& track : {positions, angles, scales}) w(true).Inline(1).Append(track);
    return w.Zeros(24);
}

// Visible from the start, but not from 400 to 1500 ms.
StreamWriter Blinking() {
    StreamWriter w = Controller("VisTontroller", {FxCycle::Once, 1, 0, 0, 2000});
    // Track type 3 (Step) and a count of 3, then pairs of time and flag. The moments recorded
    // below, 300, 1150 and 2000 ms, fall before, in and after the hidden span.
    return w.Inline(1)(3u, 3u, 0u, true, 400u, false, 1500u, true);
}

// The values are, in order: blending on, its source and destination factors, alpha test on, its
// compare function and the reference.
StreamWriter AlphaTest(std::uint8_t reference) {
    return StreamWriter().Object("AlphaProperty", 1)(true, 5u, 6u, true, 7u, reference);
}
StreamWriter DepthWrite() { return StreamWriter().Object("ZBufProperty", 1)(4u, true); }

// Five controllers for the texture coordinates, then one for alpha. Some clocks cover only a part
// of their keys: the third runs from 100 to 900 over keys at 0 and 1000, so its value goes from
// 1.2 to 2.8 and not from 1 to 3.
StreamWriter MovingTexture() {
    return TextureProperty("panel",
                           {Number({FxCycle::Repeat, 1, 100, 0, 700}, Linear, {{0, {0.1f}}, {700, {0.8f}}}),
                            Number({FxCycle::PingPong, 2, 50, 0, 400}, Linear, {{0, {0.2f}}, {800, {0.9f}}}),
                            Number({FxCycle::Once, 1, 0, 100, 900}, Linear, {{0, {1}}, {1000, {3}}}),
                            Number({FxCycle::Once, 0.5f, 0, 0, 1000}, Linear, {{0, {2}}, {1000, {1}}}),
                            Number({FxCycle::Repeat, 1, 0, 0, 5000}, Linear, {{0, {0}}, {5000, {4}}})},
                           Number({FxCycle::PingPong, 1, 0, 0, 1000}, Linear, {{0, {0.3f}}, {1000, {1.2f}}}));
}

// ---- The effect

SceneNode Triangle(std::vector<StreamWriter> properties) {
    // The second triangle has the corners of the first in reverse order, so it faces the other
    // way. The seventh index is left over, as a triangle needs three.
    return {.Class = "ReTriList",
            .Properties = std::move(properties),
            .Body = Triangles({{0.25f, 0, 0}, {1, 0.5f, 0}, {0.5f, 0.25f, 2}},
                              {{0.1f, 0.2f}, {0.9f, 0.3f}, {0.4f, 0.8f}}, {0, 1, 2, 0, 2, 1, 0})};
}

SceneNode Meshes() {
    SceneNode moving = Triangle({Placement()});
    SceneNode solid = Triangle({AlphaTest(128), BackFace(3), DepthWrite(), TextureProperty("sheet")});
    solid.Pos = {1, 2, 3};
    SceneNode flat = Triangle({});
    // Without any width, the triangle collapses into its plane X = 0, and its matrix has no
    // inverse.
    flat.Scale = {0, 1, 1};
    SceneNode blinking = Triangle({Blinking()});
    SceneNode group{.Properties = {Blend(5, 2), MovingTexture()},
                    .Children = {moving, solid, flat, blinking},
                    .Pos = {0.5f, 1, 1.5f},
                    .Scale = {1.2f, 0.8f, 1.1f},
                    .X = {0, 1, 0},
                    .Y = {-1, 0, 0}};
    SceneNode root{.Class = "ReFx",
                   .Properties = {DepthWrite()},  // ignored on a root, like its scale
                   .Body = EffectBody(60000),
                   .Children = {group, Triangle({DepthWrite()})},
                   .Scale = {3, 3, 3}};
    // Each mode gets its own place along X, so that the boards can be told apart in the record.
    for (std::uint32_t mode = 0; mode <= 5; ++mode)
        root.Children.push_back({.Class = "ReBillboard",
                                 .Body = StreamWriter()(mode),
                                 .Children = {Triangle({})},
                                 .Pos = {static_cast<float>(mode), -1, 0.5f},
                                 .Scale = {1, 1.5f, 2}});
    return root;
}

TEST(MeshRunTest, GivesTheRendererTheRecordedMeshes) {
    InFreshProcess([] {
        Stage stage;
        stage.Save("meshes", Meshes());
        stage.PutCamera({3, 5, -12}, {0, 1, 0});
        const auto anchor = SceneObject::Create("anchor");
        FxManager::SpawnAnchored("meshes", anchor, {}, false, 7, 0);
        // The anchor moves before each frame, so the record shows how the meshes follow it. At 300
        // ms it is at (0.3, 0, 0.6), turned by 12 degrees.
        const std::string text = stage.Play({300, 1150, 2000}, [&](int time) {
            const float seconds = static_cast<float>(time) / 1000;
            anchor->SetLocalPosition({seconds, 0, 2 * seconds});
            anchor->SetLocalRotation(Quat::AngleAxis(40 * seconds, Vec3::Up()));
        });
        EXPECT_TRUE(IsAsRecorded("effects/Meshes.txt", text, DrawTolerance));
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

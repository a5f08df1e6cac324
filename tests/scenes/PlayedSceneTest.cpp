// Plays a small scene with all kinds of nodes except particles, and compares its objects with recorded ones.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <utility>

#include "base/Files.h"
#include "base/Numbers.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/Frame.h"
#include "platform/assets/Bitmap.h"
#include "platform/assets/Resources.h"
#include "platform/drawing/Camera.h"
#include "scenes/EffectFlags.h"
#include "scenes/EffectScene.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

// ---- The scene

StreamWriter Square(std::uint32_t colour) {
    // The triangles 0 1 2 and 0 2 3 share two corners, so the mesh has four vertices, all within
    // the limit that Play sets for its description.
    return Triangles({{0, 0, 0}, {1, 0, 0}, {1, 0, 2}, {0, 0, 2}},
                     {{0, 0.875f}, {0.75f, 0.875f}, {0.75f, 0}, {0, 0}}, {0, 1, 2, 0, 2, 3}, colour,
                     {{0.125f, 0.25f}, {0.25f, 0.25f}, {0.25f, 0.5f}, {0.125f, 0.5f}});
}

StreamWriter Line(float from, float to) { return Floats({{0, {from}}, {1000, {to}}}); }

// A track with a track for each axis. The first follows a curve, whose ends have the slopes 2 and -1, the
// second one is a line, and the third has steps.
StreamWriter Axes(std::uint32_t type, std::size_t headSize) {
    StreamWriter w;
    w(type, 0u).Zeros(headSize);
    // A key of this track holds a value and two slopes. The curve leaves the first key with slope
    // 2 and reaches the second with -1. The 9s belong to the outer sides, where no curve runs, so
    // mixed-up slopes give other values.
    w.Append(Track(0, {{0, {0.5f, 9, 2}}, {1000, {1, -1, 9}}}, 16));
    w.Append(Track(1, {{0, {1}}, {1000, {2}}}, 8));
    return w.Append(Track(3, {{0, {0.25f}}, {300, {0.75f}}}, 8));
}
StreamWriter TurnsByAxes() { return Axes(4, 20); }
StreamWriter SizesByAxes() { return Axes(5, 16); }

SceneNode Fair() {
    // A rotation of 30 degrees about the z axis, and one that also mirrors.
    const Vec3 x{0.866025f, -0.5f, 0}, y{0.5f, 0.866025f, 0}, z{0, 0, 1};
    // Only the x axis is turned over, which makes this a mirroring. The node has a scale and also
    // a size track with other values, and its parent is itself turned and unevenly scaled, so the
    // record shows how all these combine.
    const SceneNode mirror{.Name = "mirror",
                           .Class = "ReTriList",
                           .Properties = {Blend(9, 4), BackFace(1), TextureProperty("Glass"),
                                          PoseTracks({}, {}, Track(1, {{0, {2, 3, 4}}}, 16))},
                           .Body = Square(0xFFFFFFFF),
                           .Pos = {0, 0, 1},
                           .Scale = {1.5f, 2.5f, 3.5f},
                           .X = {-1, 0, 0}};
    // The six lines end at different values, 0.25, 0.125, 2, 3, 1 and 0, so that they can be told
    // apart.
    const StreamWriter water = TextureProperty(
        "Water", {Line(0, 0.25f), Line(0.125f, 0.125f), Line(1, 2), Line(1, 3), Line(0, 1)}, Line(1, 0));
    std::vector<SceneNode> nodes{
        {.Name = "stall",
         .Class = "ReTriList",
         .Properties = {TextureProperty("Old"), Blend(5, 6), TextureProperty("Wood")},
         .Body = Square(0x80112233),
         .Children = {mirror},
         .Pos = {1, 2, 3},
         .Scale = {2, 3, 4},
         .X = x,
         .Y = y,
         .Z = z},
        {.Name = "flag",
         .Class = "ReTriList",
         .Properties = {BackFace(3), Blend(5, 2), Visible({{200, false}, {600, true}})},
         .Body = Square(0xFFFF0000)},
        {.Name = "water", .Class = "ReTriList", .Properties = {water}, .Body = Square(0xFFFFFFFF)},
        {.Name = "swing",
         .Class = "ReTriList",
         .Properties = {PoseTracks(Track(1, {{100, {1, 2, 3}}, {1100, {2, 4, 6}}}, 16),
                                   Track(0, {{0, {0, 0, 0, 1}}, {1000, {0.6f, 0, 0, 0.8f}}}, 20)),
                        Line(1, 0.5f)},
         .Body = Square(0xFFFFFFFF)},
        {.Name = "wheel",
         .Class = "ReTriList",
         .Properties = {PoseTracks({}, TurnsByAxes(), SizesByAxes()),
                        MaterialProperty({Line(0, 0), {}, Line(0.5f, 1)})},
         .Body = Square(0xFFFFFFFF),
         .Scale = {0.5f, 0.5f, 0.5f}},
        {.Name = "view",
         .Class = "ReCamera",
         .Body = StreamWriter().Zeros(1)(1.5f, false, 2.5f, false, 3.5f, false)},
        {.Name = "show", .Class = "ReFx", .Body = EffectBody(1700)}};
    // The reference stays valid because only the children of the post grow from here on. Another
    // node appended to `nodes` could move the elements and leave it dangling.
    SceneNode& post = nodes.emplace_back(
        SceneNode{.Name = "leaning post", .X = {1, 0, 0}, .Y = {0, 0.8f, -0.6f}, .Z = {0, 0.6f, 0.8f}});
    // Mode 4 is left to the turned billboard below.
    for (const std::uint32_t mode : {0, 1, 2, 3, 5})
        post.Children.push_back({.Name = fmt::format("billboard {}", mode),
                                 .Class = "ReBillboard",
                                 .Body = StreamWriter()(mode),
                                 .Pos = {0, 0, 1}});
    // A billboard's own rotation counts, too.
    post.Children.push_back({.Name = "turned billboard",
                             .Class = "ReBillboard",
                             .Body = StreamWriter()(4),
                             .X = x,
                             .Y = y,
                             .Z = z});
    return {.Name = "fair", .Children = std::move(nodes)};
}

// ---- Playing it

template <class... A> std::string Numbers(const A&... numbers) {
    // Each number gets a leading space, so the result can directly follow a word. The fold has no
    // start value, so a call without numbers does not compile.
    return (... + (" " + ShortFixed(static_cast<double>(numbers), 3)));
}

// Play compares these texts between two moments, so a change that is not described here goes
// unnoticed there.
std::string TextOf(const EffectPlayer::Part& part) {
    std::string text = "  " + DescribePlace(*part.T);
    if (!part.T->IsActive()) text += ", inactive";
    if (part.Mat) {
        // A tint in the block takes precedence over the one of the material.
        const bool hasOwnTint = part.R->Block && part.R->Block->Has("_TintColor");
        const Colour tint =
            (hasOwnTint ? part.R->Block->Get("_TintColor") : part.Mat->Get("_TintColor")).Colour();
        // A part whose tint returns to rest still counts as changed, because its text loses this
        // piece.
        if (tint != EffectPlayer::Rest) text += ", tint" + Numbers(tint.R, tint.G, tint.B, tint.A);
    }
    if (part.Mesh)
        for (const Vec3& uv : part.Mesh->Uv0()) text += ", uv0" + Numbers(uv.X, uv.Y);
    return text + "\n";
}

struct PlayedSceneTest : testing::Test {
    PlayedSceneTest() {
        MainThread::Claim();
        GameData::SetRoot(Folder.Path);
        const auto eye = SceneObject::Create("eye", Root)->Add<Camera>();
        eye->Object()->SetPosition({3, 4, -12});
        eye->Object()->SetRotation(Quat::LookRotation({0.25f, -0.5f, 1}));
        Camera::SetMain(eye);
        // The same name is in three folders. The scene's own one comes first.
        for (const auto& [path, red] : {std::pair("fair/wood", 10),
                                        {"effect/relement/wood", 20},
                                        {"effect/relement/glass", 30},
                                        {"effect/glass", 40},
                                        {"effect/water", 50}}) {
            // The shade of red tells which file was used: 10 is the wood in the scene's own
            // folder, 20 the one in effect/relement.
            const Colour32 colour{static_cast<std::uint8_t>(red), 0, 0, 255};
            Files::CreateFolders(Files::Parent(Folder / path));
            Files::Replace(Folder / (std::string(path) + ".png"),
                           EncodePng({4, 2, std::vector<Colour32>(8, colour)}));
        }
    }
    ~PlayedSceneTest() override {
        Destroy(Root);
        Frame::Run(0);
        // The resources must be restored before the start words are read again. In the other
        // order, the words of the last Play would stay in force for later tests.
        Resources::Restore();
        StartWords::ReloadArgs();
        EffectFlags::Current() = {};
    }

    // Plays the scene after the app was started with these words. Returns a description.
    std::string Play(const std::string& startWords) {
        Resources::Put("config", startWords);
        StartWords::ReloadArgs();
        // Flags of an earlier call must not carry over, as one test plays the scene with several
        // start words.
        EffectFlags::Current() = {};
        // The number grows over all calls in the process, as in fair/1.0m and fair/2.0m, so a
        // scene loaded earlier from the same path cannot be mistaken for the new one.
        static int number = 0;
        const std::string path = fmt::format("fair/{}.0m", ++number);
        Files::Replace(Folder / path, Fair().Written().Bytes);
        const auto scene = EffectScene::LoadFile(path, "fair");
        const auto player = scene->Spawn(Root, {1, 2, 3}, 2, true);
        std::string text = fmt::format("{} seconds\n", ShortFixed(scene->Length, 3));
        for (const auto& [name, values] : scene->Cameras)
            text += fmt::format("camera {}: {} {} {}\n", name, values.X, values.Y, values.Z);
        for (const auto& part : player->Parts)
            text += fmt::format("{} is a {}\n", part.Node->Name, part.Node->Class);
        constexpr int mostVertices = 4;
        text += "\n" + Describe(player->Object(), mostVertices);
        // These texts are taken before the first frame, so the block for 0 ms lists what that
        // frame changes after Spawn. A text belongs to its part by index, so the player must keep
        // the number and order of its parts.
        std::vector<std::string> parts(player->Parts.size());
        std::ranges::transform(player->Parts, parts.begin(), TextOf);
        Frame::Run(0);
        // 250 lies between the flag's keys at 200 and 600 and before the steps at 300, and 750
        // lies after all of these, so both sides of each switch are seen.
        for (const int milliseconds : {0, 250, 750}) {
            // Measures from the player's own clock, so a frame covers just the missing time, such
            // as half a second from 250 to 750.
            Frame::Run((milliseconds - player->TimeMs()) / 1000);
            text += fmt::format("\nchanged after {} ms:\n", milliseconds);
            for (std::size_t i = 0; i < parts.size(); ++i) {
                // The new text replaces the old one at once, so each block shows the changes since
                // the previous moment, not since the start.
                const std::string before = std::exchange(parts[i], TextOf(player->Parts[i]));
                if (parts[i] != before) text += parts[i];
            }
        }
        // Without this, the players of earlier calls would live on under the same root and be
        // updated along with the next one.
        Destroy(player->Object());
        return text;
    }

    TempFolder Folder;
    Ref<SceneObject> Root = SceneObject::Create("root");
};

TEST_F(PlayedSceneTest, ShowsAndMovesAllKindsOfNodes) {
    const std::string normal = Play("");
    EXPECT_TRUE(IsAsRecorded("scenes/Fair.txt", normal, SceneTolerance));

    // These start words bring back older versions of the app.
    std::string older = "Lines that differ from Fair.txt\n";
    // Each word is played alone, and only its differences from the normal text are recorded.
    for (const char* word : {"-fxoldkeys", "-fxoldbillboard", "-fxoldmeshblend", "-fxoldbackface", "-fxrows"})
        older += fmt::format("\nwith {}:\n{}\n", word,
                             fmt::join(Differences(normal, Play(word), SceneTolerance), "\n"));
    EXPECT_TRUE(IsAsRecorded("scenes/OlderFair.txt", older, SceneTolerance));
}

// Needs a fresh process, because the app looks for this shader only once.
TEST_F(PlayedSceneTest, UsesSimplerMaterialsWithoutTheShaderForEffects) {
    InFreshProcess([this] {
        Resources::Remove("Velmora/FxMesh");
        const std::string text = Play("");
        // If the text had no material, `find` would return npos and `substr` would throw, so an
        // empty text is never compared.
        EXPECT_TRUE(IsAsRecorded("scenes/FairWithoutShader.txt", text.substr(text.find("material 0: ")),
                                 SceneTolerance));
    });
}

}  // namespace
}  // namespace Velmora::World

// Tests how the files of effect scenes are read, and how their tracks are evaluated.
#include "scenes/EffectScene.h"

#include <gtest/gtest.h>

#include "base/Files.h"
#include "data/GameData.h"
#include "platform/assets/Bitmap.h"
#include "scenes/EffectFlags.h"
#include "scenes/SlicedTexture.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

struct EffectSceneTest : testing::Test {
    EffectSceneTest() {
        MainThread::Claim();
        GameData::SetRoot(Folder.Path);
        Files::CreateFolders(Folder / "effect");
    }
    ~EffectSceneTest() override { EffectFlags::Current() = {}; }

    // Saves the file under a new name and loads it.
    std::shared_ptr<EffectScene> Read(const StreamWriter& file) {
        static int number = 0;
        const std::string name = "effect/scene" + std::to_string(++number) + ".0m";
        Files::Replace(Folder / name, file.Bytes);
        return EffectScene::LoadFile(name);
    }
    // Returns the error that is logged for a damaged file.
    std::string ErrorOf(const StreamWriter& file) {
        const Testing::CaughtLog log;
        EXPECT_FALSE(Read(file));
        const std::string line = log.Last();
        return line.substr(line.find(": ") + 2);
    }

    TempFolder Folder;
};

// A scene with triangles, particles, a billboard and all kinds of properties.
SceneNode CompleteScene() {
    const StreamWriter zero = Floats({{0, {0}}});
    const StreamWriter one = Floats({{0, {1}}});
    FxEmitter emitter;
    emitter.Name = "sparks";
    emitter.Life = 700;
    emitter.LifeRand = 100;
    emitter.Count = 3;
    emitter.Shape = 3;
    emitter.ShapeAxis = 2;
    emitter.Accel = {0, 0, -9};
    emitter.CurveS = {{0, 1000}, {1, 0.25f}};
    emitter.Color = {{0}, {{1, 0, 0, 1}}};
    emitter.Texture = "Spark";
    emitter.Dst = 2;
    emitter.HasAni = true;
    emitter.AniSpdMin = 8;
    emitter.Pivot = 7;
    emitter.ExtraVel = 0.5f;
    return {
        .Name = "root",
        .Properties = {PoseTracks(Track(0, {{0, {1, 2, 3}}, {1200, {4, 5, 6}}}, 40)),
                       Visible({{0, true}, {900, false}})},
        .Children = {
            {.Name = "Ring",
             .Class = "ReTriList",
             .Properties = {Blend(2, 6), BackFace(3),
                            TextureProperty("Ring.png",
                                            {zero, zero, one, one, Floats({{0, {0}}, {9000, {6}}})}, one)},
             .Body = Triangles({{0, 0, 0}, {1, 0, 0}, {1, 1, 2}}, {{0, 0}, {1, 0}, {1, 1}}, {0, 1, 2},
                               0x80112233),
             .Pos = {1, 2, 3}},
            {.Name = "fire",
             .Class = "ReParticle",
             .Body = ParticleNode{.End = 600, .Emitters = {emitter}}.Written()},
            {.Name = "face", .Class = "ReBillboard", .Body = StreamWriter()(std::uint32_t{2})}}};
}

TEST_F(EffectSceneTest, ReadsAllFieldsOfNodesAndEmitters) {
    const auto scene = Read(CompleteScene().Written());
    ASSERT_TRUE(scene);
    EXPECT_FLOAT_EQ(scene->Length, 1.4f);  // until the last sparks have died
    const SceneNode blinking{.Properties = {Visible({{0, true}, {900, false}})}};
    EXPECT_EQ(Read(blinking.Written())->Length, 0.9f);
    EXPECT_EQ(Read(SceneNode().Written())->Length, 0.3f);
    const auto& root = *scene->Root;
    EXPECT_EQ(root.PosKeys->At(0.6f), (Vec4{2.5f, 3.5f, 4.5f, 0}));
    EXPECT_EQ(root.Vis[1], std::pair(0.9f, false));
    ASSERT_EQ(root.Children.size(), 3u);

    const auto& ring = *root.Children[0];
    EXPECT_EQ(ring.Name, "Ring");
    EXPECT_EQ(ring.Pos, (Vec3{1, 2, 3}));
    EXPECT_EQ(ring.Verts[2], (Vec3{1, 1, 2}));
    EXPECT_EQ(ring.Uv[2], (Vec2{1, 1}));
    EXPECT_EQ(ring.Idx, (std::vector{0, 1, 2}));
    EXPECT_EQ(ring.Colors[1], 0x80112233);
    EXPECT_EQ(std::pair(ring.Src, ring.Dst), std::pair(2, 6));
    EXPECT_FALSE(ring.Additive);
    EXPECT_EQ(ring.BackMode, 3);
    EXPECT_EQ(ring.Textures, (std::vector<std::string>{"Ring.png"}));
    EXPECT_FLOAT_EQ((*ring.UvKeys)[4]->At(4.5f).X, 3);
    EXPECT_EQ(ring.AlphaKeys->At(0).X, 1);

    const auto& fire = *root.Children[1];
    EXPECT_EQ(fire.LayerEnd, 600);
    const FxEmitter& sparks = fire.Emitters.at(0);
    EXPECT_EQ(sparks.Name, "sparks");
    EXPECT_EQ(std::pair(sparks.Shape, sparks.ShapeAxis), std::pair(3, 2));
    EXPECT_EQ(sparks.Accel.Z, -9);
    EXPECT_FLOAT_EQ(sparks.CurveS.At(500), 0.625f);
    EXPECT_EQ(sparks.Color.At(3), (Colour{1, 0, 0, 1}));
    EXPECT_EQ(sparks.Texture, "Spark");
    EXPECT_TRUE(sparks.Additive);
    EXPECT_EQ(sparks.AniSpdMin, 8);
    EXPECT_EQ(std::pair(sparks.Pivot, sparks.ExtraVel), std::pair(7, 0.5f));
    EXPECT_EQ(root.Children[2]->BillboardMode, 2);
}

TEST_F(EffectSceneTest, LogsTheFaultOfADamagedFile) {
    const auto floats = [](const StreamWriter& record) {
        return SceneNode{.Properties = {StreamWriter().Object("FloatTontroller", 1).Zeros(32).Append(record)}}
            .Written();
    };
    const StreamWriter odd = StreamWriter().Object("VisTontroller", 1).Zeros(32).Inline(1)(std::uint32_t{9});
    EXPECT_EQ(ErrorOf(StreamWriter()(std::uint16_t{0x1234})), "object tag 1234 at 0");
    EXPECT_EQ(ErrorOf(StreamWriter()(std::uint16_t{0x47AA}, 0xBEEFu, std::uint16_t{1})), "class 0000beef");
    EXPECT_EQ(ErrorOf(floats(StreamWriter()(0x1234u))), "ref tag 1234");
    EXPECT_EQ(ErrorOf(floats(StreamWriter().Inline(1)(5u, 0u))), "key type 5 row 0");
    EXPECT_EQ(ErrorOf(SceneNode{.Properties = {odd}}.Written()), "vis key type 9");
    EXPECT_EQ(ErrorOf(StreamWriter()(std::uint16_t{0x47BB}, std::uint16_t{1})), "no scene root");

    const StreamWriter whole = CompleteScene().Written();
    for (std::size_t size = 0; size < whole.Bytes.size(); size += 7) {
        StreamWriter cut = whole;
        cut.Bytes.resize(size);
        EXPECT_FALSE(ErrorOf(cut).empty());
    }
    StreamWriter deep;
    for (int i = 0; i < 100'000; ++i) deep.Object("Relement", 1).Text("")(1u);
    EXPECT_EQ(ErrorOf(deep), "objects nested deeper than 256");

    const Testing::CaughtLog log;
    EXPECT_FALSE(EffectScene::Load("nothing"));
    EXPECT_EQ(log.Last(), "");
}

TEST_F(EffectSceneTest, ReadsLibrariesWithBreakableParts) {
    StreamWriter collision;  // describes a square, whose third corner comes first
    collision.Append(AreaText("all", {}, 1)).Append(AreaText("XRefCol", {}, 4));
    collision.Append(AreaText("dimension", {{"mass", " +12.5 "}}, 0))
        .Append(AreaText("bounce", {{"use", "false"}, {"factor", "0.25"}}, 0))
        .Append(AreaText("friction", {{"use", "true"}, {"friction", "0.75"}}, 0));
    collision.Append(AreaText("mesh", {}, 6)).Append(AreaText("vertex", {{"i", "2"}, {"pos", "1 1 0"}}, 0));
    collision.Append(AreaText("vertex", {{"pos", "0 0"}}, 0))
        .Append(AreaText("vertex", {{"i", "0"}, {"pos", "0  0\t5e-1"}}, 0));
    collision.Append(AreaText("vertex", {{"i", "1"}, {"pos", "1 0 0"}}, 0))
        .Append(AreaText("vertex", {{"pos", "0 1 x"}}, 0));
    collision.Append(AreaText("face", {{"v0", "0"}, {"v1", "1"}, {"v2", "2"}}, 0));
    constexpr std::array<float, 12> pose{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11};
    const auto prop = [&](std::string name, const StreamWriter& record) {
        StreamWriter body = Triangles({{}, {}, {}}, {{}, {}, {}}, {0, 1, 2, 2, 1, 0});
        body.Append(XrefPiece(3, 6, record, pose));
        return SceneNode{.Name = std::move(name), .Class = "ReXRefObj", .Body = body}.Written();
    };
    const StreamWriter again = StreamWriter()(std::uint16_t{0x27BB}, std::uint16_t{9});
    // A piece with only three corners, and one without any. The first one lacks most other values.
    StreamWriter flat, empty;
    flat.Inline(8).Append(AreaText("XRefCol", {}, 3)).Append(AreaText("bounce", {}, 0));
    flat.Append(AreaText("friction", {}, 0)).Append(AreaText("mesh", {}, 4));
    for (const char* corner : {"0 0 0", "1 0 0", "0 1 0"})
        flat.Append(AreaText("vertex", {{"pos", corner}}, 0));
    flat.Append(AreaText("face", {{"v1", "1"}, {"v2", "2"}}, 0));
    empty.Inline(7).Append(AreaText("XRefCol", {}, 0));
    StreamWriter file;
    file(5u).Append(prop("Lamp", {})).Append(prop("lamp", StreamWriter().Inline(9).Append(collision)));
    file.Append(prop("flat", flat)).Append(prop("empty", empty));
    Files::Replace(Folder / "effect/props.0m", file.Append(prop("bin", again)).Bytes);

    const auto library = EffectScene::LoadLibrary("effect/props.0m");
    EXPECT_EQ(library.size(), 4u);
    for (const char* name : {"flat", "empty"}) {
        const XrefPart& part = library.at(name)->XrefParts.at(0);
        EXPECT_FALSE(part.Col) << name;
        EXPECT_EQ(std::tuple(part.Mass, part.BounceUse, part.Bounce), std::tuple(0.0f, true, 0.01f)) << name;
        EXPECT_EQ(std::pair(part.FrictionUse, part.Friction), std::pair(false, 1.0f)) << name;
    }
    for (const char* name : {"LAMP", "bin"}) {
        const XrefPart& part = library.at(name)->XrefParts.at(0);
        EXPECT_TRUE(part.Col);
        EXPECT_EQ(std::pair(part.First, part.End), std::pair(3, 6));
        EXPECT_EQ(part.M, pose);
        EXPECT_EQ(std::tuple(part.Mass, part.BounceUse, part.Bounce), std::tuple(12.5f, false, 0.25f));
        EXPECT_EQ(std::pair(part.FrictionUse, part.Friction), std::pair(true, 0.75f));
        EXPECT_EQ(part.Hull, (std::vector<Vec3>{{0, 0, 0.5f}, {1, 0, 0}, {1, 1, 0}, {0, 1, 0}}));
        EXPECT_EQ(part.HullTris, (std::vector{0, 1, 2}));
    }
    EXPECT_TRUE(EffectScene::LoadLibrary("effect/none.0m").empty());
    Files::Replace(Folder / "effect/props.0m", ByteBuffer{1, 0, 0, 0});
    EXPECT_THROW(EffectScene::LoadLibrary("effect/props.0m"), EndOfDataException);
}

// Otherwise, the frame that shows the scene would wait for the disk.
TEST_F(EffectSceneTest, ShowsAFetchedSceneWithoutReadingFiles) {
    const auto save = [this](const std::string& path, const ByteBuffer& bytes) {
        Files::CreateFolders(Files::Parent(Folder / path));
        Files::Replace(Folder / path, bytes);
    };
    FxEmitter embers;
    embers.Texture = "Embers";
    const SceneNode stove{
        .Children = {{.Class = "ReTriList",
                      .Properties = {TextureProperty("Iron")},
                      .Body = Triangles({{}, {}, {}}, {{}, {}, {}}, {0, 1, 2})},
                     {.Class = "ReParticle", .Body = ParticleNode{.Emitters = {embers}}.Written()}}};
    save("stove/stove.0m", stove.Written().Bytes);
    save("stove/iron.png", EncodePng({1, 1, {{10, 0, 0, 255}}}));
    save("effect/relement/embers.png", EncodePng({4, 1, std::vector<Colour32>(4)}));
    save("effect/relement/embers.vol", {'4'});
    EffectScene::Fetch("stove/stove.0m", "stove");
    for (const char* path :
         {"stove/stove.0m", "stove/iron.png", "effect/relement/embers.png", "effect/relement/embers.vol"})
        Files::Delete(Folder / path);
    EXPECT_TRUE(EffectScene::LoadFile("stove/stove.0m"));
    EXPECT_EQ(EffectScene::TextureIn("Iron", "stove")->Pixels()[0].R, 10);
    EXPECT_EQ(SlicedTexture::Load("Embers").Depth, 4);
    EXPECT_TRUE(SlicedTexture::Load("Embers").Texture);
}

// A texture is searched in several folders, and the first of them is preferred.
TEST_F(EffectSceneTest, ShowsAnotherTextureWhileTheDiskCannotTellWhetherThePreferredOneExists) {
    const auto save = [this](const std::string& path, const Colour32& colour) {
        Files::CreateFolders(Files::Parent(Folder / path));
        Files::Replace(Folder / path, EncodePng({1, 1, {colour}}));
    };
    const Colour32 red{255, 0, 0, 255}, blue{0, 0, 255, 255};
    save("effect/puff.png", red);
    const auto effect = [] { return EffectScene::TextureIn("puff")->Pixels()[0]; };
    const auto sliced = [] { return SlicedTexture::Load("puff").Texture->Pixels()[0]; };
    Demo::DiskFaults::FailLookUps(60'000);
    EXPECT_EQ(effect(), red);
    EXPECT_EQ(sliced(), red);
    Demo::DiskFaults::FailLookUps(0);
    save("effect/relement/puff.png", blue);
    EXPECT_TRUE(RunUntil([&] { return effect() == blue && sliced() == blue; }));
}

TEST_F(EffectSceneTest, EvaluatesCurvesStepsAndMissingKeys) {
    // The x axis has a curve from 0 to 1 with horizontal ends, the y axis has steps, and the z axis has no
    // keys.
    StreamWriter axes;
    axes(4u, 0u).Zeros(20).Append(Track(0, {{0, {0, 0, 0}}, {1000, {1, 0, 0}}}, 16));
    axes.Append(Track(3, {{0, {0}}, {1000, {2}}}, 8)).Append(Track(1, {}, 8));
    const auto turns = [&] {
        return Read(SceneNode{.Properties = {PoseTracks({}, axes)}}.Written())->Root->RotKeys;
    };
    const auto curved = turns();
    EXPECT_TRUE(curved->Euler);
    EXPECT_EQ(curved->T.size(), 9u);
    EXPECT_FLOAT_EQ(curved->At(0.25f).X, 0.15625f);
    EXPECT_EQ(curved->At(0.5f).Y, 0);
    EXPECT_EQ(curved->At(7).Y, 2);
    EXPECT_EQ(curved->Length(), 1);
    EffectFlags::Current().PcHermite = false;
    EXPECT_EQ(turns()->T.size(), 2u);
    EXPECT_EQ(turns()->At(0.25f).X, 0.25f);
    EXPECT_EQ(EffectKeys().At(1), Vec4());

    // Axes without keys keep the value of the node.
    const Vec4 scales[] = {{3, 6, 7, 0}, {5, 3, 7, 0}, {5, 6, 3, 0}};
    for (int axis = 0; axis < 3; ++axis) {
        StreamWriter scale;
        scale(5u, 0u).Zeros(16);
        for (int i = 0; i < 3; ++i) scale.Append(i == axis ? Track(1, {{0, {3}}}, 8) : Track(1, {}, 8));
        const SceneNode node{.Properties = {PoseTracks(Track(1, {}, 16), {}, scale)}, .Scale = {5, 6, 7}};
        const auto root = Read(node.Written())->Root;
        EXPECT_FALSE(root->PosKeys);
        EXPECT_EQ(root->SclKeys->At(1), scales[axis]) << "with keys for axis " << axis;
    }
}

TEST_F(EffectSceneTest, ConvertsRotationsToEngineSpace) {
    const auto isNear = [](const Vec3& a, const Vec3& b) { return Length(a - b) < 1e-5f; };
    // The same rotation as angles, as a quaternion and as a matrix: a quarter turn about the game's z axis,
    // from x to y.
    const float quarter = Radians(90);
    const float half = std::sqrt(0.5f);
    const EffectKeys angles{.T = {0}, .V = {{0, 0, quarter, 0}}, .Euler = true};
    const EffectKeys quaternion{.T = {0}, .V = {{0, 0, half, half}}};
    const auto [rotation, isMirror] = EffectScene::Rot({0, -1, 0}, {1, 0, 0}, {0, 0, 1});
    EXPECT_FALSE(isMirror);
    for (const Quat& turn : {angles.RotAt(0), quaternion.RotAt(0), rotation}) {
        EXPECT_TRUE(isNear(turn * Vec3{1, 0, 0}, {0, 0, 1}));
        EXPECT_TRUE(isNear(turn * Vec3{0, 1, 0}, {0, 1, 0}));
    }
    const auto mirror = EffectScene::Rot({-1, 0, 0}, {0, 1, 0}, {0, 0, 1});
    EXPECT_TRUE(mirror.IsMirror);
    EXPECT_EQ(mirror.Rotation, Quat());
    // Without a length of its x axis, the node is not turned.
    EXPECT_EQ(EffectScene::Rot({0, 1, 0}, {}, {0, 0, 1}).Rotation, Quat());
}

}  // namespace
}  // namespace Velmora::World

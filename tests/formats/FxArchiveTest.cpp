// Reads files of effects and scenes, including damaged ones.
#include "formats/effects/FxArchive.h"

#include <gtest/gtest.h>

#include "base/Files.h"
#include "data/GameData.h"
#include "standins/files/SceneWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

TEST(FxArchiveTest, ReadsNodesWithPropertiesTrianglesAndEmitters) {
    Testing::FxEmitter emitter;
    emitter.Name = "sparks";
    emitter.Life = 700;
    emitter.Texture = "Spark";
    emitter.HasAni = true;
    emitter.AniSpdMin = 8;
    emitter.Pivot = 7;
    emitter.ExtraVel = 0.5f;
    emitter.Alpha = {{0, 1000}, {1, 0}};
    // Value 0 at time 0 and value 2 at time 500. The ring uses these keys for its first and fifth
    // coordinate tracks and for its alpha.
    const StreamWriter values = Floats({{0, {0}}, {500, {2}}});
    const SceneNode root{
        .Name = "root",
        .Class = "ReFx",
        .Properties = {Blend(5, 2), BackFace(3),
                       PoseTracks(Track(1, {{0, {1, 2, 3}}}, 16),
                                  StreamWriter()(std::uint32_t{4}, std::uint32_t{1})
                                      .Zeros(20)
                                      .Append(Track(1, {{0, {0}}}, 8))
                                      .Append(Track(3, {{0, {0}}}, 8))
                                      .Append(Track(6, {{0, {7, 1, 2, 3, 4}}}, 24)))},
        .Body = EffectBody(3000, true, true),
        .Children = {{.Name = "ring",
                      .Class = "ReTriList",
                      .Properties = {TextureProperty("Glow", {values, {}, {}, {}, values}, values),
                                     Visible({{0, true}, {9, false}})},
                      .Body = Triangles({{1, 2, 3}}, {{4, 5}}, {0, 0, 0})},
                     {.Name = "layer",
                      .Class = "ReParticle",
                      .Body = ParticleNode{.Start = 200, .End = 800, .Emitters = {emitter}}.Written()}}};
    StreamWriter file = root.Written();
    FxArchive archive(file.Bytes);
    // The cast gives null for an object of another class, so the assertion has to come before the
    // fields are used.
    const auto effect = std::dynamic_pointer_cast<const FxFxDef>(archive.ReadObject());
    ASSERT_TRUE(effect);
    EXPECT_EQ(effect->Length, 3000u);
    EXPECT_TRUE(effect->IsActive && effect->OutlivesLength && effect->WaitsForParticles);
    EXPECT_EQ(effect->Alpha->DestinationFactor, 2u);
    EXPECT_EQ(effect->BackFaces->Mode, 3u);
    EXPECT_EQ(effect->Placement->Position->Values, (std::vector<float>{1, 2, 3}));
    // The rotation has one track per axis, each with another key type. The key of the third axis
    // holds 7, 1, 2, 3, 4, and the last of these must arrive as the outgoing handle.
    EXPECT_EQ(effect->Placement->Rotation->Axes.at(2).OutHandles, std::vector<float>{4});

    const auto ring = std::dynamic_pointer_cast<const FxTriDef>(effect->Children.at(0));
    EXPECT_EQ(ring->Texture->File, "Glow");
    // Tracks 1 to 3 were written empty and must stay null, so that a track keeps its slot instead
    // of moving up.
    EXPECT_TRUE(ring->Texture->Uv[0] && !ring->Texture->Uv[1] && ring->Texture->Uv[4]);
    EXPECT_EQ(ring->Texture->Alpha->Keys->Values, (std::vector<float>{0, 2}));
    EXPECT_EQ(ring->Visibility->Keys->Times, (std::vector<std::uint32_t>{0, 9}));
    EXPECT_EQ(ring->Triangles->Positions.at(0), (Vec3{1, 2, 3}));
    EXPECT_EQ(ring->Triangles->Uv.at(0), (Vec2{4, 5}));

    const auto layer = std::dynamic_pointer_cast<const FxLayerDef>(effect->Children.at(1));
    EXPECT_EQ(layer->EmitsUntil, 800u);
    const FxEmitterDef& read = *layer->Emitters.at(0);
    EXPECT_EQ(read.Name, "sparks");
    EXPECT_EQ(read.PlainTexture, "Spark");
    // The writer and the reader use different names: AniSpdMin 8 arrives as SliceSpeed, and
    // ExtraVel 0.5 as Scatter.
    EXPECT_EQ(read.SliceSpeed, 8);
    EXPECT_EQ(read.Pivot, 7);
    EXPECT_EQ(read.Scatter, 0.5f);
    EXPECT_EQ(read.AlphaKeys.Count(), 2u);
}

TEST(FxArchiveTest, NamesWhatIsWrongWithADamagedFile) {
    const auto controller = [](const StreamWriter& keys) {
        return StreamWriter().Object("FloatTontroller", 1).Append(Clock()).Inline(2).Append(keys);
    };
    // Each node contains the previous one twice: 2^40 nodes in a few kilobytes.
    StreamWriter nested = SceneNode().Written();
    // Each round wraps the node written so far as the first child and adds a reference to it as
    // the second. The tree grows from 1 to 3 to 7 nodes, and after 39 rounds to 2^40 - 1, though
    // only 40 are written out.
    for (std::uint16_t i = 1; i < 40; ++i) {
        StreamWriter next;
        next.Object("Relement", static_cast<std::uint16_t>(i + 1)).Text("")(std::uint32_t{2}).Append(nested);
        next(std::uint16_t{0x47BB}, i).Zeros(36 + 24 + 54 + 12);
        nested = next;
    }
    StreamWriter crowd;
    // Announces 4097 emitters, one more than the limit. Only the first is written out; the loop
    // adds the other 4096 as references, so references have to count as well.
    crowd(0, 100, false).Zeros(6)(std::uint32_t{4097}).Append(Emitter({}));
    for (int i = 0; i < 4096; ++i) crowd(std::uint16_t{0x47BB}, std::uint16_t{1});
    // 130 nodes that refer to the same two megabytes of text.
    const auto remarks = [](const StreamWriter& record) {
        return SceneNode{.Class = "ReFx", .Body = StreamWriter().Zeros(21)(true).Append(record)};
    };
    SceneNode repeated;
    // These children hold only a reference to record 1. The first child is then replaced by one
    // that contains the record, because it must come before the references to it. The other 129
    // add 129 * 2097152 = 270532608 bytes, just above the limit of 268435456.
    repeated.Children.assign(130, remarks(StreamWriter()(std::uint16_t{0x27BB}, std::uint16_t{1})));
    repeated.Children[0] =
        remarks(StreamWriter().Inline(1).Append(AreaText(std::string(1 << 20, 'x'), {}, 0)));
    // The texts are compared in full. An unknown class is reported by the number computed from its
    // name, and a bad key type together with the row of the table in which it was looked up.
    const std::pair<StreamWriter, std::string> cases[] = {
        {StreamWriter()(std::uint16_t{0x1234}), "object tag 1234"},
        {StreamWriter().Object("Unknown", 1), "class 0b5f02f0"},
        {controller(Track(4, {}, 8)), "key type 4 row 0"},
        {PoseTracks({}, Track(1, {}, 20)), "rotation key type 1"},
        {nested, "more than 4096 nodes and emitters"},
        {SceneNode{.Class = "ReParticle", .Body = crowd}.Written(), "more than 4096 nodes and emitters"},
        {repeated.Written(), "more than 268435456 bytes named again"},
    };
    for (const auto& [file, complaint] : cases) {
        try {
            FxArchive(file.Bytes).ReadObject();
            // Reached only if nothing was thrown. The text tells which case was accepted.
            ADD_FAILURE() << complaint;
        } catch (const Exception& error) {
            EXPECT_EQ(error.what(), complaint);
        }
    }
}

TEST(FxArchiveTest, IgnoresAReferenceToATrackOfAnotherKind) {
    // The track of positions is a reference to an earlier track of floats.
    const StreamWriter placement =
        StreamWriter()
            .Object("PRSTontroller", 3)
            .Append(Clock())(true, std::uint16_t{0x27BB}, std::uint16_t{2}, false, false)
            .Zeros(24);
    // The floats must precede the placement, which refers to their track by its number 2.
    const StreamWriter file = SceneNode{.Properties = {Floats({{0, {1}}}), placement}}.Written();
    const auto node = std::dynamic_pointer_cast<const FxNodeDef>(FxArchive(file.Bytes).ReadObject());
    ASSERT_TRUE(node && node->Fade && node->Placement);
    // A track of the wrong kind is dropped without an error, and the placement itself survives.
    EXPECT_FALSE(node->Placement->Position);
    // The list holds the same objects as the named fields, in the order of the file.
    EXPECT_EQ(node->Properties, (std::vector<std::shared_ptr<const FxDef>>{node->Fade, node->Placement}));
}

TEST(FxArchiveTest, ReadsScenesLessStrictlyThanEffects) {
    // The record of the positions has an unknown tag.
    const StreamWriter placement = StreamWriter()
                                       .Object("PRSTontroller", 1)
                                       .Append(Clock())(true, std::uint16_t{0x1234}, std::uint16_t{3})
                                       .Append(Track(1, {{0, {1, 2, 3}}}, 16))(false, false)
                                       .Zeros(24);
    // Behind the unknown tag the track is laid out as usual, so a reader that overlooks the tag
    // gets the right positions.
    FxArchive scene(placement.Bytes, FxArchive::Kind::Scene);
    const auto fromScene = std::dynamic_pointer_cast<const FxPrsDef>(scene.ReadObject());
    ASSERT_TRUE(fromScene && fromScene->Position);
    EXPECT_EQ(fromScene->Position->Values, (std::vector<float>{1, 2, 3}));
    // Without a kind the archive is strict and refuses the same bytes.
    EXPECT_THROW(FxArchive(placement.Bytes).ReadObject(), InvalidDataException);

    // Only effects may refer to an earlier track of positions.
    const SceneNode node{
        .Properties = {PoseTracks(Track(1, {{0, {1, 2, 3}}}, 16)),
                       StreamWriter()
                           .Object("PRSTontroller", 2)
                           .Append(Clock())(true, std::uint16_t{0x27BB}, std::uint16_t{3}, false, false)
                           .Zeros(24)}};
    const StreamWriter file = node.Written();
    for (const FxArchive::Kind kind : {FxArchive::Kind::Scene, FxArchive::Kind::Effect}) {
        const auto read =
            std::dynamic_pointer_cast<const FxNodeDef>(FxArchive(file.Bytes, kind).ReadObject());
        // Both placements belong to one node, and the later one counts. In a scene its reference
        // yields no position, even though the first placement has one.
        EXPECT_EQ(read->Placement->Position != nullptr, kind == FxArchive::Kind::Effect);
    }

    StreamWriter emitter = Emitter({});
    // Replaces the version "1" and all that follows it.
    emitter.Bytes.resize(emitter.Bytes.size() - 21);
    emitter.Text(" +01").Zeros(8)(std::uint8_t{4}, false, 0.5f, false);
    for (const auto& [kind, extra] :
         {std::pair(FxArchive::Kind::Scene, 0.5f), std::pair(FxArchive::Kind::Effect, 0.0f)}) {
        const auto read =
            std::dynamic_pointer_cast<const FxEmitterDef>(FxArchive(emitter.Bytes, kind).ReadObject());
        EXPECT_EQ(read->Scatter, extra);
    }
}

TEST(FxArchiveTest, LoadsFromTwoFoldersAndKeepsTheResult) {
    MainThread::Claim();
    const TempFolder folder;
    GameData::SetRoot(folder.Path);
    Files::CreateFolders(folder / "effect/relement");
    const auto save = [&](const std::string& path, const StreamWriter& file) {
        Files::Replace(folder / path, file.Bytes);
    };
    save("effect/relement/both.0m", SceneNode{.Name = "first"}.Written());
    save("effect/both.0m", SceneNode{.Name = "second"}.Written());
    // A blend property instead of a node. It hides the valid file of the same name in the other
    // folder, so Load gives null rather than trying the second one.
    save("effect/relement/nonode.0m", Blend(1, 2));
    save("effect/nonode.0m", SceneNode().Written());
    save("effect/broken.0m", StreamWriter()(std::uint16_t{7}));
    const Testing::CaughtLog log;
    const auto both = FxArchive::Load("BOTH");
    EXPECT_EQ(both->Name, "first");
    // If Load went to the disk again, it would now find the node called "second". Getting the same
    // pointer shows that the result was kept, and under a name that ignores case.
    Files::Delete(folder / "effect/relement/both.0m");
    EXPECT_EQ(FxArchive::Load("both"), both);
    EXPECT_FALSE(FxArchive::Load("nonode"));
    for (int i = 0; i < 2; ++i) EXPECT_FALSE(FxArchive::Load("broken"));
    // One line for two attempts, so a failure is remembered too. The file without a node is not
    // reported.
    EXPECT_EQ(log.Lines(), std::vector<std::string>{"FxPc: effect/broken.0m: object tag 7"});
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

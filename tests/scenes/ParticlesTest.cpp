// Plays small particle effects with known random numbers, and compares their particles with recorded ones.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/Files.h"
#include "base/Numbers.h"
#include "base/Random.h"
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
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/SceneText.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

// ---- The effects. Each has one emitter, and shows some of the things that emitters can do.

// Three bursts from a hollow ball. The particles fall, and are drawn from far to near. They are homing, but
// do not ignore their acceleration, because its first number is positive.
FxEmitter Fireworks() {
    return {.Name = "Fireworks",
            .Life = 500,
            .LifeRand = 200,
            .Interval = 150,
            .IntervalRand = 60,
            .Count = 2,
            .MaxEmits = 3,
            .ShapeSize = {1, 2, 3},
            .ShapeInner = {0.5f, 0, 0},
            .Offset = {0, 0.125f, 0.25f},
            .Dir = {0, 0.6f, 0.8f},
            .Cone = 0.5f,
            .SpeedMin = 2,
            .SpeedRand = 1,
            .Accel = {0.5f, 0.25f, -9.8f},
            .Homing = true,
            .SizeMin = {0.25f, 0.5f, 1},
            .SizeRand = {0.125f, 0.25f, 0.5f}};
}

// A box of turning rectangles, whose size and colour change during their life.
FxEmitter Confetti() {
    return {.Name = "Confetti",
            .Life = 1000,
            .Count = 4,
            .Shape = 1,
            .ShapeAxis = 1,
            .ShapeSize = {2, 3, 4},
            .ShapeInner = {1, 1.5f, 2},
            .SizeMin = {1, 1, 1},
            .CurveW = {{100, 1000}, {1, 2}},
            .CurveH = {{0, 1000}, {1, 0.5f}},
            .CurveS = {{0, 500}, {1, 3}},
            .RotMin = 0.25f,
            .RotRand = 0.5f,
            .RotSpdMin = 1,
            .RotSpdRand = 2,
            .NegRot = 8500,
            .Color0 = 0x80402010,
            .Color1 = 0xFF80C0E0,
            .Color = {{0, 1000}, {{1, 0.6f, 0.2f, 0.8f}, {0.2f, 0.4f, 1, 0.4f}}},
            .Alpha = {{0, 1000}, {1, 0.5f}},
            .Blend = 0x83,
            .Src = 9,
            .Dst = 4,
            .Pivot = 2};
}

// Points on a ring, from which particles fly away. They point in the direction of their flight. Some of them
// live much longer than others.
FxEmitter Ring() {
    return {.Name = "Ring",
            .Life = 650,
            .LifeRand = 450,
            .Interval = 100,
            .Count = 2,
            .MaxEmits = 2,
            .Shape = 2,
            .ShapeAxis = 2,
            .ShapeSize = {1, 2, 0},
            .ShapeInner = {3, 0, 0},
            .DirFromShape = true,
            .SpeedMin = 2,
            .SizeMin = {1, 0.5f, 1},
            .RotMin = 0.25f,
            .Align = 6};
}

// Two spheres inside each other. The particles stay behind, point across their flight, and show the slices of
// their texture.
FxEmitter Smoke() {
    return {.Name = "Smoke",
            .Life = 1000,
            .Count = 8,
            .World = true,
            .Shape = 3,
            .ShapeSize = {1, 2, 3},
            .ShapeInner = {4, 0, 2},
            .Offset = {0, 0, 0.5f},
            .ExtraVel = 0.5f,
            .Dir = {1, 0, 0},
            .Cone = 0.25f,
            .SpeedMin = 1,
            .Accel = {0, 0, 2},
            .SizeMin = {1, 1, 1},
            .Texture = "Fumes",
            .Align = 7,
            .HasAni = true,
            .AniMin = 0.25f,
            .AniRand = 0.5f,
            .AniSpdMin = 1,
            .AniSpdRand = 2,
            .AniNeg = 400};
}

// Particles that ignore their acceleration.
FxEmitter Magnet() {
    return {.Name = "Magnet",
            .Life = 1000,
            .Count = 1,
            .Dir = {0, 1, 0},
            .SpeedMin = 1,
            .Accel = {-2, 3, 4},
            .Homing = true,
            .SizeMin = {1, 2, 1},
            .Align = 4,
            .Pivot = 3};
}

// ---- Playing them

struct ParticlesTest : testing::Test {
    ParticlesTest() {
        MainThread::Claim();
        GameData::SetRoot(Folder.Path);
        const auto eye = SceneObject::Create("eye", Root)->Add<Camera>();
        eye->Object()->SetPosition({3, 4, -12});
        eye->Object()->SetRotation(Quat::LookRotation({-0.25f, -0.3f, 1}));
        Camera::SetMain(eye);
        Files::CreateFolders(Folder / "effect");
        Files::Replace(Folder / "effect/fumes.png",
                       EncodePng({8, 1, std::vector<Colour32>(8, {40, 50, 60, 70})}));
        Files::Replace(Folder / "effect/fumes.vol", std::string_view("4"));
    }
    ~ParticlesTest() override {
        Destroy(Root);
        Frame::Run(0);
        Random::SetSource({});
        SetStartWords("");
        Resources::Restore();
    }
    static void SetStartWords(const std::string& words) {
        Resources::Put("config", words);
        StartWords::ReloadArgs();
        EffectFlags::Current() = {};
    }

    // Plays an effect. Its node moves to the right, and is turned by 90 degrees and twice as large as normal.
    Ref<EffectPlayer> Start(const FxEmitter& emitter) {
        const ParticleNode particles{.Start = 100,
                                     .End = 900,
                                     .IsInWorld = true,
                                     .Emitters = {emitter},
                                     .Colours = {{0, 1000}, {{1, 1, 1, 1}, {0.8f, 0.6f, 0.4f, 1}}},
                                     .Alpha = {{500, 1000}, {1, 0.5f}}};
        const SceneNode node{.Name = "layer",
                             .Class = "ReParticle",
                             .Properties = {PoseTracks(Track(1, {{0, {0, 0, 1}}, {1000, {2, 0, 1}}}, 16))},
                             .Body = particles.Written(),
                             .X = {0, -1, 0},
                             .Y = {1, 0, 0}};
        static int number = 0;
        const std::string name = fmt::format("effect/{}{}.0m", emitter.Name, ++number);
        Files::Replace(Folder / name, node.Written().Bytes);
        Random::SetSource([next = 0]() mutable {
            constexpr double numbers[] = {0.1, 0.9, 0.3, 0.7, 0.5, 0.2, 0.8};  // and then the same again
            return static_cast<std::uint32_t>(numbers[next++ % 7] * 0x1p32);
        });
        const auto player = EffectScene::LoadFile(name)->Spawn(Root, {}, 2, true);
        Frame::Run(0);
        return player;
    }

    // Plays an effect, and describes its particles at two moments. Then describes its material.
    std::string Play(const FxEmitter& emitter) {
        const auto player = Start(emitter);
        const auto shown = SceneObject::Find("fx emitter");
        std::string text;
        // Particles are born and die at whole milliseconds.
        for (const float milliseconds : {300.5f, 700.5f}) {
            Frame::Run((milliseconds - player->TimeMs()) / 1000);
            text += fmt::format("after {} ms\n", milliseconds) + TextOf(*shown->Get<MeshRenderer>()->Shape);
        }
        text += Describe(shown);
        Destroy(player->Object());
        Frame::Run(0);
        return text;
    }

    // Describes the rectangles of particles: their centre, the vectors from there to the middle of the right
    // and the upper edge, and their colour and texture.
    static std::string TextOf(const Mesh& mesh) {
        const auto corners = mesh.Positions();
        const auto colours = mesh.Colours();
        const auto uv = mesh.Uv0();
        std::string text;
        const auto add = [&text](const char* what, auto... numbers) {
            text += what;
            ((text += " " + ShortFixed(numbers, 3)), ...);
        };
        for (std::size_t i = 0; i < corners.size(); i += 4) {
            const Vec3 centre = (corners[i] + corners[i + 2]) * 0.5f;
            const Vec3 right = (corners[i + 1] - corners[i]) * 0.5f;
            const Vec3 up = (corners[i + 3] - corners[i]) * 0.5f;
            add("  at", centre.X, centre.Y, centre.Z);
            add(", right", right.X, right.Y, right.Z);
            add(", up", up.X, up.Y, up.Z);
            add(", colour", colours[i].R, colours[i].G, colours[i].B, colours[i].A);
            add(", uv", uv[i].X, uv[i].Y, uv[i].Z);
            add(" to", uv[i + 2].X, uv[i + 2].Y);
            text += "\n";
        }
        return text;
    }

    const TempFolder Folder;
    const Ref<SceneObject> Root = SceneObject::Create("root");
};

TEST_F(ParticlesTest, CreatesMovesAndColoursParticles) {
    std::string text;
    for (const FxEmitter& emitter : {Fireworks(), Confetti(), Ring(), Smoke(), Magnet()})
        text += fmt::format("---- {}\n\n{}\n", emitter.Name, Play(emitter));
    EXPECT_TRUE(IsAsRecorded("scenes/Particles.txt", text, SceneTolerance));
}

TEST_F(ParticlesTest, BeginsARepeatedSceneLikeTheFirstTime) {
    Start(Ring());
    const auto mesh = SceneObject::Find("fx emitter")->Get<MeshRenderer>()->Shape;
    Frame::Run(0.25);
    const std::string first = TextOf(*mesh);
    Frame::Run(2);  // ends the scene
    Frame::Run(0.25);
    EXPECT_EQ(Differences(first, TextOf(*mesh), SceneTolerance), std::vector<std::string>());
}

TEST_F(ParticlesTest, BringsOlderVersionsBackWithStartWords) {
    std::string text;
    for (const auto& [word, emitter] : {std::pair("-fxnosort", Fireworks()),
                                        {"-fxoldcolour", Confetti()},
                                        {"-fxoldalign", Ring()},
                                        {"-fxoldshape", Ring()},
                                        {"-fxoldshape", Smoke()},
                                        {"-fxoldshape", Magnet()},
                                        {"-fxoldvol", Smoke()}}) {
        SetStartWords(word);
        const std::string played = Play(emitter);
        const std::size_t start = played.find("after 700");
        text += fmt::format("---- {} with {}, {}\n", emitter.Name, word,
                            played.substr(start, played.find("fx emitter") - start));
    }
    EXPECT_TRUE(IsAsRecorded("scenes/OlderParticles.txt", text, SceneTolerance));
}

// Needs a fresh process, because the app reads these start words only once.
TEST_F(ParticlesTest, DescribesChosenEffectsInTheLog) {
    InFreshProcess([this] {
        SetStartWords("-fxlog I");  // all names with this letter
        CaughtLog log;
        for (const FxEmitter& emitter : {Fireworks(), Confetti(), Ring(), Smoke()}) Start(emitter);
        const SceneNode sign{.Name = "sign",
                             .Class = "ReTriList",
                             .Properties = {Floats({{0, {0}}, {1000, {1}}})},
                             .Body = Triangles({{}, {}, {}}, {{}, {}, {}}, {0, 1, 2})};
        Files::Replace(Folder / "effect/sign.0m", sign.Written().Bytes);
        EffectScene::Load("Sign")->Spawn(Root, {}, 3, true);
        for (int frame = 0; frame < 40; ++frame) Frame::Run(0.031);
        std::string text;
        for (const std::string& line : log.Take()) text += line + "\n";
        EXPECT_TRUE(IsAsRecorded("scenes/Log.txt", text));
    });
}

}  // namespace
}  // namespace Velmora::World

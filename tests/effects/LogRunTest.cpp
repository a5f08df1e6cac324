// A recorded run of what developers see: the log of some effects with the start words for it, and the results
// of the console commands.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include "effects/PortPoint.h"
#include "effects/cars/PortFire.h"
#include "effects/manager/FxManager.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "standins/files/FakeCar.h"
#include "tests/effects/Stage.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "world/light/GraphicsQuality.h"

namespace Velmora::World::FxPcSys {
namespace {

using namespace Platform;
using namespace Testing;

SceneNode Triangle(std::string name, std::vector<StreamWriter> properties) {
    return {.Name = std::move(name),
            .Class = "ReTriList",
            .Properties = std::move(properties),
            .Body = Triangles({{1, 1, 1}, {2, 0, 1}, {0, 2, 4}}, {{0, 0}, {1, 0}, {0, 1}}, {0, 1, 2})};
}

// Two emitters that differ only in name and Src, so differences between them in the log come from
// these two fields.
SceneNode Sparks() {
    Testing::FxEmitter e;
    e.Name = "sparks";
    e.Life = 1000;
    e.Interval = 100;
    e.Count = 1;
    e.MaxEmits = 2;
    e.SpeedMin = 2;
    e.SizeMin = {1, 2, 0.5f};
    e.RotSpdMin = 3;
    e.Src = 7;
    e.Texture = "puff";
    Testing::FxEmitter embers = e;
    embers.Name = "embers";
    embers.Src = 5;
    return {.Name = "layer",
            .Class = "ReParticle",
            .Body = ParticleNode{.Emitters = {e, embers}}.Written(),
            .Scale = {2, 3, 5}};
}

// The group and its child "own" both have blend, face and texture properties, with different
// values, while "plain" has none. The stage has no file for the texture "missing".
SceneNode Effect() {
    const StreamWriter depth = StreamWriter().Object("ZBufProperty", 1)(4u, true);
    const StreamWriter material = MaterialProperty({Floats({{0, {0.25f}}}), {}, Floats({{0, {0.75f}}})});
    SceneNode group{
        .Name = "group",
        .Properties = {Blend(5, 8), BackFace(3), depth, TextureProperty("puff", {}, Floats({{0, {0.5f}}}))},
        .Children = {Triangle("plain", {}),
                     Triangle("own", {Blend(2, 1), material, BackFace(1), TextureProperty("missing")})},
        .Scale = {2, 3, 5}};
    SceneNode hidden = Triangle("hidden", {Visible({{0, false}})});
    return {
        .Name = "root",
        .Class = "ReFx",
        .Body = EffectBody(700),
        .Children = {
            group, hidden, Sparks(), {.Name = "board", .Class = "ReBillboard", .Body = StreamWriter()(1u)}}};
}

TEST(LogRunTest, LogsWhatIsRecorded) {
    InFreshProcess([] {
        // Put in place before the stage runs its first frame, so code that looks for the switches
        // early finds them.
        Resources::Put("config", "-fxlog -perfreport");
        Stage stage;
        // The entries cover a sequence of two files (a), a file shared with another entry (b), a
        // file that is never saved (c) and an entry without a file (d).
        stage.SaveList(
            R"(<effectItem name="a" fileName="effect"><seq fileName="effect"/><seq fileName="other"/>
            </effectItem><effectItem name="b" fileName="effect"/><effectItem name="c" fileName="missing"/>
            <effectItem name="d"/>)");
        stage.Save("effect", Effect());
        stage.Save("other", {});
        GraphicsQuality::Set(2, false);
        stage.PutCamera({4, 2, -10}, {0, 1, 0});
        const auto car = std::make_shared<FakeCar>();
        car->Body = SceneObject::Create("car");
        car->Body->SetLocalPosition({1, 2, 3});
        car->Body->Add<PortPoint>();

        // Some lines are logged only in each 300th frame.
        while (Time::FrameNumber() % 300 != 297) Frame::Run(0);
        // Catches lines only from here on, so those of the frames above are left out. The frame
        // number now has the remainder 297, so a multiple of 300 comes early in the 41 frames
        // played below.
        const CaughtLog log;
        FxManager::F5E28B5File("a", "effect", car, {2, 4, 1}, {}, {}, true);
        FxManager::SmokeOf(car);
        const auto fire = Drive::PortFire::Attach(car);
        fire->On = true;
        // Only the log matters here, so the description of the drawing is dropped. 2050 ms is
        // longer than the 700 of the effect body and the 1000 of a particle's life together.
        stage.Play({2050}, [](int) {});
        std::string text = fmt::format("---- While effects play\n\n{}\n", fmt::join(log.Lines(), "\n"));
        // The commands run in this order in the same process, so an earlier one can influence the
        // result of a later one.
        for (const std::vector<std::string>& words : {std::vector<std::string>{"fx"},
                                                      {"fx", "scan"},
                                                      {"fx", "hdr", "0"},
                                                      {"fx", "dstraw", "1"},
                                                      {"fx", "dstraw"}}) {
            // Lines() also returns the lines from before the command, so this count marks where
            // the command's own lines begin.
            const std::size_t before = log.Lines().size();
            const std::string result = FxManager::TestCmd(words);
            text += fmt::format("\n---- {}\n\n{}\n", fmt::join(words, " "), result);
            const std::vector<std::string> lines = log.Lines();
            for (std::size_t i = before; i < lines.size(); ++i) text += lines[i] + '\n';
        }
        EXPECT_TRUE(IsAsRecorded("effects/Log.txt", text));
    });
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

// Tests the graphics quality, the environment presets, and the animation of people.
#include <fmt/format.h>

#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"
#include "platform/device/Input.h"
#include "platform/device/Preferences.h"
#include "platform/device/Screen.h"
#include "platform/drawing/Drawing.h"
#include "platform/drawing/Quality.h"
#include "standins/files/SceneWriter.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/world/WorldTest.h"
#include "ui/UiKit.h"
#include "world/light/EnvPreset.h"
#include "world/light/GraphicsQuality.h"
#include "world/light/PcLook.h"
#include "world/light/SkyDome.h"
#include "world/people/Person.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::InFreshProcess;
using Testing::StreamWriter;

// Drives the graphics settings, the light presets and the animated people through small files
// written by each test, then reads back the resulting screen size, fog, camera, sky and mesh. A
// graphics level sets the base quality, and the automatic trim and the time-of-day preset act on
// top of it. Level, preset, screen, device and preferences are static state, so a step starts from
// what the previous ones left, and the order of the calls matters. Tests of choices made once per
// process run inside InFreshProcess. For people, the path goes from person.xml to a model, then to
// an animation file, and ends in the vertex positions of the mesh.
class LightAndPeopleTest : public WorldTest {
  protected:
    // This destructor runs before that of WorldTest, so a pending save of the preferences ends
    // while the base part of the test still exists.
    ~LightAndPeopleTest() override { Preferences::WaitUntilSaved(); }
};

// Needs a fresh process, because the app chooses the level only once.
TEST_F(LightAndPeopleTest, ChoosesTheGraphicsLevelForTheDevice) {
    InFreshProcess([] {
        struct Phone {
            const char* Model;
            int Level;
        };
        // The number in the name does not rank the devices by itself: iPad8,1 gets level 1, but
        // the higher iPad11,6 gets 0. Names of other families, without a usable number, or with a
        // number as long as 1234 get the middle level 1.
        for (const Phone& phone : {Phone{"iPhone12,1", 1},
                                   {"iPhone11,8", 0},
                                   {"iPhone15,2", 2},
                                   {"iPad11,6", 0},
                                   {"iPad12,1", 1},
                                   {"iPad8,1", 1},
                                   {"iPad13,4", 2},
                                   {"iPod9,1", 0},
                                   {"Watch6,1", 1},
                                   {"iPhone", 1},
                                   {"iPhone1234,1", 1},
                                   {"7", 1},
                                   {"", 1}})
            EXPECT_EQ(IosClass::LevelOf(phone.Model), phone.Level) << phone.Model;
        Device::GraphicsName = "Adreno (TM) 650";
        Device::MemoryMb = 3000;
        EXPECT_FALSE(GraphicsQuality::WeakPhone());  // it is a computer
        Device::System = Device::Kind::Android;
        // A size of 0 MB means that the memory is unknown, so it does not make the phone weak.
        // From 1 MB up to and including 4096 MB the phone is weak, and 4097 MB is enough.
        for (const auto& [megabytes, isWeak] :
             {std::pair(0, false), {1, true}, {4096, true}, {4097, false}}) {
            Device::MemoryMb = megabytes;
            EXPECT_EQ(GraphicsQuality::WeakPhone(), isWeak) << megabytes;
        }
        // The memory is still 4097 MB from the last round of the loop, so here the graphics chip
        // alone makes the phone weak.
        Device::GraphicsName = "Adreno (TM) 610";
        EXPECT_TRUE(GraphicsQuality::WeakPhone());
        // Init must see a phone that is not weak, so the stronger chip is put back before the
        // level is chosen.
        Device::GraphicsName = "Adreno (TM) 650";
        Screen::SetDisplay({1080, 2400}, {});
        GraphicsQuality::Init();
        EXPECT_EQ(GraphicsQuality::Level(), 1);
        GraphicsQuality::Set(0, true);
        // The fallback of -1 tells a saved level 0 from a missing entry.
        EXPECT_EQ(Preferences::Int("gfx", -1), 0);
        Screen::SetDisplay({2400, 1080}, {});  // the phone is turned
        // Level 0 draws at 70% of the display, and the factor is applied again when the display
        // changes: 2400 x 0.7 = 1680 and 1080 x 0.7 = 756.
        EXPECT_EQ(Screen::Size(), (PixelSize{1680, 756}));
        // The loop starts from the reduced size of level 0 and returns to it at the end, so it
        // covers both leaving the reduction and entering it again. At level 0, 2200 x 2000 becomes
        // 1540 x 1400, and at the other levels the full size is kept.
        for (const int level : {1, 2, 3, 0}) {
            GraphicsQuality::Set(level, false);
            Screen::SetDisplay({2200, 2000}, {});  // the phone is unfolded
            EXPECT_EQ(Screen::Size(), level > 0 ? (PixelSize{2200, 2000}) : (PixelSize{1540, 1400}));
            Screen::SetDisplay({1100, 2000}, {});  // another app gets half of the display
            EXPECT_EQ(Screen::Size(), level > 0 ? (PixelSize{1100, 2000}) : (PixelSize{770, 1400}));
        }

        GraphicsQuality::Set(3, false);
        // The trim is limited to 6. At that step multisampling is off although the level is still
        // 3, and a trim of 0 brings the 2 samples back, so trimming does not overwrite the level.
        GraphicsQuality::SetAutoTrim(9);
        EXPECT_EQ(GraphicsQuality::AutoTrim(), 6);
        EXPECT_EQ(GraphicsQuality::TrafficDistance, 300);
        EXPECT_EQ(Quality::Samples, 0);
        GraphicsQuality::SetAutoTrim(0);
        EXPECT_EQ(Quality::Samples, 2);
        // The scale is kept between 0.6 and 1, so 0.44 is raised and 3 is lowered. A value inside
        // the range can change too: 0.85 becomes 0.8.
        for (const auto& [asked, given] :
             {std::pair(0.44f, 0.6f), std::pair(0.85f, 0.8f), std::pair(3.0f, 1.0f)}) {
            GraphicsQuality::SetAutoScale(asked);
            EXPECT_FLOAT_EQ(GraphicsQuality::AutoScale(), given);
        }
        Device::System = Device::Kind::Computer;
    });
}

// Needs a fresh process, because the app chooses the level and creates the panel only once.
TEST_F(LightAndPeopleTest, LetsThePlayerChooseTheGraphicsLevel) {
    InFreshProcess([this] {
        Resources::Put("config", "-gfx fast");
        Screen::SetDisplay({1920, 1080});
        const auto panel = GraphicsQuality::AttachButton();
        EXPECT_EQ(GraphicsQuality::AttachButton(), panel);
        EXPECT_EQ(GraphicsQuality::Level(), 0);  // the start word is not a number
        // Presses the button of a level. The first one is 40 pixels from the lower left corner of the panel,
        // which is in the middle of the screen.
        const auto choose = [](int level) {
            // The panel starts at 500, 390 on a screen of 1920 x 1080. Being centred, it is 920 x
            // 300 pixels: (1920 - 920) / 2 = 500 and (1080 - 300) / 2 = 390. The extra pixel in 41
            // puts the press just inside the button, and neighbouring buttons are 215 pixels
            // apart, so level 3 is pressed at x = 1186.
            const Vec2 position{500 + 41 + 215 * static_cast<float>(level), 390 + 41};
            // The press and the release each get their own frame, so that the interface sees both
            // states and can take them as one click.
            Input::Press(position);
            Frame::Run(0.1);
            Input::Release(position);
            Frame::Run(0.1);
            return GraphicsQuality::Level();
        };
        Frame::Run(0.1);
        EXPECT_EQ(choose(1), 0);  // the panel is hidden
        for (const int level : {0, 1, 2, 3}) {
            panel->Toggle();
            Frame::Run(0.1);
            EXPECT_TRUE(panel->IsOpen());
            EXPECT_EQ(choose(level), level);
            EXPECT_FALSE(panel->IsOpen());
            // This presses the place of the level 0 button. If the closed panel still took input,
            // levels 1 to 3 would fall back to 0 here.
            EXPECT_EQ(choose(0), level);  // the panel has disappeared
        }
        // The panel is opened once more so that its graphics are there to be listed. The level
        // stays at 3, the last one chosen, which is also what the file must contain at the end.
        panel->Toggle();
        EXPECT_EQ(SceneObject::Find("GraphicsCanvas")->Get<Canvas>()->Order, 60);
        std::string text;
        for (const auto& graphic : panel->Object()->GetAll<Graphic>()) {
            const Rect box = graphic->Box()->Placement().Pixels();
            text += fmt::format("{} x {} pixels at {} {}, colour {:.3f} {:.3f} {:.3f} {:.3f}", box.Width,
                                box.Height, box.X, box.Y, graphic->Tint.R, graphic->Tint.G, graphic->Tint.B,
                                graphic->Tint.A);
            if (const auto label = graphic->Object()->Get<Label>())
                text += fmt::format(", {} in size {}", label->Text, label->Style.Size);
            text += "\n";
        }
        EXPECT_TRUE(Testing::IsAsRecorded("world/GraphicsPanel.txt", text, 0.002));
        // The next line reads the file itself and not the values in memory, so the save has to be
        // complete first.
        Preferences::WaitUntilSaved();
        EXPECT_EQ(Files::ReadText(_folder / "app/preferences.json"), "{\n \"gfx\": 3\n}");
    });
}

// Needs a fresh process, because the app chooses the graphics level and reads the presets only once.
TEST_F(LightAndPeopleTest, ChangesLightFogAndSkyWithTheTimeOfDay) {
    InFreshProcess([this] {
        using namespace Testing;
        // The colours have four numbers with alpha first. The text x is no number, so the high
        // luminance is expected to be 2, while the exposure of 1.5 beside it is still used.
        Write("etc/env/night_kr.xml",
              "<Skydome> night </Skydome><LightmapColor>255 51 102 153</LightmapColor>"
              "<WeatherColor>255 51 51 51</WeatherColor><FogRange>300 900</FogRange>"
              "<fExposure>1.5</fExposure><fHighLuminance>x</fHighLuminance>");
        // The fog of the area kr differs from the night preset in both colour and range, which
        // shows below which source wins: the colour comes from here, but the range of 300 to 900
        // comes from the preset.
        Write("etc/env/setting.xml",
              "<region name='jp'><env>x</env></region>\n<region name='kr'>\n<env>evening</env>"
              "<fog color='0 0 0 255' range='1 2'/></region>");
        // The dome reaches 500 units to each side. That is the divisor in the expected scale,
        // which stretches this half-width to 80% of the far distance of the camera.
        const StreamWriter dome =
            Triangles({{-500, 0, 0}, {500, 0, 0}, {0, 1000, 100}}, {{}, {}, {}}, {0, 1, 2});
        const auto sky = SceneNode{.Name = "dome", .Class = "ReTriList", .Body = dome}.Written();
        for (const char* time : {"day", "night"})
            Write(std::string("skydome/") + time + "/skydome.0m", sky.Bytes);

        const auto sun = PcLook::Apply();
        const auto camera = SceneObject::Create("camera")->Add<Camera>();
        Camera::SetMain(camera);
        // The player of this phone has chosen a higher level than the app would.
        Device::System = Device::Kind::Android;
        // The choice has to be stored before PcLook::Camera runs, because the level is settled by
        // then.
        Preferences::SetInt("gfx", 3);
        PcLook::Camera(camera);
        Device::System = Device::Kind::Computer;
        EXPECT_EQ(GraphicsQuality::Level(), 3);
        ASSERT_TRUE(camera->Object()->Get<SkyDome>());
        // Fog and far distances are multiplied by this factor, which depends on the level, so it
        // is read after the level is settled. The camera sees 50 units beyond the end of the fog.
        const float view = GraphicsQuality::ViewFactor();
        EnvPreset::Apply(EnvPreset::ForPhase(3), "kr");
        EXPECT_EQ(SceneEnvironment::FogColour, (Colour{0, 0, 1, 1}));  // the colour of the area
        EXPECT_EQ(SceneEnvironment::FogEnd, 900 * view);
        EXPECT_EQ(camera->Far, 900 * view + 50);
        EXPECT_FLOAT_EQ(sun->Tint.R, 0.08f);
        EXPECT_TRUE(EnvPreset::Bloom->Active);
        EXPECT_EQ(EnvPreset::Bloom->Exposure, 1.5f);
        EXPECT_EQ(EnvPreset::Bloom->High, 2);
        const auto night = SceneObject::Find("Sky");
        EXPECT_NEAR(night->LocalScale().X, 0.8f * camera->Far / 500, 1e-3f);
        camera->Object()->SetPosition({7, 8, 9});
        Frame::Run(0.1);
        EXPECT_EQ(night->Position(), (Vec3{7, 8, 9}));
        EnvPreset::Apply("day", "kr");
        // The reference to the old sky is empty at once, without a frame in between. The fog then
        // takes the standard colour, although kr has a colour of its own in setting.xml.
        EXPECT_FALSE(night);
        EXPECT_EQ(SceneEnvironment::FogColour, PcLook::FogColor);
        EXPECT_FALSE(EnvPreset::Bloom->Active);
        EXPECT_EQ(EnvPreset::Region("jp").Preset, "x");
        EXPECT_FALSE(EnvPreset::Region("jp").Fog);
        // Each entry is judged separately: one bad number drops the whole fog colour, but the
        // range in the same file is still read. A range with a single number counts as missing.
        Write("etc/env/bad.xml", "<FogColor>1 2 x 4</FogColor><FogRange>1 2</FogRange>");
        Write("etc/env/short.xml", "<FogRange>1</FogRange>");
        EXPECT_FALSE(EnvPreset::Load("short").FogRange);
        EXPECT_FALSE(EnvPreset::Load("bad").Fog);
        EXPECT_EQ(EnvPreset::Load("bad").FogRange, std::pair(1.0f, 2.0f));
        Destroy(camera->Object());
        Frame::Run(0.1);
    });
}

TEST_F(LightAndPeopleTest, CombinesTheTimeOfDayWithTheGraphicsLevelInAnyOrder) {
    using namespace Testing;
    // No sky is written for storm, only the one for day, and the checks below still expect a sky
    // to be found.
    Write("etc/env/storm.xml", "<FogRange>100 800</FogRange><WeatherColor>255 51 51 51</WeatherColor>");
    const StreamWriter dome = Triangles({{-500, 0, 0}, {500, 0, 0}, {0, 1000, 100}}, {{}, {}, {}}, {0, 1, 2});
    Write("skydome/day/skydome.0m",
          SceneNode{.Name = "dome", .Class = "ReTriList", .Body = dome}.Written().Bytes);
    // The camera has to be the main one before PcLook::Camera sets it up. A second call builds a
    // new scene while the level and the trim stay as they were.
    const auto build = [] {
        PcLook::Apply();
        const auto camera = SceneObject::Create("camera")->Add<Camera>();
        Camera::SetMain(camera);
        PcLook::Camera(camera);
        return camera;
    };
    const auto expect = [](const Ref<Camera>& camera, float fogStart, float fogEnd, float far,
                           bool hasBloom) {
        // One frame has to pass before the values are read, so that changes of level, trim or
        // preset have reached the camera and the sky.
        Frame::Run(0.1);
        EXPECT_EQ(SceneEnvironment::FogStart, fogStart);
        EXPECT_EQ(SceneEnvironment::FogEnd, fogEnd);
        EXPECT_EQ(camera->Far, far);
        EXPECT_NEAR(SceneObject::Find("Sky")->LocalScale().X, 0.8f * far / 500, 1e-3f);
        EXPECT_EQ(EnvPreset::Bloom->IsEnabled(), hasBloom);
    };
    const auto first = build();
    GraphicsQuality::Set(3, false);
    EnvPreset::Apply("storm", "kr");
    expect(first, 100, 800, 850, true);
    // A trim of 5 switches the bloom off but leaves the distances alone.
    GraphicsQuality::SetAutoTrim(5);
    expect(first, 100, 800, 850, false);
    // The trim is removed first, so the missing bloom below comes from level 0. That level also
    // halves the distances of the preset: 100 and 800 become 50 and 400, and the far distance is
    // 400 + 50 = 450.
    GraphicsQuality::SetAutoTrim(0);
    GraphicsQuality::Set(0, false);
    expect(first, 50, 400, 450, false);
    Destroy(first->Object());
    Frame::Run(0.1);
    const auto second = build();
    // The new camera starts with the standard fog of 250 to 300, not with that of the storm preset
    // applied earlier. Level 0 is still in force, hence the single shadow cascade.
    expect(second, 250, 300, 350, false);
    EXPECT_EQ(Quality::ShadowCascades, 1);
    Destroy(second->Object());
    Frame::Run(0.1);
}

// The model has two bones and three vertices: one for each bone, and one that both bones move. In the
// animation "rise", the second bone moves up by 1 m in a second.
TEST_F(LightAndPeopleTest, MovesTheVerticesOfPeopleWithTheirBones) {
    // The names are written in mixed case here, but the files are man.json and walker_rise.0m, so
    // the lookup has to use lower case. The id x is not a number, and its entry must not stop the
    // others from being read.
    Write("person/person.xml",
          "<person id='7' model='Man' tex='M1' ani='WALKER' sex='m' age=''/><person id='x'/>"
          "<person id='9' model='ghost'/><person id='10' model='stiff'/><person id='11' model='broken'/>");
    // The name is in an ordinary string because a raw string would not turn the escapes into
    // bytes. Both bones have the parent -1, so the second one does not inherit movement from the
    // first.
    const std::string bone =
        "{\"name\": \"\xB8\xD3\","  // a name that is not in UTF-8
        R"("parent": -1, "a": [1,0,0,0, 0,1,0,0, 0,0,1,0]})";
    // Damaged models: a file that was cut off, vertices that name no bones, and a bone without its place.
    Write("person/models/ghost.json", R"({"v": [0,0)");
    Write("person/models/stiff.json", R"({"v": [0,0,0], "vw": [0,65535], "bones": [)" + bone + "]}");
    Write("person/models/broken.json", R"({"v": [0,0,0], "vw": [0,65535,1,0], "bones": [{"a": [1]}]})");
    // Each vertex has four numbers in vw: two bones and then their weights, with 65535 for no
    // second bone. The third vertex follows both bones by half. Height is the third coordinate in
    // the file but the second one in the mesh.
    Write("person/models/man.json", R"({"v": [0,0,-1, 1,0,0, 0,1,0], "uv": [0,0, 1,0, 0,1], "i": [0,1,2],
        "vw": [0,65535,1,0, 1,65535,1,0, 0,1,0.5,0.5], "bones": [)" +
                                        bone + "," + bone + "]}");
    // Writes a header with the number of bones, 500 ms per frame and the number of frames, then
    // all rotations, then all positions, bone by bone. The rotations turn nothing, and the second
    // bone is at heights 0, 0.5 and 1 in three frames.
    const auto animation = [](std::uint16_t bones, int frames) {
        StreamWriter w;
        w.Zeros(8)(bones, std::uint16_t{0}, 0, 500, frames);
        for (int i = 0; i < bones * frames; ++i) w(1.0f, 0.0f, 0.0f, 0.0f);
        for (int b = 0; b < bones; ++b)
            for (int f = 0; f < frames; ++f)
                w(0.0f, b == 0 ? 0.0f : 0.0f, b == 1 ? 0.5f * static_cast<float>(f) : 0.0f);
        return w.Bytes;
    };
    Write("person/ani/walker_rise.0m", animation(2, 3));
    // Three bones do not fit the model, which has two. The next file ends inside the header, and
    // the last one lacks a single byte of its final position.
    Write("person/ani/walker_three.0m", animation(3, 1));
    Write("person/ani/walker_cut.0m", ByteBuffer(20));
    ByteBuffer cut = animation(2, 3);
    cut.pop_back();
    Write("person/ani/walker_short.0m", cut);
    const auto street = SceneObject::Create("street");
    for (const int damaged : {8, 9, 10, 11}) EXPECT_FALSE(Person::Make(damaged, street)) << damaged;
    const auto person = Person::Make(7, street);
    ASSERT_TRUE(person);
    // The same mesh is kept for the rest of the test, because the animation changes its vertices
    // in place.
    const auto mesh = person->Object()->Child("body")->Get<MeshRenderer>()->Shape;
    // The model reaches 1 m below the ground, so all vertices are moved up by 1 m.
    EXPECT_EQ(mesh->Positions()[1], (Vec3{1, 1, 0}));
    EXPECT_FALSE(person->Play("three", true));
    EXPECT_FALSE(person->Play("fly", true));
    EXPECT_FALSE(person->Play("cut", true));
    EXPECT_FALSE(person->Play("short", true));
    EXPECT_TRUE(person->Play("rise", false));
    // Three frames of 500 ms last 1.5 s, so the last frame counts with its full duration.
    EXPECT_EQ(person->Length(), 1.5f);
    Frame::Run(0.75);
    // At 0.75 s the time is halfway between the second and the third frame, so the bone is at (0.5
    // + 1) / 2 = 0.75 m. The vertex shared by both bones gets half of that, 0.375 m. The lift of 1
    // m from before is not part of the animated pose, so the first vertex is at -1.
    EXPECT_EQ(mesh->Positions()[0], (Vec3{0, -1, 0}));
    EXPECT_EQ(mesh->Positions()[1], (Vec3{1, 0.75f, 0}));
    EXPECT_EQ(mesh->Positions()[2], (Vec3{0, 0.375f, 1}));
    Frame::Run(1);
    EXPECT_TRUE(person->Done());
    // After 1.75 s the animation is over, and the pose of its last frame is held.
    EXPECT_EQ(mesh->Positions()[1], (Vec3{1, 1, 0}));
    // The name without a file is passed over and the next one is used. Idling repeats: 1.6 s is
    // longer than the 1.5 s of the animation, yet it is not done.
    person->Idle({"fly", "rise"});
    Frame::Run(1.6);
    EXPECT_FALSE(person->Done());
    // The mesh of a hidden person is not updated until the person is visible again.
    const int changes = mesh->Changes();
    person->Show(false);
    Frame::Run(0.5);
    EXPECT_EQ(mesh->Changes(), changes);
    person->Show(true);
    // No frame runs after Show, so making the person visible has to update the mesh immediately.
    EXPECT_NE(mesh->Changes(), changes);
    person->Alpha(0.5f);
    EXPECT_EQ(person->Object()->Child("body")->Get<MeshRenderer>()->MainMaterial()->MainColour().A, 0.5f);
    Destroy(street);
}

}  // namespace
}  // namespace Velmora::World

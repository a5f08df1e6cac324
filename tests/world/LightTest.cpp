// Compares the light of each time of day, and what each graphics level changes, with recorded descriptions.
#include <fmt/format.h>

#include <algorithm>

#include "base/Numbers.h"
#include "data/StartWords.h"
#include "platform/Frame.h"
#include "platform/assets/Bitmap.h"
#include "platform/assets/Resources.h"
#include "platform/device/Device.h"
#include "platform/device/Screen.h"
#include "platform/drawing/MeshRenderer.h"
#include "platform/drawing/Quality.h"
#include "standins/files/SceneWriter.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/world/WorldTest.h"
#include "world/light/EnvPreset.h"
#include "world/light/GraphicsQuality.h"
#include "world/light/PcLook.h"
#include "world/light/SkyDome.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using namespace Testing;

// Both tests put the app into a known state, print the global light and quality settings as text,
// and compare the whole text with one recorded file, so a change in any printed value shows up.
// The Describe functions only read shared state such as Sun::OfScene, SceneEnvironment, Quality
// and EnvPreset::Bloom, and DescribeLight and DescribeQuality also need a main camera. A test
// therefore calls PcLook::Apply first, then AddCamera, and only then describes the result. Lines
// of the log are collected between the steps, which ties each message to the change that caused
// it.
constexpr double tolerance = 0.002;

std::string Text(float number) { return ShortFixed(number, 3); }
// Leaves out alpha, so a change of alpha alone does not show in the recorded text.
std::string Text(const Colour& c) { return Text(c.R) + " " + Text(c.G) + " " + Text(c.B); }

// ---- What the player sees

std::string DescribeLight() {
    const auto camera = Camera::Main();
    // Needs a sun in the scene. The direction is where the object of the sun points, not where the
    // sun stands.
    const Vec3 sunlight = Sun::OfScene->Object()->Forward();
    // Reads values that are set globally for the shaders, not those of a single material.
    const auto tint = [](const char* name) { return Text(Material::Global().Get(name).Colour()); };
    std::string text =
        fmt::format("  {} {} from {} m to {} m, background {}, visible up to {} m\n",
                    SceneEnvironment::HasFog ? "fog" : "no fog", Text(SceneEnvironment::FogColour),
                    Text(SceneEnvironment::FogStart), Text(SceneEnvironment::FogEnd),
                    Text(camera->ClearColour), Text(camera->Far));
    text +=
        fmt::format("  sun {} in the direction {} {} {}, ambient light {}\n", Text(Sun::OfScene->Tint),
                    Text(sunlight.X), Text(sunlight.Y), Text(sunlight.Z), Text(SceneEnvironment::Ambient));
    text +=
        fmt::format("  light maps {}, everything else {}\n", tint("_KqEnvLightmap"), tint("_KqEnvWeather"));
    // Without a sky object the line is left out, so the recorded text also tells whether there is
    // a sky. An object named Sky must have a MeshRenderer, because at(0) throws otherwise.
    if (const auto sky = SceneObject::Find("Sky")) {
        const auto shown = sky->GetAll<MeshRenderer>().at(0);
        // The red part of the first pixel tells which sky is shown, because WriteSky gives each
        // one its own value: 10 for day, 20 for dusk and 30 for night.
        text += fmt::format("  sky of the shader {} with the colour {}, scale {}{}\n",
                            shown->MainMaterial()->GetShader()->Name,
                            shown->MainMaterial()->MainTexture().As<Texture2D>()->Pixels()[0].R,
                            Text(sky->LocalScale().X),
                            shown->CastsShadow || shown->ReceivesShadow ? ", with shadows" : "");
    }
    const Bloom& bloom = *EnvPreset::Bloom;
    return text + fmt::format("  bloom {}, exposure {}, limits {} * {} and {} * {}\n",
                              bloom.Active ? "in the dark" : "by day", bloom.Exposure, bloom.High,
                              bloom.HighMul, bloom.VeryHigh, bloom.VeryHighMul);
}

std::string DescribeShadows() {
    // Both lists are indexed by the numeric value of an enum, so their order must follow the
    // enumerators, and a new enumerator needs a new word here.
    constexpr const char* sizes[] = {"low", "medium", "high"};
    constexpr const char* kinds[] = {"no", "hard", "soft"};
    // The kind of shadow belongs to the sun, while HasShadows is a separate switch. Both are
    // printed, so a sun with soft shadows can still read "soft shadows (off)".
    return fmt::format("  {} shadows{}, resolution {}, {} maps, up to {} m\n",
                       kinds[static_cast<int>(Sun::OfScene->Shadows)], Quality::HasShadows ? "" : " (off)",
                       sizes[static_cast<int>(Quality::ShadowResolution)], Quality::ShadowCascades,
                       Quality::ShadowDistance);
}

std::string DescribeQuality() {
    const auto camera = Camera::Main();
    const PixelSize size = camera->TargetSize();
    // The two limits are printed only if filtering is forced. Otherwise the text says that the
    // textures decide.
    const std::string anisotropy =
        Quality::Filtering == Quality::Anisotropy::Forced
            ? fmt::format("{} to {}", Quality::MinAnisotropy, Quality::MaxAnisotropy)
            : "of the textures";
    // Starts with the shadows, so the tests can also record these alone while there is no camera
    // yet.
    return DescribeShadows() + fmt::format("  an image of {} x {} pixels\n", size.Width, size.Height) +
           fmt::format("  {} samples, {} mip levels skipped, anisotropy {}, {}{}\n", Quality::Samples,
                       Quality::SkippedMipLevels, anisotropy, camera->IsHdr ? "half floats" : "bytes",
                       EnvPreset::Bloom->IsEnabled() ? ", bloom" : "") +
           fmt::format("  reflections every {} s, {} pixels, up to {} m\n", GraphicsQuality::ReflectEvery,
                       GraphicsQuality::ReflectSize, GraphicsQuality::ReflectFar) +
           fmt::format("  fog up to {} m, visible up to {} m\n", SceneEnvironment::FogEnd, camera->Far);
}

// ---- The tests. They need fresh processes, because the app reads all of this only once.

class LightTest : public WorldTest {
  protected:
    // Writes a sky whose texture has this red part. The sky is a triangle, 1000 m long and 100 m high, with a
    // small moon.
    void WriteSky(const std::string& name, std::uint8_t red, float halfWidth) {
        // The moon gets no texture property, unlike the dome that holds it as a child.
        const SceneNode moon{
            .Name = "moon",
            .Class = "ReTriList",
            .Body = Triangles({{0, 0, 90}, {1, 0, 90}, {0, 1, 90}}, {{}, {}, {}}, {0, 1, 2})};
        // Only the width differs between skies: a halfWidth of 800 gives a base of 1600 m, and 300
        // gives one of 600 m.
        const SceneNode dome{.Name = "dome",
                             .Class = "ReTriList",
                             .Properties = {TextureProperty(name)},
                             .Body = Triangles({{-halfWidth, 0, 0}, {halfWidth, 0, 0}, {0, 1000, 100}},
                                               {{}, {}, {}}, {0, 1, 2}),
                             .Children = {moon}};
        // The folder, the texture property and the picture all use the same name, which is how the
        // mesh and its texture belong together. One pixel is enough, since only its colour is
        // checked.
        Write("skydome/" + name + "/skydome.0m", dome.Written().Bytes);
        Write("skydome/" + name + "/" + name + ".png", EncodePng({1, 1, {{red, 0, 0, 255}}}));
    }
    // The camera becomes the main one before PcLook sets it up, and the Describe functions then
    // find it through Camera::Main.
    static void AddCamera() {
        const auto camera = SceneObject::Create("camera")->Add<Camera>();
        Camera::SetMain(camera);
        PcLook::Camera(camera);
    }
    // Returns the new lines of the log that begin with one of these words.
    std::string NewLines(std::initializer_list<std::string_view> beginnings) {
        std::string text;
        // All new lines are taken, also those that match no word. They are dropped here, so a
        // later call with other words does not find them.
        for (const std::string& line : _log.Take())
            if (std::ranges::any_of(beginnings,
                                    [&line](auto beginning) { return line.starts_with(beginning); }))
                text += line + "\n";
        return text;
    }
};

TEST_F(LightTest, ChangesWithTheTimeOfDayAndTheArea) {
    InFreshProcess([this] {
        WriteSky("day", 10, 800);
        WriteSky("dusk", 20, 300);
        WriteSky("night", 30, 800);
        // Nearly every number is different, so a value that lands in the wrong setting changes the
        // text. Most colour parts are multiples of 51, a fifth of 255, which stay short as
        // fractions: 51 is 0.2 and 102 is 0.4.
        const std::string everything =
            "<Skydome>dusk</Skydome><LightmapColor>255 51 102 153</LightmapColor>"
            "<WeatherColor>255 204 153 102</WeatherColor><FogColor>255 102 51 0</FogColor>"
            "<FogRange>200 700</FogRange><fExposure>1.5</fExposure><fHighLuminance>2.5</fHighLuminance>"
            "<fHighLuminanceMultiply>3.5</fHighLuminanceMultiply><fVeryHighLuminance>4.5</fVeryHighLuminance>"
            "<fVeryHighLuminanceMultiply>5.5</fVeryHighLuminanceMultiply>";
        // The same content under two names, so the sunset and the default preset start from equal
        // values.
        Write("etc/env/sunset.xml", everything);
        Write("etc/env/default.xml", everything);
        // Sets only the sky and one colour, which records what happens to all the settings that a
        // preset does not mention. Its name also carries an area.
        Write("etc/env/night_kr.xml", "<Skydome>night</Skydome><WeatherColor>255 230 77 102</WeatherColor>");
        // The ranges differ from the 200 to 700 of the presets, so the recorded fog shows whether
        // the area or the preset decided.
        Write("etc/env/setting.xml",
              "<region name='jp'><fog color='0 0 0 0' range='1 2'/></region>"
              "<region name='kr'><fog color='0 0 51 0' range='100 300'/></region>");
        // After this, the sunset needs no file.
        EnvPreset::Prepare("sunset", "kr").wait();
        // Must come after the wait above. With the files gone, the sunset can only come from what
        // Prepare has kept, and 1.5 below is the fExposure of the deleted file.
        Files::Delete(_folder / "etc/env/sunset.xml");
        Files::DeleteTree(_folder / "skydome/dusk");
        EXPECT_EQ(EnvPreset::Load("sunset").Exposure, 1.5f);

        // Comes before any preset is applied, so the first part of the text describes the light
        // that the game starts with.
        PcLook::Apply();
        EXPECT_FALSE(Quality::HasShadows);
        EXPECT_EQ(SceneEnvironment::Sky->Name, "Materials/Sky");  // for reflections
        AddCamera();
        std::string text = NewLines({"sky", "graphics"});
        text += DescribeLight() + DescribeQuality();
        // The first entry spells out std::pair because the type of the list is deduced from it,
        // and the other entries convert to it. Phase 3 comes twice in a row with different areas,
        // which shows the effect of the area alone. The order matters, since every preset is
        // applied on top of the one before.
        for (const auto& [preset, area] : {std::pair(EnvPreset::ForPhase(2), "kr"),
                                           {EnvPreset::ForPhase(3), "kr"},
                                           {EnvPreset::ForPhase(3), "jp"},
                                           {EnvPreset::ForPhase(4), "th"},
                                           {"default", "kr"},
                                           {EnvPreset::ForPhase(1), "kr"}}) {
            EnvPreset::Apply(preset, area);
            EXPECT_EQ(EnvPreset::Current, preset);
            // Collected right after Apply, so each block holds only the messages of its own
            // change.
            text += "\n" + NewLines({"sky", "env"});
            text += DescribeLight();
        }
        EXPECT_TRUE(IsAsRecorded("world/TimesOfDay.txt", text, tolerance));
    });
}

TEST_F(LightTest, BecomesBetterWithTheGraphicsLevel) {
    InFreshProcess([this] {
        Screen::SetDisplay({1000, 500});
        // The arguments are read from this resource, so it must be in place before ReloadArgs. The
        // level 7 lies above the levels 0 to 3 that are set below.
        Resources::Put("config", "-shadows -realtimeprobe -gfx 7");
        StartWords::ReloadArgs();
        GraphicsQuality::SetAutoTrim(3);  // does nothing, because there is no level yet
        std::string text = "before a level is chosen, on a phone and on a computer\n";
        // The loop ends with the computer, so all levels and trims below are described for a
        // computer, until the system changes again.
        for (const auto system : {Device::Kind::Android, Device::Kind::Computer}) {
            Device::System = system;
            PcLook::Apply();
            // Only the shadows, because there is no camera before AddCamera, and DescribeQuality
            // needs one.
            text += DescribeShadows();
        }
        AddCamera();
        // The frame runs before the log is read, so messages from that frame land in the same
        // block as the settings they belong to.
        const auto describe = [&] {
            Frame::Run(0.1);  // changes the size of the image
            text += "\n" + NewLines({"graphics", "heat guard"});
            text += DescribeQuality();
        };
        describe();
        for (const int level : {0, 1, 2, 3}) {
            GraphicsQuality::Set(level, false);
            describe();
        }
        // The trims follow level 3, the last one of the loop above, and go up one by one to the
        // largest.
        for (int trim = 1; trim <= GraphicsQuality::MaxTrim; ++trim) {
            GraphicsQuality::SetAutoTrim(trim);
            describe();
        }
        // The system changes before the trim returns to 0, so the next block shows the untrimmed
        // settings on a phone.
        Device::System = Device::Kind::Android;
        GraphicsQuality::SetAutoTrim(0);
        describe();
        // No frame runs between the two scales. The block below shows the state after the second
        // one, but the messages of both.
        for (const float scale : {0.72f, 0.68f}) GraphicsQuality::SetAutoScale(scale);
        describe();
        EXPECT_TRUE(IsAsRecorded("world/GraphicsLevels.txt", text, tolerance));
    });
}

}  // namespace
}  // namespace Velmora::World

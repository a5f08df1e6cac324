// The screens at the start of the app: what they show, and when they appear and disappear.
#include <gtest/gtest.h>

#include <random>

#include "base/Random.h"
#include "boot/screens/GateScreen.h"
#include "boot/screens/IntroStage.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/screens/LoginArt.h"
#include "boot/screens/StageTable.h"
#include "platform/Frame.h"
#include "platform/Video.h"
#include "platform/assets/Resources.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "tests/support/CanvasText.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/Recorded.h"
#include "tests/support/RunUntil.h"

namespace Velmora::UI {
namespace {

using namespace Platform;
using Testing::InFreshProcess;

std::vector<std::string> TextsOn(const char* canvas) {
    std::vector<std::string> texts;
    for (const auto& label : SceneObject::Find(canvas)->GetAll<Label>()) texts.push_back(label->Text);
    return texts;
}

// Returns the left and right end of the loading screen's bar, from 0 to 1.
Vec2 Bar() {
    const auto fill = SceneObject::Find("Fill")->Get<UiRect>();
    return {fill->AnchorMin.X, fill->AnchorMax.X};
}

TEST(StageTableTest, ReturnsTipsAsPlainText) {
    const StageTable table(
        "stage\tFieldGameStage\tcity\tpic\t7\r\nstr\tcity\tThe city\r\nbad line\n"
        "str\tstTipName7\tname\nstr\tstTipText7\tPress &@key_jump&12 3& now\\n&#255 0 10 255&red&#& &#1 2& "
        "&@key_&");
    EXPECT_EQ(table.TitleOf("FieldGameStage"), "The city");
    EXPECT_EQ(table.TitleOf("other"), "");
    EXPECT_EQ(table.RandomTip("other"), "Press [JUMP] now red &#1 2& &@key_&");
    EXPECT_EQ(StageTable("").RandomTip(""), "");
}

TEST(LoadingScreenTest, DisappearsWhenItIsNoLongerDrawn) {
    InFreshProcess([] {
        Frame::Run(0.01);  // from now on, the clocks stand still between frames
        Resources::Put("loadingstage/loading", "stage\tA\tt\t\t\nstr\tt\tStage\n");
        Resources::Put("buildstamp", "42");
        LoadingScreen::Draw("title", 0.9f, "a  ·  b  ·  c");
        auto texts = TextsOn("LoadingCanvas");
        ASSERT_EQ(texts.size(), 5u);
        EXPECT_EQ(texts[1], "title  a  ·  b");
        EXPECT_EQ(texts[2], "c");
        EXPECT_EQ(texts[3], "");
        EXPECT_TRUE(texts[4].ends_with("v1.0 (42)"));
        Frame::Run(0.2);
        EXPECT_NEAR(Bar().Y, 0.3f, 0.01f);  // a full bar takes two thirds of a second
        LoadingScreen::Draw("title", 0.1f, "", "A");
        EXPECT_EQ(TextsOn("LoadingCanvas")[1], "Stage  title");
        for (int i = 0; i < 3; ++i) Frame::Run(0.1);
        EXPECT_NEAR(Bar().Y, 0.1f, 0.01f);
        Frame::Run(0.1);
        EXPECT_FALSE(SceneObject::Find("LoadingCanvas"));

        // A frame that takes half a second does not hide the screen.
        LoadingScreen::Draw("", 0, "");
        Frame::Run(0.5);
        EXPECT_TRUE(SceneObject::Find("LoadingCanvas"));

        for (int i = 0; i < 50; ++i) {
            LoadingScreen::Draw("", -1, "");
            Frame::Run(0.05);
            EXPECT_LE(Bar().Y - Bar().X, 0.301f);
            EXPECT_GE(Bar().X, 0);
        }
    });
}

// The pictures in tests/images show how all of this looks.
TEST(LoadingScreenTest, ConsistsOfTheRecordedParts) {
    InFreshProcess([] {
        Screen::SetDisplay({2400, 1080}, {40, 0, 2320, 1060}, {2400, 1080});
        Random::SetSource(std::mt19937());
        Resources::Put("buildstamp", "42");
        LoadingScreen::Draw("title", 0.25f, "first  ·  second", "FieldGameStage");
        Frame::Run(0.2);
        EXPECT_TRUE(Testing::IsAsRecorded("boot/screens/Loading.txt",
                                          Testing::DescribeCanvas(SceneObject::Find("LoadingCanvas")),
                                          Testing::CanvasTolerance));
    });
}

TEST(LoginArtTest, ConsistsOfTheRecordedParts) {
    Screen::SetDisplay({2400, 1080}, {40, 0, 2320, 1060}, {2400, 1080});
    const auto canvas = LoginArt::Canvas("login art", 7);
    LoginArt::RailButton(canvas, -20, 64, "logo", "settings");
    LoginArt::RailButton(canvas, -104, 104, "logo", "language", "TH");
    LoginArt::RailButton(canvas, -228, 64, "missing", "none");
    LoginArt::Ring(canvas, 1, LoginArt::Pri);
    EXPECT_TRUE(Testing::IsAsRecorded("boot/screens/LoginArt.txt",
                                      Testing::DescribeCanvas(canvas->Object()->Parent()),
                                      Testing::CanvasTolerance));
    Destroy(canvas->Object()->Parent());
}

TEST(LoginArtTest, ShowsTheStillBackgroundIfTheVideoFails) {
    Screen::SetDisplay({2400, 1080});
    const Rect cover = LoginArt::CoverUv(Make<Texture2D>(1920, 1080));
    EXPECT_NEAR(cover.Y, 0.1f, 0.001f);
    EXPECT_NEAR(cover.Height, 0.8f, 0.001f);
    EXPECT_EQ(cover.Width, 1);
    Resources::Put("login/bg_loop", Make<VideoClip>("loop", 16, 9));
    const auto canvas = LoginArt::Canvas("art", 1);
    const auto image = UiKit::Panel(canvas, Colour::White());
    LoginArt::ShowBackground(image);
    LoginArt::PlayVideo();
    EXPECT_TRUE(SceneObject::Find("LoginVideo"));
    EXPECT_TRUE(Testing::RunUntil([] { return !SceneObject::Find("LoginVideo"); }));
    EXPECT_EQ(image->Shown.Texture, LoginArt::Bg());
    Destroy(canvas->Object()->Parent());
    LoginArt::StopVideo();
}

TEST(LoginArtTest, ShowsTheVideoWhenItHasStarted) {
    Screen::SetDisplay({2400, 1080});
    Resources::Restore();
    const auto canvas = LoginArt::Canvas("art", 1);
    const auto image = UiKit::Panel(canvas, Colour::White());
    LoginArt::ShowBackground(image);
    EXPECT_EQ(image->Shown.Texture, LoginArt::Bg());
    LoginArt::PlayVideo();
    EXPECT_TRUE(Testing::RunUntil([&] { return image->Shown.Texture != LoginArt::Bg(); }));
    EXPECT_TRUE(image->Shown.Texture.As<RenderTexture>());
    EXPECT_GT(image->Shown.Texture->Width(), 1000);
    LoginArt::StopVideo();
    EXPECT_EQ(image->Shown.Texture, LoginArt::Bg());
    Destroy(canvas->Object()->Parent());
}

TEST(GateScreenTest, ReplacesTheLastBoxAndCatchesAllClicks) {
    Screen::SetDisplay({2400, 1080});
    int below = 0, yes = 0, no = 0;  // clicks
    const auto canvasBelow = UiKit::Canvas("below");
    UiKit::Fill(UiKit::Button(canvasBelow, "", [&] { ++below; })->Object()->Get<UiRect>());
    GateScreen::Show(GateScreen::Kind::Forced, "title", "one", {"yes", [] {}}, {}, "");
    GateScreen::Show(GateScreen::Kind::NoServer, "title", "one\ntwo\nthree", {"yes", [&] { ++yes; }},
                     GateScreen::Choice{"no", [&] { ++no; }}, "version");
    Frame::Run(0.1);
    const auto panel = SceneObject::Find("panel_gate")->Get<UiRect>();
    EXPECT_EQ(panel->Size, (Vec2{1120, 558}));
    const auto tap = [](Vec2 position) {
        Input::Press(position);
        Frame::Run(0.1);
        Input::Release(position);
        Frame::Run(0.1);
    };
    const float buttons = 540 - 30 - 279 + 76;  // their height above the bottom of the screen
    tap({1200 + 216, buttons});
    tap({1200 - 216, buttons});
    tap({100, 100});
    EXPECT_EQ(yes, 1);
    EXPECT_EQ(no, 1);
    EXPECT_EQ(below, 0);
    GateScreen::Hide();
    EXPECT_FALSE(GateScreen::IsShown());
    Frame::Run(0.1);
    tap({100, 100});
    EXPECT_EQ(below, 1);
    Destroy(canvasBelow->Object()->Parent());
    Frame::Run(0.1);
}

TEST(IntroStageTest, WritesTheNameBelowTheLogoOnATablet) {
    InFreshProcess([] {
        Screen::SetDisplay({2048, 1536});
        IntroStage::Play({});
        for (int i = 0; i < 20; ++i) Frame::Run(0.1);  // until the logo has grown
        const auto splash = SceneObject::Find("IntroSplash");
        const Rect logo = splash->GetAll<Image>().at(0)->Box()->Placement().Pixels();
        const Rect name = splash->GetAll<Label>().at(0)->Box()->Placement().Pixels();
        EXPECT_LT(name.Y + name.Height, logo.Y);
    });
}

TEST(IntroStageTest, FlipsOnceAfterAWhileOrAtATap) {
    InFreshProcess([] {
        int flips = 0;
        IntroStage::Play([&] { ++flips; });
        Frame::Run(0.05);
        Input::PressKey(Key::Space);
        Frame::Run(0.1);
        EXPECT_EQ(flips, 0);
        Frame::Run(0.1);
        Input::PressKey(Key::Space);
        Frame::Run(0.05);
        EXPECT_EQ(flips, 1);
        for (int i = 0; i < 18; ++i) Frame::Run(0.1);
        EXPECT_TRUE(SceneObject::Find("IntroStage"));
        Frame::Run(0.15);
        EXPECT_FALSE(SceneObject::Find("IntroStage"));
        IntroStage::Play([&] { ++flips; });
        EXPECT_EQ(flips, 2);
    });
    InFreshProcess([] {
        bool hasFlipped = false;
        IntroStage::Play([&] { hasFlipped = true; });
        for (int i = 0; i < 36; ++i) Frame::Run(0.1);
        EXPECT_FALSE(hasFlipped);
        Frame::Run(0.15);
        EXPECT_TRUE(hasFlipped);
    });
}

}  // namespace
}  // namespace Velmora::UI

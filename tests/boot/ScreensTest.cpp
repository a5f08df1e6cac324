// The screens at the start of the app: what they show, and when they appear and disappear.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

#include "base/Numbers.h"
#include "base/Random.h"
#include "boot/screens/GateScreen.h"
#include "boot/screens/IntroStage.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/screens/LoginArt.h"
#include "boot/screens/StageTable.h"
#include "platform/Frame.h"
#include "platform/Video.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "tests/support/CanvasText.h"
#include "tests/support/CaughtLog.h"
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
    // The row of a stage leads to its title by way of another row: FieldGameStage names city, and
    // the str row of city holds "The city". The line without columns is skipped.
    const StageTable table(
        "stage\tFieldGameStage\tcity\tpic\t7\r\nstr\tcity\tThe city\r\nbad line\n"
        "str\tstTipName7\tname\nstr\tstTipText7\tPress &@key_az_9&12 3& now\\n&#255 0 10 255&red&#& &#1 2& "
        "&@key_&");
    EXPECT_EQ(table.TitleOf("FieldGameStage"), "The city");
    EXPECT_EQ(table.TitleOf("other"), "");
    // A stage without a row gets a tip too, and the table has just one, so the random choice is
    // certain. The key name becomes [AZ_9] and takes the numbers behind it along, the backslash
    // with its n becomes a space, and the marks around "red" vanish. The marks &#1 2& and &@key_&
    // stay as they are.
    EXPECT_EQ(table.RandomTip("other"), "Press [AZ_9] now red &#1 2& &@key_&");
    EXPECT_EQ(StageTable("").RandomTip(""), "");
    EXPECT_EQ(StageTable::ToPlainText("a\nb\\nc"), "a b c");
}

TEST(LoadingScreenTest, DisappearsWhenItIsNoLongerDrawn) {
    InFreshProcess([] {
        Frame::Run(0.01);  // from now on, the clocks stand still between frames
        Resources::Put("loadingstage/loading", "stage\tA\tt\t\t\nstr\tt\tStage\n");
        Resources::Put("buildstamp", "42");
        // Otherwise, the screen disappears when no Draw has come for a few frames, as the end of
        // this part shows. Here it outlasts five frames of 0.5 seconds.
        LoadingScreen::StayUntilNextDraw();
        for (int i = 0; i < 5; ++i) Frame::Run(0.5);
        EXPECT_TRUE(SceneObject::Find("LoadingCanvas"));
        LoadingScreen::Draw("title", 0.9f, "a  ·  b  ·  c");
        auto texts = TextsOn("LoadingCanvas");
        ASSERT_EQ(texts.size(), 5u);
        // The parts between the dots are shared out: the last one goes to the label on the right,
        // and the others follow the title on the left.
        EXPECT_EQ(texts[1], "title  a  ·  b");
        EXPECT_EQ(texts[2], "c");
        EXPECT_EQ(texts[3], "");
        EXPECT_TRUE(texts[4].ends_with("v1.0 (42)"));
        Frame::Run(0.2);
        EXPECT_NEAR(Bar().Y, 0.3f, 0.01f);  // a full bar takes two thirds of a second
        LoadingScreen::Draw("title", 0.9f, "", "A");
        Frame::Run(0.1);
        EXPECT_NEAR(Bar().Y, 0.15f, 0.01f);  // the bar of a new stage begins anew
        LoadingScreen::Draw("title", 0.1f, "", "A");
        EXPECT_EQ(TextsOn("LoadingCanvas")[1], "Stage  title");
        for (int i = 0; i < 3; ++i) Frame::Run(0.1);
        EXPECT_NEAR(Bar().Y, 0.1f, 0.01f);
        // Three frames without a Draw, 0.3 seconds, have kept the screen. The fourth one removes
        // it.
        Frame::Run(0.1);
        EXPECT_FALSE(SceneObject::Find("LoadingCanvas"));

        // A frame that takes half a second does not hide the screen.
        LoadingScreen::Draw("", 0, "");
        EXPECT_EQ(Bar().Y, 0) << "The old bar is visible for a frame.";
        Frame::Run(0.5);
        EXPECT_TRUE(SceneObject::Find("LoadingCanvas"));

        // If the progress is unknown, a part of the bar moves to the right, and begins anew after 2.2
        // seconds.
        const auto wait = [](double seconds) {
            LoadingScreen::Draw("", -1, "");
            Frame::Run(seconds);
            return Bar();
        };
        // 50 steps of 0.05 seconds are 2.5 seconds, more than one round of 2.2 seconds, so the
        // limits are checked in all phases. The part may be narrower than 0.3 where it enters or
        // leaves the bar, and the last digit of 0.301 allows for rounding.
        for (int i = 0; i < 50; ++i) {
            const Vec2 bar = wait(0.05);
            EXPECT_LE(bar.Y - bar.X, 0.301f);
            EXPECT_GE(bar.X, 0);
        }
        while (Bar().X < 0.1f || Bar().X > 0.3f) wait(0.05);
        // The left end is between 0.1 and 0.3 here, so the whole part is visible now. It still is
        // after it has moved on by 0.3, when its right end is at 0.9 at most.
        const float left = Bar().X;
        EXPECT_NEAR(Bar().Y, left + 0.3f, 0.001f);
        EXPECT_NEAR(wait(0.5).X, left + 0.3f, 0.001f);
        // The part moves 0.3 in 0.5 seconds, so its speed is 0.6 per second. One round is 1.3
        // long, the bar and the width of the part, and takes 1.3 / 0.6 = 2.17 seconds. After that
        // time, the part is back where it was.
        EXPECT_NEAR(wait(1.3 / 0.6).X, left + 0.3f, 0.001f);
    });
}

// The pictures in tests/images show how all of this looks.
TEST(LoadingScreenTest, ConsistsOfTheRecordedParts) {
    InFreshProcess([] {
        Screen::SetDisplay({2400, 1080}, {40, 0, 2320, 1060});
        // A generator made without a seed starts with the same standard one, so whatever is chosen
        // at random is the same in each run and can be compared with a recording.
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
    Screen::SetDisplay({1600, 900}, {100, 0, 1500, 880});
    const auto canvas = LoginArt::Canvas("login art", 7);
    LoginArt::Brand(canvas, LoginArt::Margin());
    LoginArt::RailButton(canvas, -20, 64, "logo", "settings");
    LoginArt::RailButton(canvas, -104, 104, "logo", "language", "TH");
    LoginArt::RailButton(canvas, -228, 64, "missing", "none");
    LoginArt::Ring(canvas, 1, LoginArt::Pri);
    EXPECT_TRUE(Testing::IsAsRecorded("boot/screens/LoginArt.txt",
                                      Testing::DescribeCanvas(canvas->Object()->Parent()),
                                      Testing::CanvasTolerance));
    // This test has no process of its own, so it removes what it has made. The parent has to go,
    // because destroying the object below it would leave the parent behind.
    Destroy(canvas->Object()->Parent());
}

TEST(LoginArtTest, ShowsTheStillBackgroundIfTheVideoFails) {
    Screen::SetDisplay({2400, 1080});
    const Rect cover = LoginArt::CoverUv(Make<Texture2D>(1920, 1080));
    // The screen is 2.22 times as wide as high, the picture 1.78 times. To fill the width, the
    // picture shows 1.78 / 2.22 = 0.8 of its height, and loses 0.1 at the top and at the bottom.
    EXPECT_NEAR(cover.Y, 0.1f, 0.001f);
    EXPECT_NEAR(cover.Height, 0.8f, 0.001f);
    EXPECT_EQ(cover.Width, 1);
    // This picture is twice as wide as the screen needs, so the middle half of its width remains.
    EXPECT_EQ(LoginArt::CoverUv(Make<Texture2D>(4800, 1080)), (Rect{0.25f, 0, 0.5f, 1}));
    EXPECT_EQ(LoginArt::CoverUv(nullptr), (Rect{0, 0, 1, 1}));
    Resources::Put("login/bg_loop", Make<VideoClip>("loop", 16, 9));
    const auto canvas = LoginArt::Canvas("art", 1);
    const auto image = UiKit::Panel(canvas, Colour::White());
    LoginArt::ShowBackground(image);
    LoginArt::PlayVideo();
    // The failure is noticed during later frames: the player exists at first and then goes away by
    // itself, while the image has the still picture.
    EXPECT_TRUE(SceneObject::Find("LoginVideo"));
    EXPECT_TRUE(Testing::RunUntil([] { return !SceneObject::Find("LoginVideo"); }));
    EXPECT_EQ(image->Shown.Texture, LoginArt::Bg());
    Destroy(canvas->Object()->Parent());
    LoginArt::StopVideo();
}

TEST(LoginArtTest, ShowsTheVideoWhenItHasStarted) {
    Screen::SetDisplay({2400, 1080});
    // Another test may have put a clip in place of the real video, and with that clip the video
    // would not start.
    Resources::Restore();
    const auto canvas = LoginArt::Canvas("art", 1);
    const auto image = UiKit::Panel(canvas, Colour::White());
    LoginArt::ShowBackground(image);
    EXPECT_EQ(image->Shown.Texture, LoginArt::Bg());
    Screen::SetDisplay({2200, 2000});  // the phone is unfolded
    Frame::Run(0);
    EXPECT_EQ(image->Shown.Part, LoginArt::CoverUv(LoginArt::Bg()));
    const Rect movedByTheGame{0.2f, 0.2f, 0.5f, 0.5f};
    image->Shown.Part = movedByTheGame;
    // The display has not changed since the last frame, so the part that was set by hand stays. If
    // it were worked out anew in each frame, the game could not move the picture.
    Frame::Run(0);
    EXPECT_EQ(image->Shown.Part, movedByTheGame);
    LoginArt::PlayVideo();
    EXPECT_TRUE(Testing::RunUntil([&] { return image->Shown.Texture != LoginArt::Bg(); }));
    EXPECT_TRUE(image->Shown.Texture.As<RenderTexture>());
    EXPECT_GT(image->Shown.Texture->Width(), 1000);
    EXPECT_TRUE(SceneObject::Find("LoginVideo")->Get<VideoPlayer>()->Loops);
    LoginArt::PlayVideo();  // it is already playing
    EXPECT_EQ(Thing::Count<VideoPlayer>(), 1);
    LoginArt::StopVideo();
    EXPECT_EQ(image->Shown.Texture, LoginArt::Bg());
    Destroy(canvas->Object()->Parent());
}

// Decoding a video takes much processor time, and the game may never stop it.
TEST(LoginArtTest, PausesTheVideoWhileNoImageShowsIt) {
    Resources::Restore();
    const auto canvas = LoginArt::Canvas("art", 1);
    const auto image = UiKit::Panel(canvas, Colour::White());
    // Runs frames until the condition holds, for 5 seconds at most, and then asks once more to
    // learn which of the two ended the loop. Where false is expected, the full 5 seconds pass.
    const auto happensSoon = [](auto condition) {
        const double end = Time::Unscaled() + 5;
        Testing::RunUntil([&] { return condition() || Time::Unscaled() > end; }, 0.02);
        return condition();
    };
    const auto showsVideo = [&] { return image->Shown.Texture != LoginArt::Bg(); };
    LoginArt::ShowBackground(image);
    LoginArt::PlayVideo();
    canvas->Object()->SetActive(false);
    EXPECT_FALSE(happensSoon(showsVideo));
    canvas->Object()->SetActive(true);
    ASSERT_TRUE(Testing::RunUntil(showsVideo));
    for (int pause = 0; pause < 2; ++pause) {
        canvas->Object()->SetActive(false);
        // One frame lets the pause take effect before the uploads are counted. A picture that
        // arrived in between would look like a video that still runs.
        Frame::Run(0);
        const int uploads = image->Shown.Texture->UploadCount();
        const auto hasMoved = [&] { return image->Shown.Texture->UploadCount() != uploads; };
        EXPECT_FALSE(happensSoon(hasMoved));
        canvas->Object()->SetActive(true);
        // The texture of the video stays in place during the pause, so the player sees its last
        // picture at once and not the still one.
        EXPECT_TRUE(showsVideo());
        EXPECT_TRUE(Testing::RunUntil(hasMoved));
    }
    LoginArt::StopVideo();
    Destroy(canvas->Object()->Parent());
}

// The pictures exist until the app ends, and a phone has little memory.
TEST(LoginArtTest, KeepsPicturesOnlyInGraphicsMemory) {
    const auto picture = LoginArt::Bg();
    // Called by hand here, in place of a renderer that has taken over the pixels. From then on,
    // the copy in main memory is gone, and Level is empty until Restore brings the pixels back.
    picture->OnPixelsCopied();
    EXPECT_TRUE(picture->Level(0, 0).empty());
    picture->Restore();  // as after a loss of the graphics memory
    EXPECT_FALSE(picture->Level(0, 0).empty());
}

TEST(GateScreenTest, ReplacesTheLastBoxAndCatchesAllClicks) {
    Screen::SetDisplay({2400, 1080});
    int below = 0, yes = 0, no = 0;  // clicks
    const auto canvasBelow = UiKit::Canvas("below");
    // This button fills the screen below the box, and counts the taps that get through.
    UiKit::Fill(UiKit::Button(canvasBelow, "", [&] { ++below; })->Object()->Get<UiRect>());
    // The box shown next has to replace this one. The yes button of this one does nothing, so a
    // tap on it would leave the counter at 0.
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
    // 540 is half the height of the screen and 279 half that of the panel, and the result is 307.
    // The two buttons are 216 to the right and to the left of the middle at 1200.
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
        // Heights count from the bottom of the screen, so the upper edge of the name must be below
        // the lower edge of the logo.
        EXPECT_LT(name.Y + name.Height, logo.Y);
    });
}

// Describes the triangles of a draw call: their area, and the means of their positions, texture coordinates
// and colours. The vertices have different weights, so that their order matters.
std::string DescribeTriangles(const CanvasGeometry& geometry, const CanvasDraw& draw) {
    const auto indices = geometry.Indices.subspan(draw.FirstIndex, draw.IndexCount);
    const auto vertex = [&](std::size_t i) { return geometry.Vertices[indices[i]]; };
    std::array<double, 8> sums{};
    double weights = 0;
    double area = 0;
    for (std::size_t i = 0; i < indices.size(); ++i) {
        const auto [position, tint, uv] = vertex(i);
        // Weights run from 1 to 7 by the distance of the vertex from the first one of the draw
        // call. With equal weights, a different order of the same vertices would give the same
        // means.
        const double weight = 1 + (indices[i] - indices[0]) % 7;
        // Texture coordinates are small numbers. Times 1000, a change of 0.001 still shows in the
        // two decimals of the text.
        const double numbers[] = {position.X,     position.Y,     1000 * uv.X,    1000 * uv.Y,
                                  double(tint.R), double(tint.G), double(tint.B), double(tint.A)};
        for (std::size_t n = 0; n < sums.size(); ++n) sums[n] += weight * numbers[n];
        weights += weight;
        if (i % 3 != 0) continue;
        const Vec2 b = vertex(i + 1).Position - position;
        const Vec2 c = vertex(i + 2).Position - position;
        area += std::abs(b.X * c.Y - b.Y * c.X) / 2;
    }
    const std::size_t count = indices.size() / 3;
    std::string text = fmt::format("{} triangles of {} square pixels, means", count,
                                   ShortFixed(area / static_cast<double>(count), 2));
    for (const double sum : sums) text += " " + ShortFixed(sum / weights, 2);
    return text + '\n';
}

// A renderer that describes the moving shapes of the intro. The first line contains its picture or the tiles
// of it, the second one the grid, the edges of the tiles, and the streaks.
struct IntroRecorder : Drawing {
    using Drawing::Prepare;
    static inline std::string Shapes;
    static inline int PreparedMaterials = 0;
    void Prepare(const Asset<Material>&) override { ++PreparedMaterials; }
    void DrawCanvas(const CanvasGeometry& geometry) override {
        // The loading screen below the intro is drawn first. The moving shapes of the intro begin with the
        // image that its camera has drawn.
        const auto isPicture = [](const CanvasDraw& draw) { return bool(draw.Texture.As<RenderTexture>()); };
        auto draw = std::ranges::find_if(geometry.Draws, isPicture);
        // A frame without the intro's picture leaves the shapes as they were, so they are those of
        // the last frame that had it.
        if (draw == geometry.Draws.end()) return;
        Shapes.clear();
        for (; draw != geometry.Draws.end(); ++draw) Shapes += DescribeTriangles(geometry, *draw);
    }
};

// Notes which part of the screen the intro's picture covers, and the size of that picture.
struct PictureFinder : Drawing {
    static inline float Left, Right, Bottom, Top;
    static inline PixelSize Size;
    void DrawCanvas(const CanvasGeometry& geometry) override {
        // The limits start the wrong way round, so that the first vertex replaces all four. If no
        // picture is drawn, they stay far outside the screen, and the checks of the test fail.
        Left = Bottom = 1e9f;
        Right = Top = -1e9f;
        for (const CanvasDraw& draw : geometry.Draws) {
            const auto picture = draw.Texture.As<RenderTexture>();
            if (!picture) continue;
            Size = {picture->Width(), picture->Height()};
            for (const std::uint32_t index : geometry.Indices.subspan(draw.FirstIndex, draw.IndexCount)) {
                const Vec2 position = geometry.Vertices[index].Position;
                Left = std::min(Left, position.X);
                Right = std::max(Right, position.X);
                Bottom = std::min(Bottom, position.Y);
                Top = std::max(Top, position.Y);
            }
        }
    }
};

TEST(IntroStageTest, FitsTheScreenOfAPhoneThatIsUnfolded) {
    InFreshProcess([] {
        Screen::SetDisplay({2400, 1080});
        Drawing::Set(std::make_unique<PictureFinder>());
        IntroStage::Play({});
        for (int i = 0; i < 5; ++i) Frame::Run(0.1);
        Screen::SetDisplay({2200, 2000});
        for (const bool flips : {false, true}) {
            if (flips) Input::PressKey(Key::Space);
            Frame::Run(0.01);
            EXPECT_EQ(PictureFinder::Size, (PixelSize{2200, 2000}));
            EXPECT_NEAR(PictureFinder::Left, 0, 1) << flips;
            EXPECT_NEAR(PictureFinder::Right, 2200, 1) << flips;
            EXPECT_NEAR(PictureFinder::Bottom, 0, 1) << flips;
            EXPECT_NEAR(PictureFinder::Top, 2000, 1) << flips;
        }
    });
}

TEST(IntroStageTest, MovesAsRecorded) {
    InFreshProcess([] {
        Screen::SetDisplay({1600, 900});
        Random::SetSource(std::mt19937());
        Drawing::Set(std::make_unique<IntroRecorder>());
        IntroStage::Play({});
        std::string text;
        for (const double moment : {0.7, 1.7, 3.8, 4.0, 4.4, 4.7}) {
            // No event of the intro is a multiple of this time. Otherwise, rounding errors could move it by a
            // frame.
            while (Time::Unscaled() < moment) Frame::Run(0.047);
            text += fmt::format("after {} s\n", Fixed(moment, 1));
            if (const auto splash = SceneObject::Find("IntroSplash")) {
                const auto sweep = SceneObject::Find("Sweep")->Get<Image>();
                text += Testing::DescribeCanvas(splash) + "band " +
                        Fixed(sweep->Material->Get("_Band").Float(), 2) + '\n';
            }
            text += IntroRecorder::Shapes;
        }
        EXPECT_TRUE(Testing::IsAsRecorded("boot/screens/Intro.txt", text, Testing::CanvasTolerance));
        EXPECT_GT(IntroRecorder::PreparedMaterials, 10);  // so that they do not delay the game later
    });
}

TEST(ScreensTest, WorkWithoutPictures) {
    InFreshProcess([] {
        for (const char* name : {"bg", "bg_blur", "bg_loop", "logo"})
            Resources::Remove("login/" + std::string(name));
        const Testing::CaughtLog log;
        IntroStage::Play({});
        // Six seconds are enough for the whole intro: it flips by itself after less than 4
        // seconds, and is gone about 2 seconds later.
        for (int i = 0; i < 60; ++i) Frame::Run(0.1);
        EXPECT_FALSE(SceneObject::Find("IntroStage"));
        LoadingScreen::Draw("", 0, "");
        EXPECT_EQ(SceneObject::Find("Picture")->Get<Image>()->Tint, LoginArt::Night);
        GateScreen::Show(GateScreen::Kind::Forced, "title", "text", {"yes", {}}, {}, "");
        Frame::Run(0.1);
        EXPECT_EQ(SceneObject::Find("Bg")->Get<Image>()->Tint, LoginArt::Night);
        // A missing picture is no error here: a plain colour takes its place, and nothing is
        // logged.
        EXPECT_EQ(log.Lines(), std::vector<std::string>());
    });
}

TEST(IntroStageTest, CatchesTheTapsOfAPlayerWhoSkipsIt) {
    for (const double frame : {0.01, 0.4, 3.0})
        InFreshProcess([frame] {
            Screen::SetDisplay({2400, 1080});
            int clicks = 0;
            const auto showButton = [&] {
                const auto canvas = UiKit::Canvas("box", 3000);
                UiKit::Fill(
                    UiKit::Button(canvas, "close the app", [&] { ++clicks; })->Object()->Get<UiRect>());
            };
            const auto tap = [] {
                Input::Press({700, 300});
                Input::Release({700, 300});
            };
            IntroStage::Play(showButton);
            for (int i = 0; i < 4; ++i) Frame::Run(0.1);
            // Someone who taps quickly to skip the intro goes on for a moment after it has
            // flipped: five taps in a frame, for 0.9 seconds. None of them may press the button
            // that has just appeared.
            for (double time = 0; time < 0.9; time += frame) {
                for (int i = 0; i < 5; ++i) tap();
                Frame::Run(frame);
            }
            while (Input::IsTapped()) Frame::Run(frame);
            EXPECT_EQ(clicks, 0) << frame;
            // After 0.3 seconds without a tap, the next one is meant for the button and has to
            // work.
            for (double time = 0; time < 0.3; time += 0.1) Frame::Run(0.1);
            tap();
            Frame::Run(frame);
            EXPECT_EQ(clicks, 1) << frame;
        });
}

TEST(IntroStageTest, FlipsOnceAfterAWhileOrAtATap) {
    InFreshProcess([] {
        int flips = 0;
        IntroStage::Play([&] { ++flips; });
        Frame::Run(0.05);
        // A key so soon after the start is ignored: this one is pressed after 0.05 seconds, while
        // the next one, after 0.25 seconds, flips the screen.
        Input::PressKey(Key::Space);
        Frame::Run(0.1);
        EXPECT_EQ(flips, 0);
        Frame::Run(0.1);
        Input::PressKey(Key::Space);
        Frame::Run(0.05);
        EXPECT_EQ(flips, 1);
        // The stage is still there 1.8 seconds after the flip, and is removed within the next 0.15
        // seconds.
        for (int i = 0; i < 18; ++i) Frame::Run(0.1);
        EXPECT_TRUE(SceneObject::Find("IntroStage"));
        Frame::Run(0.15);
        EXPECT_FALSE(SceneObject::Find("IntroStage"));
        // The intro plays once in a process. A second call runs the action at once, without a
        // frame in between.
        IntroStage::Play([&] { ++flips; });
        EXPECT_EQ(flips, 2);
    });
    // This needs a process of its own, because in the one above the intro has already played.
    // Without a key, the flip comes between 3.6 and 3.75 seconds.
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

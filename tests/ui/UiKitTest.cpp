/*
 * Checks the parts and the behaviour of the controls with simulated input, and reads single texels
 * instead of comparing pictures. The tests without a fixture look at generated sprites, at the
 * text colours of buttons and at the command line, the last one in a process of its own. The
 * others share a canvas on a display with a narrower safe area. They add controls, run a frame so
 * that these are laid out, send input, and run another frame before they look at the result.
 */
#include "ui/UiKit.h"

#include <gtest/gtest.h>

#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "tests/support/CanvasText.h"
#include "tests/support/Recorded.h"

namespace Velmora::UI {
namespace {

using namespace Platform;

// Texels are stored row by row, and row 0 is at the bottom. The position is not checked, so it
// must lie within the texture.
int AlphaAt(const Sprite& sprite, int column, int row) {
    return sprite.Texture->Pixels()[static_cast<std::size_t>(row * sprite.Texture->Width() + column)].A;
}

TEST(UiKitTest, DrawsItsShapes) {
    const Sprite corners = UiKit::Round(28);
    EXPECT_EQ(corners.Texture->Width(), 60);
    // The border is one texel wider than the radius. Two borders and two texels between them give
    // the width: 29 + 2 + 29 = 60.
    EXPECT_EQ(corners.Border, 29);
    EXPECT_EQ(AlphaAt(corners, 0, 0), 0);
    EXPECT_EQ(AlphaAt(corners, 30, 30), 255);
    // The same radius must yield the same texture again, not a copy of it.
    EXPECT_EQ(UiKit::Round(28).Texture, corners.Texture);

    const Sprite ring = UiKit::Shape("ring");
    EXPECT_EQ(AlphaAt(ring, 64, 64), 0);
    EXPECT_EQ(AlphaAt(ring, 119, 64), 255);
    // A triangle is wide at its base, and points in the direction of its name.
    const Sprite up = UiKit::Shape("up"), down = UiKit::Shape("down");
    EXPECT_EQ(AlphaAt(up, 30, 32), 255);
    EXPECT_EQ(AlphaAt(up, 30, 96), 0);
    EXPECT_EQ(AlphaAt(down, 30, 96), 255);
    // The two points mirror each other around column 64: 64 + 22 = 86 and 64 - 22 = 42.
    EXPECT_EQ(AlphaAt(UiKit::Shape("right"), 86, 64), 255);
    EXPECT_EQ(AlphaAt(UiKit::Shape("left"), 42, 64), 255);
    // An unknown name gives an invisible sprite instead of an error. ASSERT stops at the first
    // wrong texel, or there could be thousands of messages.
    for (const Colour32& texel : UiKit::Shape("other").Texture->Pixels()) ASSERT_EQ(texel.A, 0);
}

TEST(UiKitTest, WritesReadableTextsOnButtons) {
    const auto canvas = UiKit::Canvas("colours");
    for (const Colour& face : {UiKit::Accent, UiKit::Good, UiKit::Bg, UiKit::CardHi, UiKit::Line}) {
        const Colour ink = UiKit::Button(canvas, "x", {}, face)->Object()->GetAll<Label>().at(0)->Tint;
        // Compares only the green parts. The alpha of the face darkens it as if it lay on black: a
        // green of 0.5 with an alpha of 0.5 counts as 0.25, so the ink needs more than 0.85.
        EXPECT_GT(std::abs(ink.G - face.G * face.A), 0.6f) << face.G;
    }
    Destroy(canvas->Object()->Parent());
}

struct UiKitScreen : testing::Test {
    UiKitScreen() {
        // The safe area leaves 100 pixels free on both sides, as 100 + 1720 = 1820. Its middle is
        // therefore still that of the display, (960, 540), where the tests tap.
        Screen::SetDisplay({1920, 1080}, {100, 0, 1720, 1080});
        Safe = UiKit::Canvas("test");
        Frame::Run(0.1);
    }
    ~UiKitScreen() override {
        // The handler is shared by all tests. One that is left behind would refer to local
        // variables of a test that has ended.
        UiKit::Click = {};
        Destroy(Safe->Object()->Parent());
        Frame::Run(0.1);
    }
    // Each step gets its own frame, so that the controls see the button go down before it goes up.
    static void Tap(Vec2 position) {
        Input::Press(position);
        Frame::Run(0.1);
        Input::Release(position);
        Frame::Run(0.1);
    }

    Ref<UiRect> Safe;
};

// ui/Controls.png shows how all of this looks.
TEST_F(UiKitScreen, ControlsConsistOfTheRecordedParts) {
    UiKit::Label(Safe, "text");
    UiKit::Label(Safe, "italic", 20, UiKit::Muted, TextAlign::UpperRight, FontStyle::BoldItalic);
    UiKit::Button(Safe, "button", {});
    UiKit::Input(Safe, "placeholder");
    UiKit::Check(Safe, "check box", true);
    UiKit::Dot(Safe, UiKit::Good);
    UiKit::Fill(UiKit::Panel(Safe, UiKit::Card, 0)->Box(), 30);
    Ref<ScrollView> list;
    const auto rows = UiKit::List(Safe, list);
    UiKit::Place(list, {0, 1}, {500, 400}, {20, -10});
    for (int i = 0; i < 2; ++i) UiKit::Panel(rows, UiKit::CardHi);
    Frame::Run(0.1);
    EXPECT_TRUE(Testing::IsAsRecorded("ui/Controls.txt", Testing::DescribeCanvas(Safe->Object()->Parent()),
                                      Testing::CanvasTolerance));
    // This point is over the list, which covers x = 120 to 620 and y = 670 to 1070, counted from
    // the lower left corner of the display.
    Input::Move({200, 900});
    Input::Scroll(-1);
    // Makes the rows higher than the 400 of the list, or there would be nothing to scroll. The
    // frame below handles both this and the turn of the wheel, which moves the rows by 40.
    rows->Object()->Child(0)->Get<UiRect>()->Size.Y = 1000;
    Frame::Run(0.01);
    EXPECT_EQ(rows->Position.Y, 40);
}

TEST_F(UiKitScreen, KeepsContentInTheSafeArea) {
    const auto first = Safe->Placement().Pixels();
    EXPECT_NEAR(first.X, 100, 0.01f);
    EXPECT_NEAR(first.Width, 1720, 0.01f);
    Screen::SetDisplay({1000, 500}, {0, 20, 1000, 480});
    Frame::Run(0.1);
    const auto now = Safe->Placement().Pixels();
    EXPECT_NEAR(now.Y, 20, 0.01f);
    EXPECT_NEAR(now.Width, 1000, 0.01f);
}

TEST(UiKitDeathTest, ReadsTheSafeAreaFromTheCommandLine) {
    // The test needs a new process, because the command line is read only once.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Runs in the new process. The exit code carries the result, because a failed expectation
    // there would not be counted here.
    const auto exitCode = [] {
        App::CommandLine = {"game", "-safearea", "10", "x", "30", "40"};
        Screen::SetDisplay({1000, 500});
        // The margins are left, right, bottom and top. The "x" is not a number and counts as 0, so
        // the width is 1000 - 10 - 0 = 990 and the height is 500 - 30 - 40 = 430.
        return UiKit::SafeArea() == Platform::Rect{10, 30, 990, 430} ? 0 : 1;
    };
    EXPECT_EXIT(std::exit(exitCode()), testing::ExitedWithCode(0), "");
}

TEST_F(UiKitScreen, CallsTheCommonClickBeforeTheActionOfAButton) {
    std::string ran;
    const auto button = UiKit::Button(Safe, "ok", [&] { ran += "own"; });
    UiKit::Place(button->Object()->Get<UiRect>(), {0.5f, 0.5f}, {200, 80});
    Frame::Run(0.1);
    const Vec2 middle{960, 540};
    // Otherwise, loading the scene would remove the canvas with the button.
    Safe->Object()->Parent()->SurviveLoads();
    Scenes::Load(Scenes::Add([] {}));  // buttons must react in all scenes
    Frame::Run(0.1);
    Tap(middle);
    UiKit::Click = [&] { ran += " click "; };
    Tap(middle);
    // The first tap finds no common handler and adds only "own". The second one adds " click " and
    // then "own".
    EXPECT_EQ(ran, "own click own");
}

TEST_F(UiKitScreen, AcceptsTypedTextAndTicks) {
    const auto input = UiKit::Input(Safe, "password", true);
    UiKit::Place(input->Object()->Get<UiRect>(), {0.5f, 0.5f}, {400, 80});
    const auto check = UiKit::Check(Safe, "remember me", true);
    // The box is centred at the lower edge, so it covers x = 760 to 1160 and y = 0 to 80.
    UiKit::Place(check->Object()->Get<UiRect>(), {0.5f, 0}, {400, 80});
    Frame::Run(0.1);
    // The field has to be selected before it takes typed text.
    Tap({960, 540});
    Input::Type("ab");
    Frame::Run(0.1);
    EXPECT_EQ(input->Text(), "ab");
    EXPECT_EQ(input->Shown->Text, "••");
    EXPECT_TRUE(check->IsChecked());
    Tap({760 + 27, 40});  // the square at the left end of the check box
    EXPECT_FALSE(check->IsChecked());
}

}  // namespace
}  // namespace Velmora::UI

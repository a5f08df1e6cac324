// Tests how the user interface reacts to several fingers, in fast and in slow frames.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <limits>
#include <map>
#include <sstream>
#include <tuple>

#include "platform/Frame.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"

namespace Velmora::Platform {
namespace {

// A banner of the immediate-mode GUI in the upper left corner, with the button G in its right half. It covers
// the button U of the same GUI. Its size depends on that of the screen.
class Banner : public Component {
  public:
    explicit Banner(std::string& clicks) : _clicks(clicks) {}
    bool IsVisible = true;
    void DrawGui() override {
        if (!IsVisible) return;
        const float size = 0.1f * static_cast<float>(Screen::Size().Width);
        // Neither texts nor transparent areas catch touches.
        Gui::Fill({0, 0, 10 * size, 10 * size}, {0, 0, 0, 0.3f});
        Gui::Text({0, 0, 10 * size, 10 * size}, "text", {});
        if (Gui::Button({0, 0, 2 * size, size}, "U", {})) _clicks += 'U';
        Gui::Fill({0, 0, 2 * size, size}, {0, 0, 0, 0.9f});
        if (Gui::Button({size, 0, size, size}, "G", {})) _clicks += 'G';
    }

  private:
    std::string& _clicks;
};

// Checks in each frame that the pointer reports the same as finger 0.
class PointerCheck : public Component {
  public:
    void Update() override {
        const auto stateOf = [](const Input::Touch& touch) {
            return std::tuple(touch.IsDown, touch.WentDown, touch.WentUp, touch.IsCancelled, touch.Position.X,
                              touch.Position.Y);
        };
        const Input::Touch& pointer = Input::CurrentPointer();
        const auto finger = std::ranges::find(Input::Touches(), 0, &Input::Touch::Finger);
        const Input::Touch none{.Position = pointer.Position};
        EXPECT_EQ(stateOf(pointer), stateOf(finger == Input::Touches().end() ? none : *finger));
    }
};

// On the screen are the buttons A and B, and a banner (P) with the button G. The banner covers the button H.
// All other places are empty. Clicks contains the buttons that were clicked.
class TouchTest : public testing::Test {
  protected:
    TouchTest() {
        Screen::SetDisplay({1000, 500});
        TheCanvas->Reference = {1000, 500};
        for (const char name : {'A', 'B', 'H'}) Add(name, Places.at(name));
        TheCanvas->Object()->Add<PointerCheck>();
        Frame::Run(0.1);
    }
    ~TouchTest() override {
        for (const Ref<Component>& component : {Ref<Component>(TheCanvas), Ref<Component>(Events)})
            Destroy(component->Object());
        Frame::Run(0.1);
    }

    Ref<Button> Add(char name, Vec2 position) {
        const auto rect = TheCanvas->NewChild(std::string(1, name));
        rect->AnchorMin = rect->AnchorMax = {0, 0};
        rect->Position = position;
        const auto button = rect->Object()->Add<Button>();
        button->Target = rect->Object()->Add<Image>();
        button->Clicked.Add([this, name] { Clicks += name; });
        return Buttons[name] = button;
    }
    bool IsDark(char name) const {
        if (name == 'G') return Gui::Drawn().rbegin()[1].Tint.R < 0.2f;  // the background of the last button
        return Buttons.at(name)->Target->StateTint.R < 0.9f;
    }

    // Plays what the fingers do. "1+A" means that finger 1 goes down on A, "1>B" that it moves to B, and "1-"
    // that it is lifted. "|" ends a frame, and "call" stands for a phone call, which takes the player to
    // another app.
    void Play(const std::string& script, double frameSeconds) {
        std::istringstream words(script);
        for (std::string word; words >> word;) {
            if (word == "|") {
                Frame::Run(frameSeconds);
                continue;
            }
            if (word == "call") {
                App::SetInBackground(true);
                App::SetInBackground(false);
                continue;
            }
            const int finger = word[0] - '0';
            Vec2& position = _fingers.at(static_cast<std::size_t>(finger));
            if (word[1] != '-') position = Places.at(word[2]);
            const auto report = word[1] == '+' ? Input::Press : word[1] == '>' ? Input::Move : Input::Release;
            report(position, finger);
        }
    }

    const std::map<char, Vec2> Places{{'A', {100, 100}}, {'B', {300, 100}}, {'G', {150, 450}},
                                      {'H', {50, 450}},  {'P', {50, 450}},  {'.', {450, 300}},
                                      {'1', {750, 450}}, {'2', {750, 350}}};
    std::string Clicks;
    std::map<char, Ref<Button>> Buttons;
    Ref<Canvas> TheCanvas = SceneObject::Create("canvas")->Add<Canvas>();
    Ref<EventSystem> Events = SceneObject::Create("events")->Add<EventSystem>();
    Ref<Banner> TheBanner = TheCanvas->Object()->Add<Banner>(Clicks);

  private:
    std::array<Vec2, 4> _fingers;
};

TEST_F(TouchTest, EachTapClicksWhatItTouched) {
    const struct {
        const char *What, *Script, *Clicks;
    } cases[] = {
        {"a thumb steers while others tap", "0+. | 1+A | 1- | 2+G | 2- | 0>B 1+B | 1- | 0-", "AGB"},
        {"three fingers hold three buttons", "0+A 1+B 2+G | | 1- | 0- 2-", "BAG"},
        {"a tap between two frames", "0+A 0- |", "A"},
        {"a tap on the GUI between two frames", "0+G 0- |", "G"},
        {"quick taps in one frame", "0+A 0- 0+A 0- 0+G 0- 0+B 1+A 0- 1- |", "AAGBA"},
        {"from one button to the next in one frame", "0+A | 0- 0+B | 0-", "AB"},
        {"a swipe from beside a button", "0+. 0>A 0- | 0+. 0>G 0-", ""},
        {"a swipe from one button to another", "0+A | 0>B | 0- | 0+G | 0>A | 0-", ""},
        {"a swipe away and back", "0+A | 0>. | 0>A | 0-", "A"},
        {"two thumbs that drum on a button",
         "0+A | 0- 1+A | 1- 0+A | 0- 1+A 1- | | 0+G | 0- 1+G | 1- 0+G | 0-", "AAAAGGG"},
        {"two fingers on the same button", "0+A 1+A | 1- | 0- | | 0+G 1+G | 1- | 0-", "AG"},
        {"a finger that rests beside the button that it pressed",
         "0+A 1+G | 0>. 1>. | 2+A | 2- | 2+G | 2- | 0- 1-", "AG"},
        {"on the banner, but beside its button", "0+P | 0-", ""},
        {"a phone call while fingers are down", "0+A 1+G | call | 0- 1- | 0>B |", ""},
        {"a phone call at the same time as the end of the touch", "0+A 1+G | 0- 1- call |", ""},
        {"quick taps just before a phone call", "0+A 0- 0+A 0- call | |", ""},
        {"a tap after a phone call", "0+A | call | 0+B | 0-", "B"},
        {"a finger whose end was not reported", "0+A | 0+B | | 0-", "B"},
        {"more taps of a finger in one frame than can wait",
         "0+A 0- 0+A 0- 1+G 1- 0+A 0- 0+B 0- 0+B 0- 0+B 0- 0+B 0- |", "ABGBBB"},
    };
    for (const double frame : {1 / 10.0, 1 / 60.0}) {
        for (const auto& [what, script, clicks] : cases) {
            Clicks.clear();
            Play(script, frame);
            for (int i = 0; i < 10; ++i) Frame::Run(frame);  // the last taps, and the buttons' colours
            EXPECT_EQ(Clicks, clicks) << what << ", " << frame;
            EXPECT_FALSE(IsDark('A') || IsDark('B')) << what << ", " << frame;
            EXPECT_TRUE(Input::Touches().empty()) << what << ", " << frame;
        }
    }
}

TEST_F(TouchTest, AButtonIsDarkOnlyWhileLiftingTheFingerWouldClickIt) {
    const std::pair<const char*, bool> steps[] = {{"0+A", true},    {"0>.", false}, {"0>A", true},
                                                  {"0- 1+A", true}, {"1-", false},  {"0+G", true},
                                                  {"0>.", false},   {"0>G", true},  {"0-", false}};
    for (const bool isPaused : {true, false}) {
        Time::SetPaused(isPaused);
        for (const auto& [step, isDark] : steps) {
            Play(step + std::string(" |"), 0.1);
            EXPECT_EQ(IsDark('A') || IsDark('G'), isDark) << step << (isPaused ? " in a pause" : "");
        }
    }
    // The colour changes evenly.
    Buttons['A']->Tints = {.Pressed = Colour::Black(), .FadeSeconds = 0.1f};
    Play("0+A | | |", 0.02);
    EXPECT_NEAR(Buttons['A']->Target->StateTint.R, 0.4f, 0.05f);
    Play("0-", 0.02);
}

// The GUI and the canvases change while a finger is on the screen.
TEST_F(TouchTest, AControlThatChangesUnderAFingerIsNotClicked) {
    const auto under = [this](const char* name, const char* place, const std::function<void()>& change) {
        Clicks.clear();
        Play(std::string("0+") + place + " | |", 0.1);
        change();
        Play("| | 0- | |", 0.1);
        EXPECT_EQ(Clicks, "") << name;
        EXPECT_TRUE(!Buttons['A'] || !IsDark('A')) << name;
    };
    TheBanner->IsVisible = false;
    Frame::Run(0.1);
    under("the banner appears", "G", [&] { TheBanner->IsVisible = true; });
    under("the banner disappears", "G", [&] { TheBanner->IsVisible = false; });
    const Ref<Button> a = Buttons['A'];
    under("moves away", "A", [&] { a->Object()->Get<UiRect>()->Position.Y += 200; });
    under("moves under the finger", "A", [&] { a->Object()->Get<UiRect>()->Position.Y -= 200; });
    under("hidden for a moment", "A", [&] {
        a->Object()->SetActive(false);
        Frame::Run(0.1);
        a->Object()->SetActive(true);
    });
    a->Tints.Disabled = Colour::White();
    under("unusable", "A", [&] { a->IsUsable = false; });
    a->IsUsable = true;
    under("event system off for a moment", "A", [&] {
        Events->SetEnabled(false);
        Frame::Run(0.1);
        Events->SetEnabled(true);
    });
    under("event system off while the finger is lifted", "A", [&] {
        Events->SetEnabled(false);
        Play("0- |", 0.1);
        Events->SetEnabled(true);
    });
    Play("0+B | 0- |", 0.1);
    EXPECT_EQ(Clicks, "B");
    under("another scene has begun", "A", [&] {
        Destroy(Events->Object());
        Events = SceneObject::Create("events")->Add<EventSystem>();
    });
    under("destroyed", "A", [&] { Destroy(a->Object()); });
    Buttons['B']->Clicked.Add([this] { Destroy(TheCanvas->Object()); });
    Play("0+B 1+H | 0- | 1- |", 0.1);
    EXPECT_EQ(Clicks, "B");
    TheCanvas = SceneObject::Create("canvas")->Add<Canvas>();
}

TEST_F(TouchTest, TapsHitTheRightButtonWhileTheScreenChanges) {
    for (const char place : {'A', 'G'}) {
        // The phone is turned, and touched before it shows the new image.
        Clicks.clear();
        Screen::SetDisplay({500, 1000});
        Frame::Run(0.1);
        Screen::SetDisplay({1000, 500});
        Play(std::string("0+") + place + " | 0- |", 0.1);
        EXPECT_EQ(Clicks, std::string(1, place));
        // The finger goes down before or after the change, and is lifted immediately or in the next frame.
        for (const auto& [isDownBefore, rests] : {std::pair(true, false), {true, true}, {false, true}}) {
            Clicks.clear();
            Screen::SetDisplay({1000, 500});
            Frame::Run(0.1);
            if (isDownBefore) Input::Press(Places.at(place));
            if (isDownBefore) Frame::Run(0.1);
            Screen::SetDisplay({2000, 1000});
            if (!isDownBefore) Input::Press(Places.at(place) * 2);
            if (rests) Frame::Run(0.1);
            Input::Release(Places.at(place) * 2);
            Frame::Run(0.1);
            EXPECT_EQ(Clicks, std::string(1, place)) << isDownBefore << rests;
        }
    }
}

// ---- Lists

class ListTest : public TouchTest {
  protected:
    // The list is on the right half of the screen. It has 50 rows with a height of 100 units, each with a
    // button. The places 1 and 2 are on the first two rows.
    ListTest() {
        List->AnchorMin = {0.5f, 0};
        List->AnchorMax = {1, 1};
        List->Size = {};
        List->Object()->Add<Image>();
        const auto rows = List->NewChild<Column>("rows");
        rows->AnchorMin = {0, 1};
        rows->AnchorMax = {1, 1};
        rows->Pivot = {0.5f, 1};
        List->Content = rows;
        for (int i = 0; i < 50; ++i) {
            const auto row = rows->NewChild("row");
            row->Object()->Add<Image>();
            row->Object()->Add<Button>()->Clicked.Add([this] { Clicks += 'R'; });
        }
        Frame::Run(0.1);
    }
    float& Scrolled() const { return List->Content->Position.Y; }
    void Wait(double seconds, double frame) const {
        for (double time = 0; time < seconds; time += frame) Frame::Run(frame);
    }
    // Moves finger 0 up by 200 pixels in 0.1 s, and holds it still for `rest` seconds before it is lifted.
    // Its first movement is `start` seconds after the beginning of a frame.
    void Flick(double frame, double start, double rest) const {
        constexpr double step = 1 / 120.0;  // between two reports of the display
        Input::Press({750, 100});
        double frameEnd = frame - start;
        for (int i = 1; i <= 12 + static_cast<int>(std::lround(rest / step)); ++i) {
            for (; i * step > frameEnd; frameEnd += frame) Frame::Run(frame);
            Input::Move({750, 100 + 200 * std::min(i / 12.0f, 1.0f)});
        }
        Input::Release({750, 300});
        Frame::Run(frame);
    }

    Ref<ScrollView> List = TheCanvas->NewChild<ScrollView>("list");
};

TEST_F(ListTest, AFlickMovesAListEquallyFarInFastAndInSlowFrames) {
    for (const double rate : {10, 30, 60, 120}) {
        for (const double start : {0.0, 0.3, 0.7}) {
            // The finger may be lifted one or two frames after its last movement.
            for (const double rest : {0.0, 1 / 60.0, 2 / 60.0}) {
                Scrolled() = 0;
                Flick(1 / rate, start / rate, rest);
                Wait(4, 1 / rate);
                EXPECT_NEAR(Scrolled(), 1050, 400) << rate << ' ' << start << ' ' << rest;
            }
        }
        Scrolled() = 0;
        Flick(1 / rate, 0, 0.25);  // holding the finger still stops the list
        Wait(4, 1 / rate);
        EXPECT_NEAR(Scrolled(), 200, 1) << rate;
    }
    EXPECT_EQ(Clicks, "");
}

TEST_F(ListTest, ATouchStopsAMovingListAndClicksNothing) {
    // Each row contains another list at its right end.
    const auto rows = List->Content->Object();
    for (std::size_t i = 0; i < rows->ChildCount(); ++i) {
        const auto inner = rows->Child(i)->Get<UiRect>()->NewChild<ScrollView>("inner");
        inner->AnchorMin = inner->AnchorMax = inner->Pivot = {1, 0.5f};
        inner->Object()->Add<Image>();
    }
    for (const double frame : {1 / 10.0, 1 / 60.0}) {
        const auto tap = [&](float x, double seconds = 0.3) {
            Clicks.clear();
            Input::Press({x, 250});
            Frame::Run(frame);
            const float stopped = Scrolled();
            Wait(seconds, frame);
            Input::Release({x, 250});
            Wait(0.3, frame);
            EXPECT_EQ(Scrolled(), stopped);
            return Clicks;
        };
        for (const float x : {750.0f, 950.0f}) {  // beside and on the list in a row
            Scrolled() = 0;
            Flick(frame, 0, 0);
            Wait(0.5, frame);
            EXPECT_EQ(tap(x), "") << frame << ' ' << x;
            EXPECT_EQ(tap(x), "R") << frame << ' ' << x;
            Flick(frame, 0, 0);
            Wait(2.2, frame);  // the list seems to stand still, but still creeps on
            EXPECT_EQ(tap(x), "R") << frame << ' ' << x;
            Flick(frame, 0, 0);
            EXPECT_EQ(tap(x, 0), "") << "a short tap, " << frame << ' ' << x;
        }
    }
}

TEST_F(ListTest, AFingerMayMoveALittleDuringATap) {
    for (const auto& [height, longest] : {std::pair(500, 12.0f), std::pair(1000, 20.0f)}) {
        Screen::SetDisplay({2 * height, height});
        Frame::Run(0.1);
        const Vec2 middle{1.5f * static_cast<float>(height), 0.5f * static_cast<float>(height)};
        for (const float distance : {longest, longest + 1}) {
            Clicks.clear();
            Input::Press(middle);
            Frame::Run(0.1);
            Input::Release({middle.X, middle.Y + distance});
            Wait(3, 0.1);
            EXPECT_EQ(Clicks, distance > longest ? "" : "R") << height;
        }
    }
}

TEST_F(ListTest, MovesInAPauseOfTheGame) {
    Time::SetPaused(true);
    constexpr float end = 4500;
    Scrolled() = 0;
    Flick(1 / 60.0, 0, 0);
    Wait(0.1, 1 / 60.0);
    EXPECT_GT(Scrolled(), 250);
    Scrolled() = end;
    Flick(1 / 60.0, 0, 0);
    EXPECT_GT(Scrolled(), end);
    Wait(2, 1 / 60.0);
    EXPECT_EQ(Scrolled(), end);
    Time::SetPaused(false);
}

// The game shows another tab, or the newest line of a chat.
TEST_F(ListTest, StopsWhereTheGameScrollsIt) {
    const auto rows = List->Content;
    // Adds a row, and scrolls to the end, which is above the top if the content is shorter than the list.
    const auto addLine = [&] {
        rows->NewChild("line");
        Scrolled() = 100 * static_cast<float>(rows->Object()->ChildCount()) - 500;
        return std::max(0.0f, Scrolled());
    };
    for (const double frame : {1 / 10.0, 1 / 60.0}) {
        const auto expectAt = [&](float position, const char* what) {
            for (int i = 0; i < 10; ++i) {
                Frame::Run(frame);
                EXPECT_EQ(Scrolled(), position) << what << ", " << frame;
            }
        };
        Flick(frame, 0, 0);
        Scrolled() = 0;
        expectAt(0, "to the top");
        Flick(frame, 0, 0);
        expectAt(addLine(), "to a new line");

        Clicks.clear();
        Flick(frame, 0, 0);
        Scrolled() = 0;
        Play("0+1 | 0- |", frame);
        EXPECT_EQ(Clicks, "R") << "A list that has stopped ignores a tap.";

        // While a finger drags the list, it follows the finger from its new position.
        Input::Press({750, 100});
        Frame::Run(frame);
        Input::Move({750, 200});
        Frame::Run(frame);
        Scrolled() = 1000;
        Input::Move({750, 250});
        Frame::Run(frame);
        EXPECT_EQ(Scrolled(), 1050);
        Input::Release({750, 250});
        Wait(0.3, frame);
        EXPECT_GT(Scrolled(), 1060) << "The list does not move on.";
    }
    while (rows->Object()->ChildCount() > 2) Destroy(rows->Object()->Child(0));
    for (int i = 0; i < 5; ++i) {
        const float end = addLine();
        Frame::Run(0.01 * (i + 1));
        EXPECT_EQ(Scrolled(), end) << i;
    }
}

TEST_F(ListTest, IsNeverDrawnBeyondTheEndToWhichTheGameScrollsIt) {
    struct Jumper : Component {
        Ref<UiRect> Rows;
        float Target = 0;
        void LateUpdate() override { Rows->Position.Y = Target; }
    };
    const auto jumper = List->Object()->Add<Jumper>();
    jumper->Rows = List->Content;
    using Limits = std::numeric_limits<float>;
    for (const auto& [target, position] :
         {std::pair(1e6f, 4500), {1e9f, 4500}, {Limits::infinity(), 4500}, {Limits::quiet_NaN(), 0}}) {
        jumper->Target = target;
        Frame::Run(0.1);
        EXPECT_EQ(Scrolled(), position) << target;
    }
}

TEST_F(ListTest, ASliderFollowsOnlyTapsAndFingersThatMoveSidewaysFirst) {
    struct Slider : Control {
        float Value = 0;
        bool IsPressed = false;
        Slider() { IsDraggedSideways = true; }
        void OnPressed(Vec2 position) override {
            Value = position.X;
            IsPressed = true;
        }
        void OnDragged(Vec2 position) override { Value = position.X; }
        void OnClicked() override {
            EXPECT_TRUE(std::exchange(IsPressed, false)) << "OnClicked was called without OnPressed.";
        }
    };
    const auto row = List->Content->Object()->Child(0);
    Destroy(row->Get<Button>());
    const auto slider = row->Add<Slider>();
    for (const double frame : {1 / 10.0, 1 / 60.0}) {
        const auto drag = [&](std::initializer_list<Vec2> path) {
            Scrolled() = 0;
            Input::Press({750, 450});
            for (const Vec2 position : path) {
                Frame::Run(frame);
                Input::Move(position);
            }
            Frame::Run(frame);
            const float scrolled = Scrolled();
            Input::Release(*(path.end() - 1));
            Frame::Run(frame);
            return scrolled;
        };
        EXPECT_EQ(drag({{780, 455}, {850, 480}, {900, 300}}), 0);
        EXPECT_EQ(slider->Value, 150);
        EXPECT_EQ(drag({{850, 480}}), 0) << "in a single frame";
        EXPECT_EQ(slider->Value, 100);
        // The finger trembles sideways before it scrolls.
        EXPECT_EQ(drag({{755, 450}, {760, 480}, {900, 490}}), 40);
        EXPECT_EQ(slider->Value, 100) << "The slider follows a finger that scrolls.";
        Input::Press({760, 450});
        Frame::Run(frame);
        Input::CancelTouches();
        Frame::Run(frame);
        EXPECT_EQ(slider->Value, 100) << "The slider follows a touch that was cancelled.";
        EXPECT_EQ(drag({{755, 450}}), 0);
        EXPECT_EQ(slider->Value, 5) << "A tap does not move the slider.";
        // A finger is lifted just below the slider, while another one pulls the list down to it.
        slider->IsPressed = false;
        Input::Press({750, 405});
        Play("1+2 |", frame);
        Input::Release({750, 395});
        Play("1>. 1- |", frame);
        Wait(1, frame);
    }
}

TEST_F(ListTest, SeveralFingersDoNotDisturbEachOther) {
    const auto other = TheCanvas->NewChild<ScrollView>("other");
    other->AnchorMin = {0, 0};
    other->AnchorMax = {0.5f, 1};
    other->Size = {};
    other->Object()->Add<Image>();
    other->Content = other->NewChild("content");
    other->Content->Size = {100, 5000};
    other->Content->AnchorMin = other->Content->AnchorMax = other->Content->Pivot = {0, 1};
    Scrolled() = 1000;
    const auto report = [](void (*what)(Vec2, int), float y) {
        what({750, y}, 0);
        what({900, y}, 1);
        what({250, y}, 2);
        Frame::Run(0.1);
    };
    report(Input::Press, 100);
    report(Input::Move, 150);
    EXPECT_EQ(Scrolled(), 1050);  // two fingers hold this list
    EXPECT_EQ(other->Content->Position.Y, 50);
    Input::Release({750, 150}, 0);
    Frame::Run(0.1);
    Input::Move({900, 200}, 1);
    Frame::Run(0.1);
    EXPECT_EQ(Scrolled(), 1100);
    App::SetInBackground(true);  // the fingers are never lifted
    App::SetInBackground(false);
    Scrolled() = -100;
    Wait(3, 0.1);
    EXPECT_EQ(Scrolled(), 0);
    // One finger rests on a button while another one scrolls.
    Input::Press({750, 190}, 0);
    Input::Press({900, 100}, 1);
    for (const float y : {100, 120, 140}) {
        Input::Move({900, y}, 1);
        Frame::Run(0.1);
    }
    EXPECT_EQ(Scrolled(), 40);
    Input::Release({750, 190}, 0);
    Input::Release({900, 140}, 1);
    Frame::Run(0.1);
    EXPECT_EQ(Clicks, "");
}

TEST_F(ListTest, DoesNotJumpAfterAControlHasTurnedOffTheEventSystem) {
    struct TurnsOffEvents : Control {
        Ref<EventSystem> Events;
        void OnPressed(Vec2) override { Events->SetEnabled(false); }
    };
    Buttons['A']->Object()->Add<TurnsOffEvents>()->Events = Events;
    Destroy(Buttons['A']);
    Input::Press({750, 100});
    Frame::Run(0.1);
    Input::Move({750, 200});
    Input::Press(Places.at('A'), 1);
    Frame::Run(0.1);
    Input::Release({750, 200});
    Input::Release(Places.at('A'), 1);
    Frame::Run(0.1);
    Events->SetEnabled(true);
    Input::Press({750, 100});
    Frame::Run(0.1);
    Input::Move({750, 130});
    Frame::Run(0.1);
    EXPECT_EQ(Scrolled(), 30);
    Input::Release({750, 130});
}

// ---- The phone's keyboard

// Writes down when the keyboard is opened and closed. At these moments, a real phone moves its image, so that
// a finger is suddenly over another part of it.
struct PhoneWithKeyboard : Host {
    explicit PhoneWithKeyboard(std::string& calls) : Calls(calls) {}
    void ShowKeyboard(bool show) override { Calls += show ? "open " : "close "; }
    std::string& Calls;
};

TEST_F(ListTest, TheKeyboardFollowsTapsOnly) {
    std::string calls;
    Host::Set(std::make_unique<PhoneWithKeyboard>(calls));
    const auto addInput = [](const Ref<Button>& button) {
        const auto object = button->Object();
        Destroy(button);
        return object->Add<TextInput>();
    };
    const auto rows = List->Content->Object();
    const auto first = addInput(rows->Child(0)->Get<Button>());
    const auto second = addInput(rows->Child(1)->Get<Button>());
    first->Ended.Add([&](const std::string&) { calls += "ended "; });
    const auto after = [&](const std::string& script) {
        calls.clear();
        Play(script + " |", 0.1);
        return calls;
    };
    EXPECT_EQ(after("0+1 | 0>2 | 0-"), "");  // scrolls
    Wait(1, 0.1);
    EXPECT_EQ(after("0+1 |"), "");
    EXPECT_EQ(after("0-"), "open ");
    EXPECT_EQ(after("0+2 | 0-"), "ended open ");
    EXPECT_TRUE(second->IsSelected());
    EXPECT_EQ(after("0+A | 0>. | 0-"), "");
    EXPECT_EQ(after("0+A |"), "");  // closing the keyboard now would move the button
    EXPECT_EQ(after("0-"), "close ");
    EXPECT_EQ(Clicks, "A");
    EXPECT_EQ(after("0+1 0-"), "open ");
    EXPECT_EQ(after("0+G |"), "");
    EXPECT_EQ(after("0-"), "ended close ");
    // The return key can lead to the next field, too.
    first->Ended.Add([&](const std::string&) { second->Select(); });
    after("0+1 0-");
    Input::Type("\n");
    EXPECT_EQ(after(""), "ended open ");
    after("0+1 | 0-");
    after("0+A | 0-");
    EXPECT_TRUE(second->IsSelected() && !Buttons['A']->IsSelected());
    Input::Type("\n");
    EXPECT_EQ(after(""), "close ");
    Host::Set(std::make_unique<Host>());
}

}  // namespace
}  // namespace Velmora::Platform

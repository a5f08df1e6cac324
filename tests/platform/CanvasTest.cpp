// Tests of the user interface: the positions of rectangles, taps and typing, and the triangles that the
// renderer gets.
#include <gtest/gtest.h>

#include <array>

#include "base/Numbers.h"
#include "platform/Frame.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/TextLayout.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "tests/support/CaughtLog.h"

namespace Velmora::Platform {

// GoogleTest finds this function by the namespace of its argument, so it stays outside of the
// unnamed namespace below. A failed comparison then shows x, y, width and height.
void PrintTo(const Rect& r, std::ostream* out) {
    *out << r.X << ' ' << r.Y << ' ' << r.Width << ' ' << r.Height;
}

namespace {

// Gives each test a display of 1000 by 500 pixels and a canvas of 500 by 250 units, so one unit is
// two pixels. Rectangles are set in units, while Input and Placement().Pixels() use pixels that
// count from the lower left corner. The canvas and the event system are members with initializers,
// so they exist before the constructor's body uses them.
class CanvasTest : public testing::Test {
  protected:
    CanvasTest() {
        Screen::SetDisplay({1000, 500});
        TheCanvas->Reference = {500, 250};
    }
    // Destroying the canvas also removes what a test has put below it. Objects created beside it,
    // such as a second canvas, have to be destroyed by the test itself.
    ~CanvasTest() override {
        Destroy(TheCanvas->Object());
        Destroy(Events->Object());
        Frame::Run(0.1);
    }

    // Uses one point as both anchors and as pivot, so the panel sticks to that point of its
    // parent: {1, 0} puts its lower right corner at the parent's, moved by the position.
    static Ref<Image> Panel(const Ref<UiRect>& parent, Vec2 anchor, Vec2 size, Vec2 position = {}) {
        const auto rect = parent->NewChild("panel");
        rect->AnchorMin = rect->AnchorMax = rect->Pivot = anchor;
        rect->Size = size;
        rect->Position = position;
        return rect->Object()->Add<Image>();
    }
    // The handler keeps a reference to the counter, so the button must not be clicked after the
    // counter has gone out of scope.
    static Ref<Button> ButtonOn(const Ref<Image>& image, int& clicks) {
        const auto button = image->Object()->Add<Button>();
        button->Target = image;
        button->Clicked.Add([&clicks] { ++clicks; });
        return button;
    }
    // Press and release get a frame each, so the event system sees them one after the other, as
    // with a real finger.
    static void Tap(Vec2 position) {
        Input::Press(position);
        Frame::Run(0.1);
        Input::Release(position);
        Frame::Run(0.1);
    }

    Ref<Canvas> TheCanvas = SceneObject::Create("canvas")->Add<Canvas>();
    Ref<EventSystem> Events = SceneObject::Create("events")->Add<EventSystem>();
};

TEST_F(CanvasTest, ComputesRectanglesFromAnchorsOffsetsAndScale) {
    const auto corner = Panel(TheCanvas, {1, 0}, {100, 50}, {-10, 20})->Box();
    // In units, the lower right corner is at (500 - 10, 20), so the left edge is at 490 - 100 =
    // 390. Twice (390, 20, 100, 50) gives these pixels.
    EXPECT_EQ(corner->Placement().Pixels(), (Rect{780, 40, 200, 100}));

    const auto filling = corner->NewChild("filling");
    filling->AnchorMin = {0, 0};
    filling->AnchorMax = {1, 1};
    // The first offset belongs to the lower left corner and the second to the upper right one. The
    // edges go from 780 + 10 = 790 to 980 - 30 = 950, and from 40 + 10 = 50 to 140 - 10 = 130.
    filling->SetOffsets({5, 5}, {-15, -5});
    EXPECT_EQ(filling->Placement().Pixels(), (Rect{790, 50, 160, 80}));
    filling->Object()->SetLocalScale({0.5f, 0.5f, 1});  // about its centre
    EXPECT_EQ(filling->Placement().Pixels(), (Rect{830, 70, 80, 40}));

    TheCanvas->Reference = {1920, 1080};
    TheCanvas->Match = 0.6f;
    // Match weighs the two ratios by powers: 0 would take only the width and 1 only the height.
    // Here the ratios are about 0.521 and 0.463, and the scale lies between them, at about 0.485.
    EXPECT_NEAR(TheCanvas->Scale(), std::pow(1000 / 1920.0, 0.4) * std::pow(500 / 1080.0, 0.6), 1e-5);
}

TEST_F(CanvasTest, OnlyTheTopmostGraphicThatCatchesClicksGetsThem) {
    int low = 0, high = 0;
    ButtonOn(Panel(TheCanvas, {0.5f, 0.5f}, {100, 100}), low);
    const auto cover = Panel(TheCanvas, {0.5f, 0.5f}, {50, 50});
    const auto button = ButtonOn(cover, high);
    const auto label = Panel(cover->Box(), {0.5f, 0.5f}, {20, 20});  // a part of the button

    // The tap hits the small panel, which has no button of its own. The click goes up to the
    // button of its parent, and not to the lower button behind it.
    Tap({500, 250});
    EXPECT_EQ(std::pair(low, high), std::pair(0, 1));
    Input::Press({500, 250});
    Frame::Run(0.1);
    EXPECT_LT(cover->CurrentTint().R, 0.8f);  // a pressed button is darker
    // This place is still on the lower button, which reaches from 400 to 600. It gets no click
    // either, because the press did not begin on it.
    Input::Release({420, 250});               // outside of the button
    Frame::Run(0.1);
    EXPECT_EQ(std::pair(low, high), std::pair(0, 1));
    // A button that is not usable still covers what lies behind it, so neither counter changes.
    button->IsUsable = false;
    Tap({500, 250});
    EXPECT_EQ(std::pair(low, high), std::pair(0, 1));
    // Both have to let clicks through. The small panel alone would still catch the tap.
    cover->CatchesClicks = label->CatchesClicks = false;
    Tap({500, 250});
    EXPECT_EQ(std::pair(low, high), std::pair(1, 1));
    const auto over = SceneObject::Create("over")->Add<Canvas>();
    // The higher order puts this canvas in front. Its panel has no button, yet it keeps the tap
    // from the canvas behind.
    over->Order = 1;
    Panel(over, {0.5f, 0.5f}, {5000, 5000});
    Tap({500, 250});
    EXPECT_EQ(low, 1);
    Destroy(over->Object());
    Tap({500, 250});
    EXPECT_EQ(low, 2);
}

TEST_F(CanvasTest, ButtonsShowTheirStateByTheirTint) {
    int clicks = 0;
    const auto image = Panel(TheCanvas, {0.5f, 0.5f}, {100, 50});  // pixels (400, 200) to (600, 300)
    const auto button = ButtonOn(image, clicks);
    const auto grey = [](float light) { return Colour{light, light, light, 1}; };
    button->Tints = {
        .Highlighted = grey(0.9f), .Pressed = grey(0.8f), .Selected = grey(0.7f), .Disabled = grey(0.6f)};
    // One frame of 0.1 seconds is enough for the tint to arrive at its new value, so the exact
    // numbers can be compared. The tints are grey, so the red part stands for all three.
    const auto lightAfterFading = [&] {
        Frame::Run(0.1);
        return image->CurrentTint().R;
    };
    Input::Move({10, 10});
    EXPECT_FLOAT_EQ(lightAfterFading(), 1);
    Input::Move({500, 250});
    EXPECT_FLOAT_EQ(lightAfterFading(), 0.9f);
    Input::Press({500, 250});
    EXPECT_FLOAT_EQ(lightAfterFading(), 0.8f);
    Input::Release({500, 250});
    // After the click the button is both selected and under the pointer. The tint for the pointer
    // wins; the one for the selection shows when the pointer has left.
    EXPECT_FLOAT_EQ(lightAfterFading(), 0.9f);
    Input::Move({10, 10});
    EXPECT_FLOAT_EQ(lightAfterFading(), 0.7f);  // the last click selected the button
    Input::Press({10, 10});
    // A press on an empty place takes the selection away, so the button returns to its normal
    // tint, which was left at white.
    EXPECT_FLOAT_EQ(lightAfterFading(), 1);
    button->IsUsable = false;
    EXPECT_FLOAT_EQ(lightAfterFading(), 0.6f);
    Input::Release({10, 10});
}

TEST_F(CanvasTest, ListsStackTheirRowsScrollAndClip) {
    const auto view = TheCanvas->NewChild<ScrollView>("view");
    view->Size = {200, 100};  // pixels (300, 150) to (700, 350)
    view->Object()->Add<Image>()->Tint = Colour::Clear();
    const auto content = view->NewChild<Column>("content");
    content->AnchorMin = {0, 1};
    content->AnchorMax = {1, 1};
    content->Pivot = {0.5f, 1};
    content->Size = {};
    content->Spacing = 10;
    view->Content = content;
    int first = 0, last = 0;
    const auto top = Panel(content, {0.5f, 0.5f}, {1, 60});
    ButtonOn(top, first);
    // A row that is switched off must take neither height nor spacing. Otherwise the lower row
    // would lie 70 units further down.
    Panel(content, {0, 0}, {1, 60})->Object()->SetActive(false);
    const auto low = Panel(content, {0.5f, 1}, {1, 80});
    ButtonOn(low, last);
    Frame::Run(0.1);
    // The column gives its rows the full width of 400 pixels and stacks them from the top: 350 -
    // 120 = 230. After a gap of 20, the lower row begins at 210 - 160 = 50.
    EXPECT_EQ(top->Box()->Placement().Pixels(), (Rect{300, 230, 400, 120}));
    EXPECT_EQ(low->Box()->Placement().Pixels(), (Rect{300, 50, 400, 160}));
    Tap({500, 100});  // on the lower button, but outside of the visible part
    EXPECT_EQ(last, 0);

    // Each step gets its own frame, so the list sees a press, a movement and a release, and not
    // just the last position.
    const auto drag = [](float from, float to) {
        Input::Press({500, from});
        Frame::Run(0.1);
        Input::Move({500, to});
        Frame::Run(0.1);
        Input::Release({500, to});
        Frame::Run(0.1);
    };
    // These two drags enclose the limit between a tap and a drag: 12 pixels still click, while 13
    // scroll.
    drag(300, 312);
    EXPECT_EQ(first, 1);  // a finger moves a little while it taps
    drag(300, 313);
    drag(300, 900);       // far beyond the end
    EXPECT_EQ(first, 1);  // the list was scrolled, and the button not clicked
    for (int i = 0; i < 30; ++i) Frame::Run(0.1);
    // The content is 60 + 10 + 80 = 150 units high and the view 100, so the list can move by 50
    // units, or 100 pixels. The lower row ends at 50 + 100 = 150, the lower edge of the view.
    EXPECT_EQ(low->Box()->Placement().Pixels(), (Rect{300, 150, 400, 160}));
    Tap({500, 160});
    EXPECT_EQ(last, 1);
}

TEST_F(CanvasTest, ListsFollowTheWheelAndTheFingerAndMoveOn) {
    const auto view = TheCanvas->NewChild<ScrollView>("view");
    view->Size = {200, 100};
    view->Sensitivity = 30;
    view->Object()->Add<Image>();
    const auto list = view->NewChild("list");
    list->AnchorMin = list->AnchorMax = list->Pivot = {0.5f, 1};
    list->Size = {200, 500};
    view->Content = list;
    // A reference to the field itself, so it shows the current position after each frame.
    const float& y = list->Position.Y;
    const auto moveTo = [](float pixel) {
        Input::Move({500, pixel});
        Frame::Run(0.1);
    };
    Input::Press({500, 300});
    Frame::Run(0.1);
    moveTo(260);
    EXPECT_FLOAT_EQ(y, -20);  // a unit has two pixels
    moveTo(220);
    EXPECT_FLOAT_EQ(y, -30);  // beyond its end, the list follows only half as far
    Input::Release({500, 220});
    for (int i = 0; i < 20; ++i) Frame::Run(0.1);
    EXPECT_EQ(y, 0);

    Input::Scroll(-2);
    Frame::Run(0.1);
    // Two steps of the wheel with a sensitivity of 30 units. A negative step moves the list up,
    // towards its later rows.
    EXPECT_FLOAT_EQ(y, 60);
    Input::Press({500, 200});
    Frame::Run(0.1);
    moveTo(240);
    // The finger rests for a frame, so the speed after the release comes from the last movement.
    Frame::Run(0.1);
    EXPECT_FLOAT_EQ(y, 80);
    moveTo(280);
    Input::Release({500, 280});
    Frame::Run(0.1);
    // The list moves on and slows down.
    const auto positions = [&y] {
        std::string text;
        for (int i = 0; i < 10; ++i) {
            text += Fixed(y, 0) + " ";
            Frame::Run(0.1);
        }
        return text;
    };
    EXPECT_EQ(positions(), "112 122 130 137 142 147 150 153 156 158 ");
    // It springs back if it moves beyond its end.
    Input::Press({500, 160});
    Frame::Run(0.1);
    for (const float pixel : {220, 340, 700}) moveTo(pixel);
    Input::Release({500, 700});
    // The moves add up to 540 pixels, or 270 units, and bring the list to 429. The content is 500
    // high and the view 100, so the end is at 400. The speed first carries the list on to 442,
    // then it is pulled back.
    EXPECT_EQ(positions(), "429 442 413 404 401 400 400 400 400 400 ");
}

TEST_F(CanvasTest, TypingChangesATextInputAndATapChangesAToggle) {
    const auto field = Panel(TheCanvas, {0.5f, 0.5f}, {200, 40});
    const auto text = field->Box()->NewChild("text");
    const auto hint = field->Box()->NewChild("hint");
    text->Size = hint->Size = {200, 40};
    const auto input = field->Object()->Add<TextInput>();
    input->Shown = text->Object()->Add<Label>();
    input->Shown->Style.Align = TextAlign::MiddleLeft;
    input->Placeholder = hint->Object()->Add<Label>();
    input->Mask = u'•';
    std::string changed, ended;
    input->Changed.Add([&](const std::string& now) { changed = now; });
    input->Ended.Add([&](const std::string& now) { ended = now; });
    Input::Type("lost");
    Frame::Run(0.1);
    // Nothing is selected yet, so the typed letters go nowhere and the placeholder stays.
    EXPECT_TRUE(input->Text().empty() && input->Placeholder->IsEnabled());
    Tap({500, 250});
    // The first backspace removes the x. The second has to remove the whole emoji, which takes two
    // units in UTF-16; half of it would leave a broken text. The Thai syllable consists of three
    // characters, so the mask shows three dots.
    Input::Type("กี่x\b😀\b");
    Frame::Run(0.1);
    EXPECT_EQ(changed, "กี่");
    EXPECT_EQ(input->Shown->Text, "•••");
    EXPECT_FALSE(input->Placeholder->IsEnabled());
    Input::Press({301, 250});  // dragging from the left to the right end selects the whole text
    Frame::Run(0.1);
    Input::Release({690, 250});
    Frame::Run(0.1);
    // The letters replace the selected text. The line break ends the typing and does not become a
    // part of the text.
    Input::Type("ab\n");
    Frame::Run(0.1);
    EXPECT_EQ(ended, "ab");

    const auto box = Panel(TheCanvas, {0, 0}, {40, 40});
    const auto tick = Panel(box->Box(), {0.5f, 0.5f}, {20, 20});
    const auto toggle = box->Object()->Add<Toggle>();
    toggle->Tick = tick;
    int changes = 0;
    // Adds 1 for checked and 10 for unchecked, so a sum of 1 proves that there was a single call,
    // and that it said checked.
    toggle->Changed.Add([&changes](bool isChecked) { changes += isChecked ? 1 : 10; });
    Frame::Run(0.1);
    EXPECT_FALSE(tick->IsEnabled());
    Tap({10, 10});
    EXPECT_TRUE(toggle->IsChecked() && tick->IsEnabled());
    EXPECT_EQ(changes, 1);
}

TEST_F(CanvasTest, ClosesThePhonesKeyboardHoweverTypingEnds) {
    struct Phone : Host {
        // Keeps a reference because Host::Set takes over the object. The test reads the state
        // through its own variable.
        explicit Phone(bool& hasKeyboard) : HasKeyboard(hasKeyboard) {}
        void ShowKeyboard(bool show) override { HasKeyboard = show; }
        bool& HasKeyboard;
    };
    bool hasKeyboard = false;
    Host::Set(std::make_unique<Phone>(hasKeyboard));
    // Each function ends the typing in its own way. Each gets a new text input that was tapped
    // before, so the keyboard is open.
    const std::pair<const char*, std::function<void(const Ref<TextInput>&)>> ways[] = {
        {"Enter", [](const auto&) { Input::Type("\n"); }},
        {"a tap beside it",
         [](const auto&) {
             Input::Press({10, 10});
         }},
        {"unusable", [](const auto& input) { input->IsUsable = false; }},
        {"switched off", [](const auto& input) { input->SetEnabled(false); }},
        {"hidden", [](const auto& input) { input->Object()->SetActive(false); }},
        {"destroyed", [](const auto& input) { Destroy(input->Object()); }},
    };
    for (const auto& [name, end] : ways) {
        const auto input = Panel(TheCanvas, {0.5f, 0.5f}, {200, 40})->Object()->Add<TextInput>();
        int ended = 0;
        input->Ended.Add([&](const std::string&) { ++ended; });
        Tap({500, 250});
        EXPECT_TRUE(hasKeyboard) << name;
        end(input);
        Frame::Run(0.1);
        EXPECT_FALSE(hasKeyboard) << name;
        // Ended is called once in each case but the last: a destroyed input, whose Ref is empty by
        // then, reports nothing.
        EXPECT_EQ(ended, input ? 1 : 0) << name;
        Input::Release({10, 10});
        if (input) Destroy(input->Object());
        Frame::Run(0.1);
    }
    // No frame runs between these steps. The end of the destroyed input must not close the
    // keyboard that the next one has just opened, nor take its letters.
    const auto gone = TheCanvas->NewChild("gone")->Object()->Add<TextInput>();
    const auto next = TheCanvas->NewChild("next")->Object()->Add<TextInput>();
    gone->Select();
    Destroy(gone->Object());
    next->Select();
    Input::Type("x");
    Frame::Run(0.1);
    EXPECT_TRUE(hasKeyboard);
    EXPECT_EQ(next->Text(), "x");
    // The Phone refers to a local variable of this test, so it has to be replaced before that
    // variable is gone.
    Host::Set(std::make_unique<Host>());
}

struct PhoneWithKeyboard : Host {
    // Static, because the host belongs to Host::Set after the call. ShowKeyboard copies the area
    // known at that moment, which shows whether the area was told before the keyboard opened.
    static inline Rect Area, AreaAtOpening;
    void SetTypingArea(const Rect& area) override { Area = area; }
    void ShowKeyboard(bool) override { AreaAtOpening = Area; }
};

TEST_F(CanvasTest, TellsThePhoneWhereThePlayerTypes) {
    Host::Set(std::make_unique<PhoneWithKeyboard>());
    const auto field = Panel(TheCanvas, {0.5f, 0.5f}, {200, 40})->Box();
    field->Object()->Add<TextInput>()->Select();
    Frame::Run(0.1);
    EXPECT_EQ(PhoneWithKeyboard::AreaAtOpening, (Rect{300, 210, 400, 80}));
    field->Position.Y = 50;
    Frame::Run(0.1);
    // The field moved by 50 units, or 100 pixels, while the keyboard was open. The phone has to
    // hear of that without a new selection.
    EXPECT_EQ(PhoneWithKeyboard::Area, (Rect{300, 310, 400, 80}));
    Host::Set(std::make_unique<Host>());
}

// A renderer that keeps the triangles of the last frame.
class Recorder : public Drawing {
  public:
    // Static, so that the tests can read them while the renderer belongs to Drawing::Set. They
    // keep their content if a frame draws no canvas, so a test that expects nothing to be drawn
    // has to clear Vertices first.
    static inline std::vector<CanvasVertex> Vertices;
    static inline std::vector<std::uint32_t> Indices;
    static inline std::vector<CanvasDraw> Draws;
    void DrawCanvas(const CanvasGeometry& geometry) override {
        Indices.assign(geometry.Indices.begin(), geometry.Indices.end());
        Vertices.assign(geometry.Vertices.begin(), geometry.Vertices.end());
        Draws.assign(geometry.Draws.begin(), geometry.Draws.end());
    }
};

// A triangle of a certain height.
class Needle : public Graphic {
  public:
    float Height = 0;
    // The points are in units from the pivot, here the centre of the rectangle. A height of 10 on
    // a canvas whose centre is at (500, 250) puts the tip at (500, 270).
    void AddTriangles(UiMesh& into) override {
        const auto a = into.AddVertex({0, 0}, {}, {});
        const auto b = into.AddVertex({0, Height}, {}, {});
        const auto c = into.AddVertex({1, 0}, {}, {});
        into.AddTriangle(a, b, c);
    }
};

TEST_F(CanvasTest, DrawsChangesOfTheSameFrame) {
    struct Raise : Component {
        Ref<Needle> What;
        // Changes the height in each frame after the normal updates, and the canvas still has to
        // draw the new height in that same frame.
        void LateUpdate() override { What->Height += 10; }
    };
    // Shows an image that gets its size from Start.
    struct Opener : Component {
        struct Opened : Component {
            void Start() override { Object()->Get<UiRect>()->Size = {7, 7}; }
        };
        Ref<Canvas> Where;
        // The panel appears late in the frame and with a size of zero. Start has to run before the
        // canvas is drawn, or the corner would not be at 2 * 7 = 14 pixels.
        void DrawGui() override { Panel(Where, {0, 0}, {})->Object()->Add<Opened>(); }
    };
    Drawing::Set(std::make_unique<Recorder>());
    const auto opener = TheCanvas->Object()->Add<Opener>();
    opener->Where = TheCanvas;
    Frame::Run(0.1);
    ASSERT_EQ(Recorder::Vertices.size(), 4u);
    EXPECT_EQ(Recorder::Vertices[2].Position, (Vec2{14, 14}));
    Destroy(opener);
    // Removes the panel that the opener has made, so that only the needle is counted from here on.
    Destroy(TheCanvas->Object()->Child(0));
    const auto needle = TheCanvas->NewChild("needle")->Object()->Add<Needle>();
    needle->Object()->Add<Raise>()->What = needle;
    Frame::Run(0.1);
    ASSERT_EQ(Recorder::Vertices.size(), 3u);
    EXPECT_EQ(Recorder::Vertices[1].Position, (Vec2{500, 270}));
    EXPECT_EQ(Recorder::Indices, (std::vector<std::uint32_t>{0, 1, 2}));
    EXPECT_EQ(Recorder::Draws[0].IndexCount, 3u);
    EXPECT_EQ(Recorder::Draws[0].Texture, Texture2D::White());
    needle->Edge.emplace();
    Frame::Run(0.1);
    // The outline draws the shape four more times, and 5 * 3 = 15. These copies come first, so
    // they lie behind the shape. The tip is now at 250 + 2 * 20 = 290, and the first copy is moved
    // by one unit to the right and down, to (502, 288).
    EXPECT_EQ(Recorder::Vertices.size(), 15u);
    EXPECT_EQ(Recorder::Vertices[1].Position, (Vec2{502, 288}));
    EXPECT_EQ(Recorder::Vertices[1].Tint, (Colour32{0, 0, 0, 255}));
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(CanvasTest, ReleasesTheTextureOfAnImageThatWasDestroyed) {
    const auto texture = Make<Texture2D>(1, 1);
    const auto image = TheCanvas->NewChild("image")->Object()->Add<Image>();
    image->Shown.Texture = texture;
    image->Edge.emplace();
    Frame::Run(0.1);
    Destroy(image->Object());
    Frame::Run(0.1);
    // Neither the image, its outline nor what the canvas keeps for drawing may still hold the
    // texture. Only the local variable is left.
    EXPECT_TRUE(texture.HasOneOwner());
}

TEST_F(CanvasTest, DrawsTheRestIfAGraphicFailsOrDestroysItsParents) {
    struct Bomb : Graphic {
        Ref<Thing> Target;
        // Destroys objects while the canvas is walking through them: its own one, its parent or
        // the whole canvas, depending on the target.
        void AddTriangles(UiMesh&) override { Destroy(Target); }
    };
    struct Failing : UiRect {
        void Arrange() override { throw InvalidOperationException("no order"); }
    };
    Drawing::Set(std::make_unique<Recorder>());
    const Testing::CaughtLog log;
    Panel(TheCanvas, {0, 0}, {50, 50});
    for (const std::size_t above : {0, 1, 2}) {
        const auto canvas = SceneObject::Create("canvas")->Add<Canvas>();
        // The lower order has this canvas drawn before the one of the fixture, whose panel must
        // appear even if this canvas vanishes while it is drawn.
        canvas->Order = -1;
        const auto parent = canvas->NewChild("parent");
        const auto child = parent->NewChild("child");
        const auto bomb = child->Object()->Add<Bomb>();
        for (const auto& rect : {child, parent, Ref<UiRect>(canvas)}) Panel(rect, {0, 0}, {10, 10});
        bomb->Target = std::array{child, parent, Ref<UiRect>(canvas)}.at(above)->Object();
        Recorder::Vertices.clear();
        EXPECT_NO_THROW(Frame::Run(0.1)) << above;
        EXPECT_FALSE(bomb) << above;
        EXPECT_GE(Recorder::Vertices.size(), 4u) << above;
        // In the last round the bomb has already destroyed the canvas, and the Ref is empty.
        if (canvas) Destroy(canvas->Object());
    }
    EXPECT_EQ(log.Lines(), std::vector<std::string>());
    Panel(TheCanvas->NewChild<Column>("list")->NewChild<Failing>("row"), {0, 0}, {10, 10});
    EXPECT_NO_THROW(Frame::Run(0.1));
    // Four corners of the first panel and four of the one in the failing row. The error is written
    // to the log, and the row is still drawn.
    EXPECT_EQ(Recorder::Vertices.size(), 8u);
    EXPECT_EQ(log.Last(), "Failing.Arrange: no order");
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(CanvasTest, DoesNotStretchTheBorderOfAnImage) {
    Drawing::Set(std::make_unique<Recorder>());
    const auto image = Panel(TheCanvas, {0, 0}, {100, 50});
    image->Shown = {.Texture = Make<Texture2D>(40, 40), .Border = 10};
    Frame::Run(0.1);
    ASSERT_EQ(Recorder::Vertices.size(), 36u);  // nine rectangles
    // Each rectangle has four corners, and the third is the upper right one. So 2 belongs to the
    // first rectangle, at the lower left, and 34 to the last, at the upper right.
    const CanvasVertex &corner = Recorder::Vertices[2], &end = Recorder::Vertices[34];
    // The border is 10 units wide, or 20 pixels, however large the image is. In the texture it
    // takes 10 of 40 pixels, hence 0.25.
    EXPECT_EQ(corner.Position, (Vec2{20, 20}));
    EXPECT_EQ(corner.Uv, (Vec2{0.25f, 0.25f}));
    EXPECT_EQ(Recorder::Vertices[8].Uv, (Vec2{0.75f, 0}));  // where the border on the right begins
    EXPECT_EQ(end.Position, (Vec2{200, 100}));
    EXPECT_EQ(end.Uv, (Vec2{1, 1}));
    image->Box()->Size = {100, 16};  // less high than both borders together
    Frame::Run(0.1);
    // The height is 32 pixels, but both borders need 40. They shrink to 16 each in this direction,
    // while the width of the border stays 20.
    EXPECT_EQ(Recorder::Vertices[2].Position, (Vec2{20, 16}));
    EXPECT_EQ(Recorder::Draws.size(), 1u);
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(CanvasTest, DrawsTheCanvasOfACameraOnlyForThatCamera) {
    Drawing::Set(std::make_unique<Recorder>());
    const auto eye = SceneObject::Create("eye")->Add<Camera>();
    eye->Target = Make<RenderTexture>(250, 125);
    TheCanvas->SeenBy = eye;
    Panel(TheCanvas, {1, 1}, {50, 50});
    Frame::Run(0.1);
    ASSERT_EQ(Recorder::Vertices.size(), 4u);
    // The canvas takes its scale from the camera's target: 250 pixels for 500 units give 0.5. The
    // panel of 50 units is 25 pixels wide and ends at the upper right corner of that target.
    EXPECT_EQ(Recorder::Vertices[0].Position, (Vec2{225, 100}));
    EXPECT_EQ(Recorder::Vertices[2].Position, (Vec2{250, 125}));
    Destroy(eye->Object());  // its canvas is not drawn on the screen instead
    Recorder::Vertices.clear();
    Frame::Run(0.1);
    EXPECT_TRUE(Recorder::Vertices.empty());
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(CanvasTest, KeepsAllLettersInAFewTexturesAndOmitsThoseThatDoNotFit) {
    const int before = Thing::Count<Texture2D>();
    Drawing::Set(std::make_unique<Recorder>());
    const auto label = TheCanvas->NewChild("text")->Object()->Add<Label>();
    const std::string letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789";
    label->Text = letters;
    // Runs through 28 sizes of 62 letters, each size in its own frame. All of them together may
    // take four textures at most.
    for (label->Style.Size = 10; label->Style.Size < 150; label->Style.Size += 5) Frame::Run(0.1);
    const int others = 2;  // Texture2D::Black and White
    // If this test runs again in the same process, the textures of the first time are still there.
    EXPECT_LE(Thing::Count<Texture2D>(), std::max(before, 4 + others));

    // So wide that the long text below stays on the screen. Letters missing there are missing for
    // lack of space in the textures, and not because they are out of sight.
    Screen::SetDisplay({100'000, 500});
    TheCanvas->Reference = {100'000, 500};
    label->Box()->Size = {100'000, 500};
    label->Style.Size = 400;
    // Four kinds of letters: plain, bold, bold and italic, and italic alone. The bold tag is
    // closed while the italic one is still open.
    label->Text = letters + "<b>" + letters + "<i>" + letters + "</b>" + letters;
    const auto late = TheCanvas->NewChild("late")->Object()->Add<Label>();
    late->Text = "?";
    Frame::Run(0.1);
    EXPECT_LE(Thing::Count<Texture2D>(), 8 + others);
    // Four kinds of 62 letters with four corners each would give 992 vertices. Fewer means that
    // some letters were left out.
    EXPECT_LT(Recorder::Vertices.size(), 4 * 4 * letters.size());
    label->Text = "";
    Frame::Run(0.1);
    // Only the question mark is left. It has to be drawn although the large letters had filled the
    // textures before.
    EXPECT_EQ(Recorder::Vertices.size(), 4u);
    Drawing::Set(std::make_unique<Drawing>());
}

// A chat message may consist of thousands of letters.
TEST_F(CanvasTest, DrawsOnlyTheVisibleLettersOfAText) {
    Drawing::Set(std::make_unique<Recorder>());
    const auto label = TheCanvas->NewChild("text")->Object()->Add<Label>();
    label->Style.Wraps = false;
    label->Text = std::string(10'000, 'x');
    Frame::Run(0.1);
    // The last letter drawn reaches beyond the right edge of the screen, so none is missing there,
    // although fewer than 200 of the 10,000 are drawn.
    EXPECT_GT(Recorder::Vertices.back().Position.X, 1000);
    EXPECT_LT(Recorder::Vertices.size(), 4u * 200);
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(CanvasTest, DrawsOnlyTheVisibleImagesOfAList) {
    Drawing::Set(std::make_unique<Recorder>());
    const auto list = TheCanvas->NewChild("list");
    list->ClipsChildren = true;  // 100 units wide and high
    const auto image = Panel(list, {0.5f, 0.5f}, {20, 20});
    const auto isDrawnAt = [&](Vec2 position) {
        image->Box()->Position = position;
        // The recorder would otherwise still hold the image of the previous position.
        Recorder::Vertices.clear();
        Frame::Run(0.1);
        return !Recorder::Vertices.empty();
    };
    for (const Vec2 side : {Vec2{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
        for (const float scale : {1, -1}) {  // -1 mirrors the image
            image->Object()->SetLocalScale({scale, scale, 1});
            // The list ends 50 units from its centre and the image reaches 10 further, so they
            // touch up to a distance of 60.
            EXPECT_TRUE(isDrawnAt(side * 59)) << side.X << side.Y << scale;
            EXPECT_FALSE(isDrawnAt(side * 61)) << side.X << side.Y << scale;
        }
        // The outline reaches two units further: at 61 its edge is at 61 - 10 - 2 = 49, inside the
        // list. The image is still mirrored here from the last round.
        image->Edge = Graphic::Outline{.Offset = {2, 2}};
        EXPECT_TRUE(isDrawnAt(side * 61)) << "The outline has disappeared.";
        image->Edge.reset();
    }
    Drawing::Set(std::make_unique<Drawing>());
}

// Each letter is moved to a whole pixel. If each one did this by itself, the letters of a moving text would
// tremble.
TEST_F(CanvasTest, TheLettersOfAMovingTextStayTogether) {
    Drawing::Set(std::make_unique<Recorder>());
    const auto add = [&](Vec2 position) {
        const auto label = TheCanvas->NewChild("name")->Object()->Add<Label>();
        label->Box()->Position = position;
        label->Text = "Somchai\n12 m";
        label->Style.Align = TextAlign::LowerCentre;
        return label;
    };
    const auto letters = [] {
        std::vector<Vec2> positions;
        // The size of the literal includes its final zero, so the limit is 4 * 8 - 4 = 28: the
        // first corners of seven letters. The second line is left out, as its digits change.
        for (std::size_t i = 0; i < 4 * std::size("Somchai") - 4; i += 4)
            positions.push_back(Recorder::Vertices.at(i).Position - Recorder::Vertices[0].Position);
        return positions;
    };
    const auto name = add({0.3f, 0.1f});
    Frame::Run(0.1);
    const std::vector<Vec2> atRest = letters();
    for (const float step : {0.07f, -0.31f, 1.7f, -20.0f, 0.0f})
        for (int frame = 0; frame < 10; ++frame) {
            name->Box()->Position = name->Box()->Position + Vec2{step, step / 3};
            name->Text = "Somchai\n" + std::to_string(20 - frame) + " m";
            Frame::Run(0.1);
            const Vec2 corner = Recorder::Vertices.at(0).Position;
            // The distances have to be exactly those at rest, although the place changes by parts
            // of a pixel and the second line changes its text in each frame.
            EXPECT_EQ(letters(), atRest) << step << " in frame " << frame;
            EXPECT_EQ(corner, (Vec2{std::round(corner.X), std::round(corner.Y)})) << "The text is not sharp.";
        }
    // If the whole text trembles by a small part of a pixel, it does not jump to and fro.
    for (int place = 0; place < 10; ++place) {
        // Moves the start by 0.2 pixels each time, so the trembling is tried at different
        // distances from the place where rounding changes.
        name->Box()->Position.Y += 0.1f;
        Frame::Run(0.1);
        int jumps = 0;
        for (const float step : {0.2f, -0.2f, 0.2f, -0.2f}) {
            const float before = Recorder::Vertices.at(0).Position.Y;
            name->Box()->Position.Y += step;
            Frame::Run(0.1);
            jumps += Recorder::Vertices.at(0).Position.Y != before;
        }
        // Steps of 0.4 pixels to and fro could make a rounded position jump four times. One jump
        // is allowed, after which the text has to stay where it is.
        EXPECT_LE(jumps, 1) << place;
    }
    // Nor do they tremble if the text grows in every second frame.
    std::vector<Vec2> last;
    for (int frame = 0; frame < 40; ++frame) {
        // The whole-number division gives two frames the same scale, so the text grows in one
        // frame and rests in the next.
        const float scale = 1 + 0.001f * static_cast<float>(frame / 2);
        name->Object()->SetLocalScale({scale, scale, 1});
        Frame::Run(0.1);
        const std::vector<Vec2> now = letters();
        // In the first frame there are no earlier positions, so reading them would go beyond the
        // empty list. The comparison begins with frame 5.
        for (std::size_t i = 0; frame > 4 && i < now.size(); ++i)
            EXPECT_NEAR(now[i].X, last[i].X, 0.2f) << "letter " << i << " in frame " << frame;
        last = now;
    }
    name->Object()->SetLocalScale({1, 1, 1});
    for (int frame = 0; frame < 6; ++frame) Frame::Run(0.1);
    // Once the size has stayed the same for some frames, the text has to return to whole pixels.
    EXPECT_EQ(Recorder::Vertices.at(0).Position.X, std::round(Recorder::Vertices[0].Position.X));
    // A text that gets another place looks like a new one there.
    for (const float x : {30.1f, 60.3f, 90.4f}) {
        for (int frame = 0; frame < 2; ++frame) Frame::Run(0.1);
        name->Box()->Position = {x, x};
        Frame::Run(0.1);
        const std::vector<Vec2> moved = letters();
        const auto other = add({x, x});
        // Hides the moved text, so that the first vertices belong to the new one. Both have the
        // same first line, and only that is compared.
        name->SetEnabled(false);
        Frame::Run(0.1);
        EXPECT_EQ(letters(), moved) << x;
        Destroy(other->Object());
        name->SetEnabled(true);
    }
    Drawing::Set(std::make_unique<Drawing>());
}

// A canvas can be drawn for several cameras, if it gets another camera before each of them draws.
TEST_F(CanvasTest, ATextInTheImagesOfTwoCamerasIsSharpInBoth) {
    Drawing::Set(std::make_unique<Recorder>());
    const auto world = SceneObject::Create("world");
    // The two widths give the canvas different scales, so a position rounded for one image would
    // not fit the other.
    for (const int width : {250, 400}) world->Add<Camera>()->Target = Make<RenderTexture>(width, 200);
    TheCanvas->NewChild("text")->Object()->Add<Label>()->Text = "text";
    const int before = Camera::PreCull().Add([&](Camera& camera) { TheCanvas->SeenBy = &camera; });
    const int after = Camera::PostRender().Add([&](Camera& camera) {
        // Runs right after each camera has drawn, while the recorder still holds the triangles for
        // that camera. The word has four letters, hence 16 corners.
        for (const CanvasVertex& corner : Recorder::Vertices)
            EXPECT_EQ(corner.Position.X, std::round(corner.Position.X)) << camera.TargetSize().Width;
        EXPECT_EQ(Recorder::Vertices.size(), 16u);
    });
    for (int i = 0; i < 3; ++i) Frame::Run(0.1);
    // The handlers would otherwise be called for cameras of later tests, when the canvas of this
    // fixture no longer exists.
    Camera::PreCull().Remove(before);
    Camera::PostRender().Remove(after);
    Destroy(world);
    Drawing::Set(std::make_unique<Drawing>());
}

class Banner : public Component {
  public:
    int Presses = 0;
    void DrawGui() override {
        // The depth set further down must not last: each call has to begin with zero again.
        EXPECT_EQ(Gui::Depth, 0);
        Gui::Depth = -150;
        Gui::Fill({10, 10, 100, 50}, Colour::Black());
        // Adds one for each call in which the button reports a press, so a press reported twice
        // would show in the sum.
        Presses += Gui::Button({20, 20, 50, 30}, "ยกเลิก", {});
        Gui::Depth = 1;
        Gui::Fill({0, 0, 200, 60}, Colour::White());  // lies below the others
    }
};

TEST_F(CanvasTest, ButtonsOfTheImmediateGuiReactOnceAndCoverTheCanvas) {
    int clicks = 0;
    ButtonOn(Panel(TheCanvas, {0.5f, 0.5f}, {500, 250}), clicks);
    const auto banner = TheCanvas->Object()->Add<Banner>();
    Frame::Run(0.1);
    // Input counts y from the lower edge and Gui from the upper one, so this is 30 pixels below
    // the top, on the button. The canvas button behind it covers the whole screen and must not get
    // the tap.
    Tap({30, 500 - 30});
    Frame::Run(0.1);
    EXPECT_EQ(banner->Presses, 1);
    EXPECT_EQ(clicks, 0);
    Gui::Press("ยกเลิก");
    Frame::Run(0.1);
    // A second frame shows that the press is used up by the first and not reported again.
    Frame::Run(0.1);
    EXPECT_EQ(banner->Presses, 2);
    ASSERT_EQ(Gui::Drawn().size(), 4u);  // the button has a background
    // The list is ordered from back to front. The white area comes first because of its greater
    // depth, although it was drawn last.
    EXPECT_EQ(Gui::Drawn()[0].Area, (Rect{0, 0, 200, 60}));
    EXPECT_EQ(Gui::Drawn()[1].Area, (Rect{10, 10, 100, 50}));
}

}  // namespace
}  // namespace Velmora::Platform

// Draws a screen with everything that a user interface can consist of, and compares it with a recorded image.
#include <gtest/gtest.h>

#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/canvas/Gui.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "tests/support/GraphicsDriver.h"
#include "tests/support/RecordedImage.h"
#include "ui/UiKit.h"

namespace Velmora::UI {
namespace {

using namespace Platform;

// Places a rectangle at a distance from the upper left corner of its parent.
template <class T> T PlaceAt(const T& thing, float x, float y, float width, float height) {
    // The anchor {0, 1} is the upper left corner and the y axis points up, so y is negated and
    // callers can pass positive distances downwards.
    UiKit::Place(thing->Object()->template Get<UiRect>(), {0, 1}, {width, height}, {x, -y});
    // Returning the control lets callers go on with it in the same expression, as AddControls does
    // to switch a button off.
    return thing;
}

void AddTexts(const Ref<UiRect>& screen) {
    constexpr Colour white = Colour::White();
    for (int i = 0; i < 9; ++i) {
        const auto card = UiKit::Panel(screen, UiKit::CardHi, 12);
        // Steps of 190 and 110 leave gaps of 10 between cards of 180 x 100. The card i = 5 is in
        // column 2 and row 1, so it is placed at (420, 150).
        PlaceAt(card, 40 + 190.0f * static_cast<float>(i % 3), 40 + 110.0f * static_cast<float>(i / 3), 180,
                100);
        // The loop counter doubles as the alignment, so the nine cards go through the values 0 to
        // 8 of TextAlign.
        UiKit::Fill(UiKit::Label(card->Box(), "MI", 44, white, static_cast<TextAlign>(i))->Box());
    }
    PlaceAt(UiKit::Label(screen, "ภาพและรถยนต์ทั้งหมดในเกมเป็นการออกแบบเพื่อความบันเทิง", 44, UiKit::Good), 40, 370,
            560, 150);
    PlaceAt(UiKit::Label(screen, "<b>HHH</b> <i>HHH</i> <color=#ff4040>HHH</color>", 60), 40, 530, 560, 90);
    PlaceAt(UiKit::Label(screen, "BOLD", 60, {}, TextAlign::MiddleLeft, FontStyle::Bold), 40, 620, 200, 90);
    const auto mono = PlaceAt(UiKit::Label(screen, "0123 mono", 60), 260, 620, 340, 90);
    mono->Style.Face = UiKit::MonoFont();
    const auto shrunk =
        PlaceAt(UiKit::Label(screen, "MMMM MMMM MMMM MMMM", 90, UiKit::Bad), 40, 720, 560, 70);
    // Letters of size 90 do not fit into a box that is 70 high, so the text has to shrink, but not
    // below this size.
    shrunk->Style.SmallestSize = 20;
    const auto cut = PlaceAt(UiKit::Label(screen, "MMMM\nMMMM\nMMMM\nMMMM", 40), 40, 800, 270, 200);
    cut->Style.IsCutOff = true;
    // With this spacing, four lines of size 40 need about 4 * 40 * 1.5 = 240, which is more than
    // the height of 200. So there is something to cut off.
    cut->Style.LineSpacing = 1.5f;
    const auto open = PlaceAt(UiKit::Label(screen, "MMMMMMMM MMMMMMMM", 40), 330, 800, 60, 60);
    // The box is only 60 wide, far less than the text needs, so the picture shows whether the text
    // stays on one line.
    open->Style.Wraps = false;
}

// Returns the input field in which the test later selects text with the mouse. The other controls
// need no further access.
Ref<TextInput> AddControls(const Ref<UiRect>& screen) {
    PlaceAt(UiKit::Button(screen, "START", {}, {}, 60), 660, 40, 560, 100);
    PlaceAt(UiKit::Button(screen, "BACK", {}, UiKit::CardHi, 60), 660, 150, 270, 100);
    PlaceAt(UiKit::Button(screen, "OFF", {}, {}, 60), 950, 150, 270, 100)->IsUsable = false;
    PlaceAt(UiKit::Input(screen, "placeholder", false, 60), 660, 270, 560, 100);
    PlaceAt(UiKit::Input(screen, "password", true, 60), 660, 390, 560, 100)->SetText("secret");
    // Shows the end of the text.
    PlaceAt(UiKit::Input(screen, "", false, 60), 330, 880, 300, 100)->SetText("MMMMMMMMMMMMMMM ---");
    PlaceAt(UiKit::Check(screen, "CHECKED", true, 60), 660, 630, 560, 80);
    PlaceAt(UiKit::Check(screen, "UNCHECKED", false, 60), 660, 720, 560, 80);
    const auto input = PlaceAt(UiKit::Input(screen, "", false, 60), 660, 510, 560, 100);
    input->SetText("MMM MMM MMM");
    return input;
}

void AddShapes(const Ref<UiRect>& screen) {
    const auto addImage = [&screen](const Sprite& shown, float x, float y, float width, float height) {
        const auto image = PlaceAt(UiKit::Panel(screen, Colour::White(), 0), x, y, width, height);
        // The panel is white and has no rounding of its own, so that the look comes from the
        // sprite that replaces its image.
        image->Shown = shown;
        return image;
    };
    float x = 1280;
    for (const char* kind : {"circle", "ring", "up", "down", "left", "right"}) {
        addImage(UiKit::Shape(kind), x, 40, 90, 90);
        x += 100;
    }
    addImage({UiKit::Gradient(UiKit::Accent, UiKit::Bad)}, 1280, 150, 90, 180);
    addImage({UiKit::Radial()}, 1380, 150, 180, 180);
    addImage(UiKit::Round(60), 1580, 150, 300, 180)->Edge = Graphic::Outline{UiKit::Accent2, {12, -12}};
    PlaceAt(UiKit::Dot(screen, UiKit::Bad, 80), 1290, 350, 80, 80);
    // Shows the right half of a circle, in half its size.
    const auto part = addImage(UiKit::Shape("circle"), 1400, 350, 90, 180);
    // The part is given in fractions of the sprite: it starts at half the width and is half as
    // wide. The rectangle of 90 x 180 has the same proportions as half of a square, so the circle
    // is not distorted. The scale below then reduces it to 45 x 90.
    part->Shown.Part = {0.5f, 0, 0.5f, 1};
    part->Object()->SetLocalScale({0.5f, 0.5f, 1});
}

// Returns the column with the rows, because moving that column is what scrolls the list. List
// hands out the view around it through its second parameter.
Ref<Column> AddList(const Ref<UiRect>& screen) {
    Ref<ScrollView> view;
    const auto rows = UiKit::List(screen, view);
    PlaceAt(view, 1280, 460, 600, 340);
    for (int i = 0; i < 9; ++i) {
        const auto row = UiKit::Panel(rows, i % 2 ? UiKit::CardHi : UiKit::Accent, 20);
        // The heights grow from 60 to 140 and add up to 900. That exceeds the 340 of the view, so
        // the list can be scrolled and its rows must be clipped.
        row->Box()->Size.Y = 60 + 10 * static_cast<float>(i);
        UiKit::Fill(UiKit::Label(row->Box(), std::string(static_cast<std::size_t>(i + 1), 'M'), 50)->Box(),
                    10);
    }
    return rows;
}

// Shows so many large letters that those of the screen lose their place in the textures with the letters.
void ShowManyLetters() {
    const auto canvas = UiKit::Canvas("letters");
    const auto letters = UiKit::Label(canvas, "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz", 0);
    UiKit::Fill(letters->Box());
    // Sizes from 100 to 195 give 20 frames with 52 different letters each. A frame has to run for
    // each size, because letters are only needed in the textures when they are drawn.
    for (letters->Style.Size = 100; letters->Style.Size < 200; letters->Style.Size += 5) Frame::Run(1);
    // Canvas returns a rectangle inside of the canvas, so the parent has to be destroyed to remove
    // all of it.
    Destroy(canvas->Object()->Parent());
}

struct Overlay : Component {
    void DrawGui() override {
        Gui::Fill({440, 530, 800, 100}, UiKit::Good);
        Gui::Text({460, 540, 300, 80}, "IMMEDIATE", {.Size = 50}, UiKit::Bg);
        Gui::Button({900, 540, 300, 80}, "BUTTON", {.Size = 50});
    }
};

TEST(ControlsPictureTest, LooksAsRecorded) {
    // Declared first, so it is destroyed last: OpenGL calls need a context, and the GlDrawing is
    // only replaced at the end of the test.
    const GlContext context;
    Testing::KeepGraphicsDriver();
    Drawing::Set(std::make_unique<GlDrawing>());
    // The controls are placed at up to x = 1880, beyond the 1280 pixels of this display. Canvas
    // units are therefore not pixels here, and the mouse positions below are taken from
    // Placement().Pixels().
    Screen::SetDisplay({1280, 640});
    UiKit::GuiFont();
    const auto screen = UiKit::Canvas("screen");
    const auto background = UiKit::Canvas("background", 99);
    UiKit::Fill(UiKit::Panel(background, UiKit::Bg, 0)->Box());
    screen->Object()->Add<Overlay>();
    AddTexts(screen);
    AddShapes(screen);
    const auto list = AddList(screen);
    const auto input = AddControls(screen);
    Frame::Run(1);
    // The first frame has drawn the letters of the screen. While it is hidden, other letters take
    // their place, so the recorded frame shows whether the screen gets its letters back.
    screen->Object()->SetActive(false);
    ShowManyLetters();
    screen->Object()->SetActive(true);
    list->Position.Y = 120;  // scrolls
    // Selects a part of the text with the mouse.
    const Rect field = input->Object()->Get<UiRect>()->Placement().Pixels();
    // The frame between pressing and moving makes the field see the press at its first position.
    // Without it, both would arrive in the same frame. The button stays down until the picture has
    // been compared.
    Input::Press({field.X + 100, field.Y + 30});
    Frame::Run(1);
    Input::Move({field.X + 200, field.Y + 30});
    // Otherwise, an image of an earlier run could be compared if no new one was written.
    Files::Delete("Controls.png");
    Screen::Capture("Controls.png");
    Frame::Run(1);
    EXPECT_TRUE(Testing::IsImageAsRecorded("ui/Controls.png", "Controls.png"));
    Input::Release({});
    for (const auto& canvas : {screen, background}) Destroy(canvas->Object()->Parent());
    // Runs while the GlDrawing and its context still exist, so that the destroyed canvases are
    // gone before the drawing is replaced.
    Frame::Run(1);
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace
}  // namespace Velmora::UI

// Draws texts and shapes, and compares them with a recorded image. ui/Controls.png shows a whole screen, but
// with less detail.
#include <gtest/gtest.h>

#include <cmath>

#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "platform/core/Time.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "tests/support/GraphicsDriver.h"
#include "tests/support/RecordedImage.h"

namespace Velmora::Platform {
namespace {

// Adds a rectangle whose lower left corner is at (x, y).
template <class T> Ref<T> AddAt(const Ref<UiRect>& parent, float x, float y, float width, float height) {
    const auto rect = parent->NewChild("part");
    rect->AnchorMin = rect->AnchorMax = rect->Pivot = {0, 0};
    rect->Position = {x, y};
    rect->Size = {width, height};
    return rect->Object()->Add<T>();
}

// Takes the style by value and sets its font here, so a Face given by the caller is overwritten.
// Each text thus uses the same font, and the callers give only what differs.
Ref<Label> AddText(const Ref<UiRect>& parent, float x, float y, float width, float height, std::string text,
                   TextStyle style) {
    const auto label = AddAt<Label>(parent, x, y, width, height);
    label->Text = std::move(text);
    style.Face = Resources::Load<Font>("Fonts/Kanit-Medium");
    label->Style = style;
    return label;
}

// Draws in the strip above the canvas texts. The y of Gui counts down from the upper edge, so its
// areas cover the pixels 286 to 316 from below, while the highest text box ends at 226 + 50 = 276.
struct Overlay : Component {
    void DrawGui() override {
        const TextStyle style{.Face = Resources::Load<Font>("Fonts/Kanit-Medium"), .Size = 24};
        Gui::Fill({4, 4, 60, 30}, {0, 0.5f, 0, 1});
        Gui::Text({8, 4, 60, 30}, "Gui", style);
        Gui::Button({72, 4, 50, 30}, "ok", style);
    }
};

TEST(CanvasPictureTest, LooksAsRecorded) {
    // Has to exist before the GlDrawing and to outlive it. As a local variable it lasts until the
    // end of the test, after the last line has put a plain Drawing in place of the GlDrawing.
    const GlContext context;
    Testing::KeepGraphicsDriver();
    Drawing::Set(std::make_unique<GlDrawing>());
    Screen::SetDisplay({320, 320});
    const auto canvas = SceneObject::Create("canvas")->Add<Canvas>();
    // The same size as the display, so one unit is one pixel and the numbers below are pixels of
    // the image.
    canvas->Reference = {320, 320};
    canvas->Object()->Add<Overlay>();
    SceneObject::Create("events", canvas->Object())->Add<EventSystem>();

    // Shows so many letters first that the others lie in a later row of the texture with all letters.
    const auto letters = AddText(canvas, 0, 0, 320, 320, "ABCDEFGHIJKLMNOPQRSTUVWXYZ", {.Size = 100});
    Frame::Run(1);
    Destroy(letters->Object());

    AddText(canvas, 4, 226, 152, 50, "gW<b>gW</b><i>W</i>", {.Size = 40});
    AddText(canvas, 4, 176, 152, 50, "<color=#ff8000>M</color><color=#40C0FFA0>M</color>M", {.Size = 40});
    AddText(canvas, 164, 176, 152, 100, "to the\r\n\tright",
            {.Size = 36, .Align = TextAlign::LowerRight, .LineSpacing = 1.2f});
    AddText(canvas, 4, 120, 152, 50, "Middle",
            {.Size = 40, .IsBold = true, .IsItalic = true, .Align = TextAlign::MiddleCentre});
    const auto clip = AddAt<Image>(canvas, 164, 120, 100, 40);
    clip->Tint = {0.3f, 0, 0, 1};
    clip->Box()->ClipsChildren = true;
    // The text box reaches from -20 to 180 and from -16 to 44 in a parent of 100 by 40, so it
    // sticks out on all four sides and the letters have to be cut.
    AddText(clip->Box(), -20, -16, 200, 60, "MMMMM", {.Size = 50});

    const auto image = AddAt<Image>(canvas, 280, 124, 24, 32);
    image->Tint = {1, 1, 0, 1};
    image->Edge = Graphic::Outline{{0, 0, 1, 0.5f}, {6, 2}};

    const auto field = AddAt<Image>(canvas, 4, 60, 200, 50);
    field->Tint = {0.2f, 0.2f, 0.2f, 1};
    const auto input = field->Object()->Add<TextInput>();
    input->Shown = AddText(field->Box(), 10, 5, 180, 40, "", {.Size = 30, .Align = TextAlign::MiddleLeft});
    input->CaretTint = {1, 0, 0, 1};
    input->SelectionTint = {0, 0.5f, 1, 0.6f};
    // While a text changes its size in each frame, its letters are drawn in another way.
    const auto growing = AddText(canvas, 4, 4, 300, 50, "growing", {.Size = 37});
    // Brings the clock to a quarter past a whole second: at 3.4 it runs 0.85 seconds, to 4.25. The
    // next two frames last a whole second each and keep that fraction.
    Frame::Run(1.25 - std::fmod(Time::Unscaled(), 1));  // so that the blinking caret is visible
    input->SetText("MM MM MM");
    growing->Style.Size = 38;
    Input::Press({60, 85});
    Frame::Run(1);
    growing->Style.Size = 39;
    // The finger is still down since the frame before, so this selects the text between both
    // places.
    Input::Move({110, 85});
    // Without this, an image left by an earlier run could be compared if the capture failed.
    Files::Delete("Canvas.png");
    // Only asks for the image. The next frame has to run before the file can be compared.
    Screen::Capture("Canvas.png");
    Frame::Run(1);
    EXPECT_TRUE(Testing::IsImageAsRecorded("platform/Canvas.png", "Canvas.png"));
    Input::Release({});
    Destroy(canvas->Object());
    Frame::Run(1);
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace
}  // namespace Velmora::Platform

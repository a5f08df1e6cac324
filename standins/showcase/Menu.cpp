/*
 * Builds a canvas with a panel for choosing a route, a version text and a download display.
 * BuildMenu makes rectangles with AddRect, and the helpers then attach images, labels and buttons
 * to the objects of these rectangles. Sizes and positions on the canvas are in its own units,
 * whereas Progress draws apart from it, in fractions of the screen.
 */
#include "standins/showcase/Menu.h"

#include <cmath>

#include "platform/assets/Resources.h"
#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "standins/showcase/Shapes.h"

namespace Velmora::Demo {

namespace {

constexpr Colour card{0.07f, 0.09f, 0.14f, 0.86f}, accent{0, 0.78f, 1, 1}, ink{0.93f, 0.94f, 0.97f, 1};

// Adds a rectangle with the same anchor and pivot. With {0, 1}, for example, it is in the parent's upper left
// corner.
Ref<UiRect> AddRect(const Ref<UiRect>& parent, const char* name, Vec2 anchor, Vec2 size, Vec2 position = {}) {
    const auto rect = parent->NewChild(name);
    // Since the pivot equals the anchor, the position is the distance from that corner or edge. A
    // margin of 30 is therefore 30 at the left or bottom, but -30 at the right or top.
    rect->AnchorMin = rect->AnchorMax = rect->Pivot = anchor;
    rect->Size = size;
    rect->Position = position;
    return rect;
}

// Adds a rectangle that covers its parent.
Ref<UiRect> AddCover(const Ref<UiRect>& parent, const char* name) {
    const auto rect = parent->NewChild(name);
    rect->AnchorMin = {0, 0};
    rect->AnchorMax = {1, 1};
    rect->SetOffsets({}, {});
    return rect;
}

// Fills the rectangle with a colour, with round corners.
Ref<Image> FillRounded(const Ref<UiRect>& rect, const Colour& tint) {
    // Made once and shared by all filled rectangles. It is white, so that the tint alone decides
    // the colour.
    static const Asset<Texture2D> corners = MakeTexture("corners", 64, [](float u, float v) {
        // The distance in pixels from a square of 16 x 16 pixels in the middle.
        const auto outside = [](float part) { return std::max(std::abs(part - 0.5f) * 64 - 8, 0.0f); };
        // At the middle of an edge, the outermost pixel is 31.5 - 8 = 23.5 away and opaque. In the
        // corner it is about 33.2 away and clear. Between 23.5 and 24.5 the opacity falls from 1
        // to 0, which smooths the curve.
        const float distance = std::hypot(outside(u), outside(v));
        return Colour{1, 1, 1, std::clamp(24.5f - distance, 0.0f, 1.0f)};
    });
    const auto image = rect->Object()->Add<Image>();
    // The curves begin 32 - 8 = 24 pixels from the edges, so a border of 25 holds them completely.
    image->Shown = {.Texture = corners, .Border = 25};
    image->Tint = tint;
    return image;
}

Ref<Label> AddLabel(const Ref<UiRect>& rect, const char* text, float size, TextAlign align,
                    const char* font = "Fonts/Kanit-Medium") {
    const auto label = rect->Object()->Add<Label>();
    label->Text = text;
    label->Style = {.Face = Resources::Load<Font>(font), .Size = size, .Align = align};
    label->Tint = ink;
    // Labels lie over buttons, and would otherwise take the clicks meant for them.
    label->CatchesClicks = false;
    return label;
}

Ref<Button> AddButton(const Ref<UiRect>& rect, const char* text, const Colour& tint) {
    const auto button = rect->Object()->Add<Button>();
    button->Target = FillRounded(rect, tint);
    AddLabel(AddCover(rect, "label"), text, 30, TextAlign::MiddleCentre, "Fonts/Kanit-SemiBold");
    return button;
}

void AddList(const Ref<UiRect>& panel) {
    const auto view = panel->NewChild<ScrollView>("list");
    view->AnchorMin = {0, 0};
    view->AnchorMax = {1, 1};
    // Leaves room for the other parts of the panel: the buttons end 30 + 72 = 102 above its
    // bottom, and the hint ends 105 + 120 = 225 below its top. In a panel of 900, the list is 530
    // high, less than its eight rows with their gaps: 8 * 64 + 7 * 12 = 596.
    view->SetOffsets({30, 120}, {-30, -250});
    view->Sensitivity = 40;
    view->Object()->Add<Image>()->Tint = Colour::Clear();
    const auto rows = view->NewChild<Column>("rows");
    // Spans the view's width and hangs from its top edge. With the pivot at the top too, the
    // column extends downwards from there.
    rows->AnchorMin = {0, 1};
    rows->AnchorMax = {1, 1};
    rows->Pivot = {0.5f, 1};
    rows->Size = {};
    rows->Spacing = 12;
    view->Content = rows;
    for (const char* text : {"ถนนริมทะเล", "ทางด่วนกลางเมือง", "สะพานข้ามแม่น้ำ", "อุโมงค์เก่า", "สนามแข่ง", "ลานจอดรถ",
                             "ภูเขาหลังเมือง", "ทางหลวงชายฝั่ง"}) {
        const auto row = AddRect(rows, "row", {0.5f, 0.5f}, {0, 64});
        FillRounded(row, {1, 1, 1, 0.1f});
        const auto label = AddCover(row, "label");
        label->SetOffsets({24, 0}, {-24, 0});
        AddLabel(label, text, 28, TextAlign::MiddleLeft, "Fonts/Kanit-Regular");
    }
}

// Shows the progress of a download that does not exist, with the immediate-mode GUI.
class Progress : public Component {
  public:
    // Fractions of the screen keep the layout the same at other resolutions. At 1920 x 1080, the
    // box is about 672 x 97 pixels.
    void DrawGui() override {
        const auto [width, height] = Screen::Size();
        const auto w = static_cast<float>(width);
        const auto h = static_cast<float>(height);
        Gui::Fill({0.62f * w, 0.03f * h, 0.35f * w, 0.09f * h}, card);
        Gui::Text({0.635f * w, 0.03f * h, 0.33f * w, 0.07f * h}, "กำลังดาวน์โหลดเวอร์ชันใหม่  12.4 / 80.0 MB",
                  {.Face = Resources::Load<Font>("Fonts/Kanit-Regular"),
                   .Size = h * 0.028f,
                   .Align = TextAlign::MiddleLeft});
        // The full bar would be 0.32 of the width, and the factor 0.4 is the filled part. It ends
        // at 0.108 of the height, inside the box, which ends at 0.12.
        Gui::Fill({0.635f * w, 0.1f * h, 0.32f * w * 0.4f, 0.008f * h}, {1, 0.78f, 0.25f, 1});
    }
};

}  // namespace

void BuildMenu() {
    const auto canvas = SceneObject::Create("menu")->Add<Canvas>();
    canvas->Match = 0.6f;
    canvas->Object()->Add<EventSystem>();
    canvas->Object()->Add<Progress>();
    const auto panel = AddRect(canvas, "panel", {0, 0.5f}, {560, 900}, {60, 0});
    FillRounded(panel, card)->Edge = Graphic::Outline{{1, 1, 1, 0.25f}, {2, -2}};
    // Takes up 20 to 100 units below the panel's top, so the hint can start at 105.
    AddLabel(AddRect(panel, "title", {0.5f, 1}, {500, 80}, {0, -20}), "เลือกเส้นทางที่จะขับ", 44,
             TextAlign::MiddleCentre, "Fonts/Kanit-SemiBold");
    AddLabel(AddRect(panel, "hint", {0.5f, 1}, {500, 120}, {0, -105}),
             "ภาพและรถยนต์ทั้งหมดในเกมเป็นการออกแบบเพื่อความบันเทิง <color=#ffc740>ขับรถอย่างปลอดภัย</color>", 24,
             TextAlign::UpperLeft, "Fonts/Kanit-Regular");
    AddList(panel);
    // Two buttons of 240 and two margins of 30 leave a gap of 20 in the panel's 560.
    AddButton(AddRect(panel, "start", {0, 0}, {240, 72}, {30, 30}), "เริ่มเกม", {0, 0.5f, 0.7f, 1});
    AddButton(AddRect(panel, "back", {1, 0}, {240, 72}, {-30, 30}), "กลับ", {1, 1, 1, 0.15f})->IsUsable =
        false;
    // Belongs to the canvas and not to the panel, so it sits in the lower right corner of the
    // whole menu.
    AddLabel(AddRect(canvas, "version", {1, 0}, {600, 40}, {-30, 20}), "Velmora 1.0 · ไทย 0123", 22,
             TextAlign::LowerRight, "Fonts/SpaceMono-Regular");
}

}  // namespace Velmora::Demo

/*
 * Builds the box anew at each Show and keeps only its canvas object, so Hide removes the whole
 * screen by destroying that one object. Show works out the panel's height from the line breaks in
 * the text, and the helpers place their parts at fixed distances from the panel's edges. These
 * distances have to fit the sum in Show. A click only runs the action of its Choice: the box stays
 * until something calls Hide or Show.
 */
#include "boot/screens/GateScreen.h"

#include <algorithm>

#include "base/Forever.h"
#include "boot/screens/GateShapes.h"
#include "boot/screens/LoginArt.h"

namespace Velmora::UI {

using namespace Platform;

namespace {

// Points of a parent rectangle, from (0, 0) at its lower left to (1, 1).
constexpr Vec2 top{0.5f, 1}, middle{0.5f, 0.5f}, bottom{0.5f, 0};

// The canvas object that holds everything Show creates. The Ref tests false when there is no such
// object, so IsShown needs no flag of its own.
Ref<SceneObject>& Root() {
    static auto& root = Forever<Ref<SceneObject>>();
    return root;
}

Colour WithAlpha(Colour colour, float alpha) {
    colour.A = alpha;
    return colour;
}

// Makes the rectangle as wide as its parent, without `inset` on both sides. Its lower side is at the height
// `from` above the parent's bottom (edge 0) or top (edge 1).
Ref<UiRect> Across(const Ref<UiRect>& rect, float edge, float from, float height, float inset) {
    // Both anchors lie on the same edge, so the height stays fixed while the width follows the
    // parent.
    rect->AnchorMin = {0, edge};
    rect->AnchorMax = {1, edge};
    rect->SetOffsets({inset, from}, {-inset, from + height});
    return rect;
}

void AddBackground(const Ref<UiRect>& canvas) {
    // Prefers the blurred picture, then the sharp one. Without either, the panel is plain Night
    // instead of white.
    auto texture = LoginArt::BgBlur();
    if (!texture) texture = LoginArt::Bg();
    const auto background = UiKit::Panel(canvas, texture ? Colour::White() : LoginArt::Night, 0, "Bg");
    LoginArt::Cover(background, texture);
    const auto shade = UiKit::Panel(canvas, {0, 0, 0, 0.55f}, 0, "Shade");
    // The safe area is already a child of this canvas. Indices 0 and 1 put the picture and then
    // its shade behind it; otherwise they would cover the box.
    int index = 0;
    for (const auto& image : {background, shade}) {
        UiKit::Fill(image->Box());
        image->Object()->SetSiblingIndex(static_cast<std::size_t>(index++));
    }
}

void AddLogo(const Ref<UiRect>& safe, float panelHeight) {
    const auto texture = LoginArt::Logo();
    if (!texture) return;
    const auto logo = UiKit::Panel(safe, Colour::White(), 0, "Logo");
    logo->Shown.Texture = texture;
    // The check keeps a texture without height from dividing by zero. A texture of 400 x 200 gives
    // a logo of 264 x 132.
    const float aspect = static_cast<float>(texture->Width()) /
                         static_cast<float>(texture->Height() < 2 ? 1 : texture->Height());
    UiKit::Place(logo->Box(), middle, {132 * aspect, 132}, {0, panelHeight / 2 + 72});
}

void AddHeader(const Ref<UiRect>& panel, std::string title) {
    const auto header = UiKit::Panel(panel, GateScreen::Header, 12, "grp_header")->Box();
    // Reaches from 96 to 1 below the panel's top, which leaves the outline free.
    Across(header, 1, -96, 95, 1);
    Across(UiKit::Panel(header, WithAlpha(GateScreen::Cream, 0.1f), 0, "Line")->Box(), 0, 0, 2, 0);
    UiKit::Fill(UiKit::Label(header, std::move(title), 38, Colour::White(), TextAlign::MiddleCentre)->Box());
}

void AddBadge(const Ref<UiRect>& panel, GateScreen::Kind kind) {
    const auto add = [](const Ref<UiRect>& parent, const char* name, const Sprite& shape, float alpha) {
        const auto image = UiKit::Panel(parent, WithAlpha(GateScreen::Gold, alpha), 0, name);
        image->Shown = shape;
        return image->Box();
    };
    const auto badge = add(panel, "img_badge", GateShapes::Disc(), 0.15f);
    UiKit::Place(badge, top, {104, 104}, {0, -132});
    UiKit::Fill(add(badge, "Ring", GateShapes::Ring(), 0.6f));
    UiKit::Place(add(badge, "Icon", GateShapes::Icon(kind), 1), middle, {56, 56});
}

void AddBody(const Ref<UiRect>& panel, std::string text, float height) {
    const auto body =
        UiKit::Label(panel, std::move(text), 32, WithAlpha(GateScreen::Cream, 0.9f), TextAlign::MiddleCentre);
    // Show makes room for line breaks only. Text that wraps has to shrink, from 32 down to 22 at
    // the least, before it is cut off.
    body->Style.SmallestSize = 22;
    body->Style.IsCutOff = true;
    body->Style.LineSpacing = 1.1f;
    Across(body->Box(), 1, -260 - height, height, 60);
}

// Adds a golden button, or a nearly transparent one if it is not the primary one. Its centre is
// x units to the right of the panel's centre.
void AddButton(const Ref<UiRect>& panel, GateScreen::Choice choice, bool isPrimary, Vec2 size, float x) {
    // The golden texture is painted for this exact size with its own round corners, so its panel
    // needs no radius.
    const auto face = isPrimary ? UiKit::Panel(panel, Colour::White(), 0, "btn_primary")
                                : UiKit::Panel(panel, WithAlpha(GateScreen::Cream, 0.06f), 10, "btn_ghost");
    if (isPrimary) face->Shown = GateShapes::GoldFace(size);
    const auto box = UiKit::Place(face->Box(), bottom, size, {x, 76 - size.Y / 2});
    LoginArt::Ring(box, 10,
                   isPrimary ? WithAlpha(GateScreen::Gold, 0.9f) : WithAlpha(GateScreen::Cream, 0.2f));
    const Colour ink = isPrimary ? Colour::White() : WithAlpha(GateScreen::Cream, 0.9f);
    UiKit::Fill(UiKit::Label(box, std::move(choice.Text), 30, ink, TextAlign::MiddleCentre)->Box());
    const auto button = face->Object()->Add<Button>();
    button->Target = face;
    // A Choice without an action still gets a button, but clicking it does nothing.
    if (choice.Action) button->Clicked.Add(std::move(choice.Action));
}

}  // namespace

void GateScreen::Show(Kind kind, std::string title, std::string body, Choice primary,
                      std::optional<Choice> secondary, std::string version) {
    // Has to come before Root is overwritten, or the old canvas would stay on the screen with
    // nothing left to destroy it by.
    Hide();
    const auto safe = LoginArt::Canvas("GateScreen", 3000);
    Root() = safe->Object()->Parent();
    AddBackground(Root()->Get<UiRect>());

    // Counted before the text is moved into its label. Empty text counts as one line.
    const auto lines = static_cast<float>(std::ranges::count(body, '\n') + 1);
    const float bodyHeight = lines * 46 + 8;
    // The 412 are 260 above the text, for header and badge, and 152 below it, for the buttons. Two
    // lines give a text height of 100 and a panel of 512.
    const float height = bodyHeight + 412;
    AddLogo(safe, height);
    const auto panel = UiKit::Panel(safe, Panel, 12, "panel_gate")->Box();
    UiKit::Place(panel, middle, {1120, height}, {0, -30});
    LoginArt::Ring(panel, 12, WithAlpha(Cream, 0.12f));
    AddHeader(panel, std::move(title));
    AddBadge(panel, kind);
    AddBody(panel, std::move(body), bodyHeight);
    if (secondary) {
        // With a width of 400 and centres at -216 and 216, the buttons are 32 apart. The primary
        // one is on the right.
        AddButton(panel, std::move(*secondary), false, {400, 72}, -216);
        AddButton(panel, std::move(primary), true, {400, 72}, 216);
    } else {
        AddButton(panel, std::move(primary), true, {520, 72}, 0);
    }
    // Belongs to the safe area, not to the panel, so it stays at the bottom however tall the box
    // is.
    const auto line =
        UiKit::Label(safe, std::move(version), 20, WithAlpha(Cream, 0.45f), TextAlign::LowerCentre);
    Across(line->Box(), 0, 16, 36, 0);
}

void GateScreen::Hide() { Destroy(Root()); }

bool GateScreen::IsShown() { return static_cast<bool>(Root()); }

}  // namespace Velmora::UI

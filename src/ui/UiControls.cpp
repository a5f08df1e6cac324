// The controls of the UI kit.
#include "ui/UiKit.h"

namespace Velmora::UI {

using namespace Platform;

Ref<Image> UiKit::Panel(const Ref<UiRect>& parent, const Colour& colour, int radius, std::string name) {
    const auto image = Rect(std::move(name), parent)->Object()->Add<Image>();
    // At radius 0, the image gets no sprite from Round. Otherwise, panels of equal radius share
    // one white texture, which the tint colours.
    if (radius > 0) image->Shown = Round(radius);
    image->Tint = colour;
    return image;
}

Ref<Platform::Label> UiKit::Label(const Ref<UiRect>& parent, std::string text, float size,
                                  const std::optional<Colour>& colour, TextAlign align, FontStyle style) {
    const auto label = Rect("Label", parent)->Object()->Add<Platform::Label>();
    label->Text = std::move(text);
    // For BoldItalic, Weights swaps in BoldFont() and clears IsBold, while IsItalic stays set.
    label->Style = Weights({.Face = Font(),
                            .Size = size,
                            .IsBold = style == FontStyle::Bold || style == FontStyle::BoldItalic,
                            .IsItalic = style == FontStyle::Italic || style == FontStyle::BoldItalic,
                            .Align = align});
    label->Tint = colour.value_or(Text);
    // Labels lie on top of buttons and input fields, so they must let taps through to the control
    // below.
    label->CatchesClicks = false;
    return label;
}

// Returns a text colour that is readable on a button of this colour.
static Colour ReadableOn(const Colour& face) {
    // Green weighs most, and a transparent colour counts as darker. Accent, for example, gives
    // 0.59 * 0.78 + 0.11 * 1 = 0.57, so its text is dark; Card gives about 0.1, so its text is
    // bright.
    const float brightness = (0.3f * face.R + 0.59f * face.G + 0.11f * face.B) * face.A;
    return brightness < 0.4f ? UiKit::Text : Rgba(8, 14, 24);
}

Ref<Platform::Button> UiKit::Button(const Ref<UiRect>& parent, std::string text, std::function<void()> click,
                                    const std::optional<Colour>& colour, float size,
                                    const std::optional<Colour>& textColour) {
    const auto face = Panel(parent, colour.value_or(Accent), 26, "Button");
    const auto button = face->Object()->Add<Platform::Button>();
    button->Target = face;
    button->Tints.Highlighted = {1.08f, 1.08f, 1.08f, 1};
    button->Tints.Pressed = {0.8f, 0.8f, 0.85f, 1};
    button->Tints.Disabled = {0.5f, 0.5f, 0.55f, 0.6f};
    button->Tints.FadeSeconds = 0.08f;
    // Click is looked up at each tap, so setting it later also affects buttons that already exist.
    // Both functions are tested first because calling an empty std::function throws an exception.
    button->Clicked.Add([click = std::move(click)] {
        if (Click) Click();
        if (click) click();
    });
    Fill(Label(face->Box(), std::move(text), size, textColour.value_or(ReadableOn(face->Tint)),
               TextAlign::MiddleCentre, FontStyle::Bold)
             ->Box());
    return button;
}

Ref<TextInput> UiKit::Input(const Ref<UiRect>& parent, std::string placeholder, bool password, float size) {
    const auto well = Panel(parent, Field, 22, "Input");
    well->Edge = Graphic::Outline{Line, {2, -2}};
    const auto input = well->Object()->Add<TextInput>();
    input->Target = well;
    const auto addLabel = [&](std::string text, const Colour& colour) {
        const auto label = Label(well->Box(), std::move(text), size, colour);
        // Fill stretches the label over the field. The new offsets then move its left and right
        // edges 34 units inwards, which is more than the corner radius of 22.
        Fill(label->Box())->SetOffsets({34, 0}, {-34, 0});
        return label;
    };
    input->Shown = addLabel("", Text);
    // What the player types must appear literally, even if it looks like markup.
    input->Shown->Style.HasMarkup = false;
    input->Placeholder = addLabel(std::move(placeholder), Muted);
    if (password) input->Mask = u'•';
    input->CaretTint = Accent;
    input->SelectionTint = {Accent.R, Accent.G, Accent.B, 0.35f};
    return input;
}

Ref<Toggle> UiKit::Check(const Ref<UiRect>& parent, std::string text, bool on, float size) {
    const auto check = Rect("Check", parent);
    const auto box = Panel(check, Field, 10, "Box");
    Place(box->Box(), {0, 0.5f}, {54, 54});
    box->Edge = Graphic::Outline{{1, 1, 1, 0.25f}};
    const auto tick = Panel(box->Box(), Accent, 8, "Tick");
    // The margin of 10 on each side leaves 54 - 2 * 10 = 34 units for the tick.
    Fill(tick->Box(), 10);
    // The text starts 74 units from the left: 54 for the box and a gap of 20.
    Fill(Label(check, std::move(text), size)->Box())->SetOffsets({74, 0}, {});
    const auto toggle = check->Object()->Add<Toggle>();
    toggle->Target = box;
    toggle->Tick = tick;
    toggle->SetChecked(on);
    return toggle;
}

Ref<Column> UiKit::List(const Ref<UiRect>& parent, Ref<ScrollView>& scroll) {
    scroll = parent->NewChild<ScrollView>("List");
    scroll->Sensitivity = 40;
    scroll->Object()->Add<Image>()->Tint = Colour::Clear();  // lets the player drag between the rows, too
    const auto content = scroll->NewChild<Column>("Content");
    // The column spans the top edge of the view and has its pivot there, so a change of its height
    // moves only its lower edge.
    content->AnchorMin = {0, 1};
    content->AnchorMax = {1, 1};
    content->Pivot = {0.5f, 1};
    content->Size = {};
    content->Spacing = 18;
    scroll->Content = content;
    return content;
}

Ref<Image> UiKit::Dot(const Ref<UiRect>& parent, const Colour& colour, float size) {
    // Half the diameter as corner radius turns the square into a circle: 22 gives 11. The fraction
    // is cut off, so a size below 2 gives radius 0 and a dot without round corners.
    const auto dot = Panel(parent, colour, static_cast<int>(size / 2), "Dot");
    dot->Box()->Size = {size, size};
    return dot;
}

}  // namespace Velmora::UI

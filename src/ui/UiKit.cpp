/*
 * Finds the fonts of the UI and lays out its rectangles. Fonts are loaded when first asked for and
 * then kept, with a chain of replacements for missing ones. Canvas creates the root of a screen
 * and puts a child into it whose SafeFit component follows the safe area; screens add their
 * content to that child. Rect, Place and Fill then create and position rectangles through their
 * anchors, and return them so that calls can be nested.
 */
#include "ui/UiKit.h"

#include <algorithm>
#include <array>

#include "base/Forever.h"
#include "base/Numbers.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Gui.h"
#include "platform/device/App.h"
#include "platform/device/Screen.h"

namespace Velmora::UI {

using namespace Platform;

// ---- Fonts

Asset<Platform::Font> UiKit::Font() {
    static auto& kept = Forever<Asset<Platform::Font>>();
    // Each step runs only if the ones before it found nothing: first the medium weight, then the
    // regular one, then the fonts of the system.
    if (!kept) kept = Resources::Load<Platform::Font>("Fonts/Kanit-Medium");
    if (!kept) kept = Resources::Load<Platform::Font>("Fonts/Kanit-Regular");
    if (!kept)
        kept = Platform::Font::OfSystem({"Leelawadee UI", "Leelawadee", "Tahoma", "Thonburi", "Sukhumvit Set",
                                         "Noto Sans Thai", "Noto Sans", "Roboto", "Helvetica Neue", "Arial"});
    return kept;
}

// Returns the packaged font or, if it is missing, the normal one. `kept` stores it for the next calls.
static Asset<Font> PackagedFont(Asset<Font>& kept, const char* name) {
    if (!kept) kept = Resources::Load<Font>(name);
    // The replacement is stored as well, so the packaged font is not looked for again while `kept`
    // is set.
    if (!kept) kept = UiKit::Font();
    return kept;
}

Asset<Platform::Font> UiKit::BoldFont() {
    static auto& kept = Forever<Asset<Platform::Font>>();
    return PackagedFont(kept, "Fonts/Kanit-SemiBold");
}

Asset<Platform::Font> UiKit::MonoFont() {
    static auto& kept = Forever<Asset<Platform::Font>>();
    return PackagedFont(kept, "Fonts/SpaceMono-Regular");
}

TextStyle UiKit::Weights(TextStyle style) {
    if (style.IsBold) {
        style.Face = BoldFont();
        // The face is already bold now; with the flag still set, its letters would be thickened on
        // top of that. It also makes a second call harmless.
        style.IsBold = false;
    }
    return style;
}

void UiKit::Weights(const Ref<Platform::Label>& label) { label->Style = Weights(label->Style); }

void UiKit::GuiFont() {
    if (Gui::CurrentFont() != Font()) Gui::SetFont(Font());
}

// ---- Layout

Ref<UiRect> UiKit::Canvas(std::string name, int order) {
    // The event system is shared by all canvases and outlives scene loads, so a second one must
    // not be created.
    if (!EventSystem::Current()) {
        const auto events = SceneObject::Create("EventSystem");
        events->Add<EventSystem>();
        events->SurviveLoads();
    }
    const auto canvas = SceneObject::Create(std::move(name))->Add<Platform::Canvas>();
    canvas->Order = order;
    canvas->Reference = {1920, 1080};
    canvas->Match = 0.6f;
    const auto safe = Rect("Safe", canvas);
    // Fits at once, so that the rectangle is already right before the first Update.
    safe->Object()->Add<SafeFit>()->Fit();
    return safe;
}

// Returns the left, right, bottom and top inset after "-safearea", or nothing if the command line does not
// contain them.
static std::optional<std::array<float, 4>> InsetsFromCommandLine() {
    const auto& words = App::CommandLine;
    const auto word = std::ranges::find(words, "-safearea");
    // The option and its four values need five words. This also covers a missing option, where the
    // difference is 0. A value that is not a number counts as 0.
    if (words.end() - word < 5) return {};
    std::array<float, 4> insets{};
    for (std::size_t i = 0; i < 4; ++i)
        insets[i] = ToNumber<float>(word[static_cast<std::ptrdiff_t>(i) + 1]).value_or(0);
    return insets;
}

Platform::Rect UiKit::SafeArea() {
    // The command line is read only at the first call; later changes to it have no effect.
    static const auto insets = InsetsFromCommandLine();
    if (!insets) return Screen::SafeArea();
    const auto [left, right, bottom, top] = *insets;
    const auto [width, height] = Screen::Size();
    // For example, insets of 100, 50, 20 and 30 on a screen of 2400 x 1080 give a rectangle at
    // (100, 20) of 2250 x 1030.
    return {left, bottom, static_cast<float>(width) - left - right,
            static_cast<float>(height) - bottom - top};
}

void SafeFit::Fit() {
    // Both values are stored before the early return, so Update does not call Fit again until one
    // of them changes. The return avoids a division by zero.
    _area = UiKit::SafeArea();
    _screen = Screen::Size();
    if (_screen.Width <= 0 || _screen.Height <= 0) return;
    const auto width = static_cast<float>(_screen.Width);
    const auto height = static_cast<float>(_screen.Height);
    const auto rect = Object()->Get<UiRect>();
    // Anchors are fractions of the parent, so pixels need no conversion to canvas units. A left
    // inset of 240 on a width of 2400 gives 0.1.
    rect->AnchorMin = {_area.X / width, _area.Y / height};
    rect->AnchorMax = {(_area.X + _area.Width) / width, (_area.Y + _area.Height) / height};
    rect->SetOffsets({}, {});
}

void SafeFit::Update() {
    // The safe area can change while the size stays the same, for example when a phone is turned
    // upside down.
    if (Screen::Size() != _screen || UiKit::SafeArea() != _area) Fit();
}

Ref<UiRect> UiKit::Rect(std::string name, const Ref<UiRect>& parent) {
    return parent->NewChild(std::move(name));
}

Ref<UiRect> UiKit::Place(const Ref<UiRect>& rect, Vec2 anchor, Vec2 size, Vec2 offset) {
    // With pivot and anchors equal, {0, 0.5f} puts the middle of the left edge on the same point
    // of the parent.
    rect->Pivot = rect->AnchorMin = rect->AnchorMax = anchor;
    rect->Size = size;
    rect->Position = offset;
    return rect;
}

Ref<UiRect> UiKit::Fill(const Ref<UiRect>& rect, float margin) {
    rect->AnchorMin = {0, 0};
    rect->AnchorMax = {1, 1};
    rect->SetOffsets({margin, margin}, {-margin, -margin});
    return rect;
}

}  // namespace Velmora::UI

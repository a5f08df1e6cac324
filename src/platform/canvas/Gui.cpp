#include "platform/canvas/Gui.h"

#include <algorithm>
#include <functional>
#include <utility>

#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

struct State {
    std::vector<Gui::Item> Items;
    Asset<Font> Face;
    std::string PressNext;      // the button that a test wants to press in the next frame (Gui::Press)
    std::string PressNow;       // the button that it presses in this frame
    Vec2 DownPosition{-1, -1};  // where the pointer went down; outside of the screen while it is up
};

State& CurrentState() {
    static State state;
    return state;
}

// Converts a position of the pointer, which counts from the lower left corner of the screen, to one that
// counts from the upper left corner.
Vec2 FromTop(Vec2 pixel) { return {pixel.X, static_cast<float>(Screen::Size().Height) - pixel.Y}; }

void Add(const Rect& area, const Colour& tint, std::string_view text = {}, const TextStyle& style = {},
         bool isButton = false) {
    Gui::Item& item =
        CurrentState().Items.emplace_back(area, tint, std::string(text), style, isButton, Gui::Depth);
    if (!item.Style.Face) item.Style.Face = CurrentState().Face;
}

}  // namespace

void Gui::SetFont(const Asset<Font>& font) { CurrentState().Face = font; }
Asset<Font> Gui::CurrentFont() { return CurrentState().Face; }
const std::vector<Gui::Item>& Gui::Drawn() { return CurrentState().Items; }
void Gui::Press(std::string text) { CurrentState().PressNext = std::move(text); }

void Gui::Fill(const Rect& area, const Colour& colour) { Add(area, colour); }

void Gui::Text(const Rect& area, std::string_view text, const TextStyle& style, const Colour& colour) {
    if (!text.empty()) Add(area, colour, text, style);
}

bool Gui::Button(const Rect& area, std::string_view text, const TextStyle& style) {
    const Input::Pointer& pointer = Input::CurrentPointer();
    const bool isHit =
        area.Contains(FromTop(pointer.Position)) && area.Contains(FromTop(CurrentState().DownPosition));
    const float light = isHit && pointer.IsDown ? 0.12f : 0.25f;
    Add(area, {light, light, light, 0.9f});
    Add(area, Colour::White(), text, style, true);
    CurrentState().Items.back().Style.Align = TextAlign::MiddleCentre;
    if (!text.empty() && CurrentState().PressNow == text) {
        CurrentState().PressNow.clear();
        return true;
    }
    return isHit && pointer.WentUp;
}

void Gui::CollectItems() {
    State& state = CurrentState();
    state.Items.clear();
    state.PressNow = std::exchange(state.PressNext, {});
    if (Input::CurrentPointer().WentDown) state.DownPosition = Input::CurrentPointer().Position;
    Scene::Get().RunGui([] { Depth = 0; });
    std::ranges::stable_sort(state.Items, std::greater(), &Item::Depth);
    if (!Input::CurrentPointer().IsDown) state.DownPosition = {-1, -1};
}

bool Gui::IsButtonAt(Vec2 pixel) {
    return std::ranges::any_of(Drawn(), [position = FromTop(pixel)](const Item& item) {
        return item.IsButton && item.Area.Contains(position);
    });
}

}  // namespace Velmora::Platform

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
    std::string Asked, Pressed;  // by a test: for the next frame, and in this one
    Vec2 DownAt{-1, -1};         // where the pointer went down
};

State& CurrentState() {
    static State state;
    return state;
}

// Of the screen's lower left corner, as the input has it, to the GUI's upper left one.
Vec2 Turned(Vec2 pixel) { return {pixel.X, static_cast<float>(Screen::Size().Height) - pixel.Y}; }

void Add(const Rect& at, const Colour& tint, std::string_view text = {}, const TextStyle& style = {},
         bool isButton = false) {
    Gui::Item& item =
        CurrentState().Items.emplace_back(at, tint, std::string(text), style, isButton, Gui::Depth);
    if (!item.Style.Face) item.Style.Face = CurrentState().Face;
}

}  // namespace

void Gui::SetFont(const Asset<Font>& font) { CurrentState().Face = font; }
Asset<Font> Gui::CurrentFont() { return CurrentState().Face; }
const std::vector<Gui::Item>& Gui::Drawn() { return CurrentState().Items; }
void Gui::Press(std::string text) { CurrentState().Asked = std::move(text); }

void Gui::Fill(const Rect& at, const Colour& colour) { Add(at, colour); }

void Gui::Text(const Rect& at, std::string_view text, const TextStyle& style, const Colour& colour) {
    if (!text.empty()) Add(at, colour, text, style);
}

bool Gui::Button(const Rect& at, std::string_view text, const TextStyle& style) {
    const Input::Pointer& pointer = Input::CurrentPointer();
    const bool isHit = at.Contains(Turned(pointer.Position)) && at.Contains(Turned(CurrentState().DownAt));
    const float light = isHit && pointer.IsDown ? 0.12f : 0.25f;
    Add(at, {light, light, light, 0.9f});
    Add(at, Colour::White(), text, style, true);
    CurrentState().Items.back().Style.Align = TextAlign::MiddleCentre;
    if (!text.empty() && CurrentState().Pressed == text) return CurrentState().Pressed.clear(), true;
    return isHit && pointer.WentUp;
}

void Gui::Run() {
    State& now = CurrentState();
    now.Items.clear();
    now.Pressed = std::exchange(now.Asked, {});
    if (Input::CurrentPointer().WentDown) now.DownAt = Input::CurrentPointer().Position;
    Scene::Get().RunGui([] { Depth = 0; });
    std::ranges::stable_sort(now.Items, std::greater(), &Item::Depth);
    if (!Input::CurrentPointer().IsDown) now.DownAt = {-1, -1};
}

bool Gui::IsButtonAt(Vec2 pixel) {
    return std::ranges::any_of(
        Drawn(), [at = Turned(pixel)](const Item& item) { return item.IsButton && item.At.Contains(at); });
}

}  // namespace Velmora::Platform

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

State& Now() {
    static State state;
    return state;
}

// Of the screen's lower left corner, as the input has it, to the GUI's upper left one.
Vec2 Turned(Vec2 pixel) { return {pixel.X, static_cast<float>(Screen::Size().Height) - pixel.Y}; }

void Add(const Rect& at, const Colour& tint, std::string_view text = {}, const TextStyle& style = {},
         bool isButton = false) {
    Gui::Item& item = Now().Items.emplace_back(at, tint, std::string(text), style, isButton, Gui::Depth);
    if (!item.Style.Face) item.Style.Face = Now().Face;
}

}  // namespace

void Gui::SetFont(const Asset<Font>& font) { Now().Face = font; }
Asset<Font> Gui::CurrentFont() { return Now().Face; }
const std::vector<Gui::Item>& Gui::Drawn() { return Now().Items; }
void Gui::Press(std::string text) { Now().Asked = std::move(text); }

void Gui::Fill(const Rect& at, const Colour& colour) { Add(at, colour); }

void Gui::Text(const Rect& at, std::string_view text, const TextStyle& style, const Colour& colour) {
    if (!text.empty()) Add(at, colour, text, style);
}

bool Gui::Button(const Rect& at, std::string_view text, const TextStyle& style) {
    const Input::Pointer& pointer = Input::ThePointer();
    const bool isHit = at.Contains(Turned(pointer.At)) && at.Contains(Turned(Now().DownAt));
    const float light = isHit && pointer.IsDown ? 0.12f : 0.25f;
    Add(at, {light, light, light, 0.9f});
    Add(at, Colour::White(), text, style, true);
    Now().Items.back().Style.Align = TextAlign::MiddleCentre;
    if (!text.empty() && Now().Pressed == text) return Now().Pressed.clear(), true;
    return isHit && pointer.WentUp;
}

void Gui::Run() {
    State& now = Now();
    now.Items.clear();
    now.Pressed = std::exchange(now.Asked, {});
    if (Input::ThePointer().WentDown) now.DownAt = Input::ThePointer().At;
    Scene::Get().RunGui([] { Depth = 0; });
    std::ranges::stable_sort(now.Items, std::greater(), &Item::Depth);
    if (!Input::ThePointer().IsDown) now.DownAt = {-1, -1};
}

bool Gui::IsButtonAt(Vec2 pixel) {
    return std::ranges::any_of(
        Drawn(), [at = Turned(pixel)](const Item& item) { return item.IsButton && item.At.Contains(at); });
}

}  // namespace Velmora::Platform

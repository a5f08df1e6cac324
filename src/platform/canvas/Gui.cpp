#include "platform/canvas/Gui.h"

#include <algorithm>
#include <functional>
#include <ranges>
#include <utility>

#include "platform/device/Input.h"
#include "platform/device/Screen.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

// A finger that went down on a button.
struct Finger {
    int Number;
    Gui::Item Button;       // the button, as it was drawn when the finger was over it last
    bool IsOver;            // whether the finger is still over the button, and nothing else covers it there
    bool IsLifted = false;  // in this frame
};

struct State {
    std::vector<Gui::Item> Items;
    PixelSize Size;  // the size of the screen when Items were drawn
    Asset<Font> Face;
    std::string PressNext;  // the button that a test wants to press in the next frame (Gui::Press)
    std::string PressNow;   // the button that it presses in this frame
    std::vector<Finger> Fingers;
};

State& CurrentState() {
    static State state;
    return state;
}

// Converts a position of a finger, which counts from the lower left corner of the screen, to one that counts
// from the upper left corner.
Vec2 FromTop(Vec2 pixel) { return {pixel.X, static_cast<float>(Screen::Size().Height) - pixel.Y}; }

// Returns the topmost item of the last frame that catches touches at this position, or nullptr. The position
// counts from the lower left corner of the screen.
const Gui::Item* TopmostAt(Vec2 pixel) {
    const State& state = CurrentState();
    // If the phone was turned since the last frame, the player has touched the old image.
    const PixelSize now = Screen::Size();
    const Vec2 scale{static_cast<float>(state.Size.Width) / static_cast<float>(now.Width),
                     static_cast<float>(state.Size.Height) / static_cast<float>(now.Height)};
    const Vec2 position = FromTop(pixel) * scale;
    for (const Gui::Item& item : state.Items | std::views::reverse) {
        const bool isOpaque = item.Text.empty() && item.Tint.A > 0.5f;
        if ((item.IsButton || isOpaque) && item.Area.Contains(position)) return &item;
    }
    return nullptr;
}

// Whether an item of the last frame is the button that has this area and text now. One of the two may change
// from frame to frame, because a button may move or count seconds.
bool IsSameButton(const Gui::Item& item, int depth, const Rect& area, std::string_view text) {
    return item.IsButton && item.Depth == depth && (item.Area == area || item.Text == text);
}

// Finds out which of the buttons that were drawn last the fingers touch.
void FollowFingers() {
    std::vector<Finger>& fingers = CurrentState().Fingers;
    std::erase_if(fingers, [](const Finger& finger) {
        const auto touch = std::ranges::find(Input::Touches(), finger.Number, &Input::Touch::Finger);
        return touch == Input::Touches().end() || touch->WentDown;
    });
    for (const Input::Touch& touch : Input::Touches()) {
        const Gui::Item* pressed = touch.WentDown ? TopmostAt(touch.DownPosition) : nullptr;
        if (pressed && pressed->IsButton) {
            // Only one finger can press a button at a time.
            const auto isOnIt = [&](const Finger& finger) {
                return finger.IsOver && !finger.IsLifted && finger.Button.Area == pressed->Area;
            };
            if (std::ranges::none_of(fingers, isOnIt)) fingers.push_back({touch.Finger, *pressed, false});
        }
        const auto finger = std::ranges::find(fingers, touch.Finger, &Finger::Number);
        if (finger == fingers.end()) continue;
        finger->IsLifted = touch.WentUp;
        const Gui::Item* item = TopmostAt(touch.Position);
        const Gui::Item& button = finger->Button;
        finger->IsOver = item && IsSameButton(*item, button.Depth, button.Area, button.Text);
        if (finger->IsOver) finger->Button = *item;
    }
}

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
    bool isHeld = false;
    bool isClicked = false;
    for (const Input::Touch& touch : Input::Touches()) {
        const auto isOnThis = [&](const Finger& finger) {
            return finger.Number == touch.Finger && finger.IsOver &&
                   IsSameButton(finger.Button, Depth, area, text);
        };
        if (std::ranges::none_of(CurrentState().Fingers, isOnThis) ||
            !area.Contains(FromTop(touch.DownPosition)) || !area.Contains(FromTop(touch.Position)))
            continue;
        isHeld |= touch.IsDown;
        isClicked |= touch.WentUp && !touch.IsCancelled;
    }
    const float light = isHeld ? 0.12f : 0.25f;
    Add(area, {light, light, light, 0.9f});
    Add(area, Colour::White(), text, style, true);
    CurrentState().Items.back().Style.Align = TextAlign::MiddleCentre;
    if (!text.empty() && CurrentState().PressNow == text) {
        CurrentState().PressNow.clear();
        return true;
    }
    return isClicked;
}

void Gui::CollectItems() {
    FollowFingers();
    State& state = CurrentState();
    state.Items.clear();
    const bool isTurned = std::exchange(state.Size, Screen::Size()) != Screen::Size();
    state.PressNow = std::exchange(state.PressNext, {});
    Scene::Get().RunGui([] { Depth = 0; });
    Scene::Get().RunStarts();  // DrawGui may have created parts of a canvas, which is drawn next
    std::ranges::stable_sort(state.Items, std::greater(), &Item::Depth);
    // A finger that went down right after the phone was turned may have aimed at the new image.
    if (isTurned) FollowFingers();
}

bool Gui::Covers(Vec2 pixel) { return TopmostAt(pixel) != nullptr; }

}  // namespace Velmora::Platform

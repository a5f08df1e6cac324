#include "platform/device/Input.h"

#include <algorithm>
#include <bitset>

namespace Velmora::Platform {

namespace {

struct State {
    Input::Pointer Pointer;
    std::vector<Input::Touch> Touches;
    std::bitset<256> Keys, KeysWentDown;
    std::string Typed;
    bool IsTapped = false;
};

State current;  // the state that the game sees in this frame
State next;     // the state for the next frame, with all events that were reported so far

bool IsKey(int key) { return key >= 0 && key < 256; }

void Press(Input::Touch& touch, Vec2 position) {
    touch.Position = position;
    touch.IsDown = touch.WentDown = true;
}

void Release(Input::Touch& touch, Vec2 position) {
    touch.Position = position;
    touch.WentUp |= touch.IsDown;
    touch.IsDown = false;
}

Input::Touch* Find(int finger) {
    const auto found = std::ranges::find(next.Touches, finger, &Input::Touch::Finger);
    return found == next.Touches.end() ? nullptr : &*found;
}

}  // namespace

bool Input::IsTapped() { return current.IsTapped; }
bool Input::IsDown(int key) { return IsKey(key) && current.Keys[static_cast<std::size_t>(key)]; }
bool Input::WentDown(int key) { return IsKey(key) && current.KeysWentDown[static_cast<std::size_t>(key)]; }
const std::vector<Input::Touch>& Input::Touches() { return current.Touches; }
const Input::Pointer& Input::CurrentPointer() { return current.Pointer; }
const std::string& Input::Typed() { return current.Typed; }

void Input::Press(Vec2 position, int finger) {
    if (!Find(finger)) next.Touches.push_back({.Finger = finger});
    Platform::Press(*Find(finger), position);
    if (finger == 0) Platform::Press(next.Pointer, position);
    next.IsTapped = true;
}

void Input::Move(Vec2 position, int finger) {
    if (Touch* touch = Find(finger)) touch->Position = position;
    if (finger == 0) next.Pointer.Position = position;
}

void Input::Release(Vec2 position, int finger) {
    if (Touch* touch = Find(finger)) Platform::Release(*touch, position);
    if (finger == 0) Platform::Release(next.Pointer, position);
}

void Input::Scroll(float steps) { next.Pointer.Scroll += steps; }

void Input::Type(std::string_view text) {
    next.IsTapped = true;
    next.Typed += text;
}

void Input::PressKey(int key) {
    next.IsTapped = true;
    if (!IsKey(key)) return;
    const auto index = static_cast<std::size_t>(key);
    next.KeysWentDown[index] = next.KeysWentDown[index] || !next.Keys[index];
    next.Keys[index] = true;
}

void Input::ReleaseKey(int key) {
    if (IsKey(key)) next.Keys[static_cast<std::size_t>(key)] = false;
}

void Input::ReleaseKeys() { next.Keys.reset(); }

void Input::NextFrame() {
    current = next;
    next.IsTapped = false;
    next.KeysWentDown.reset();
    next.Typed.clear();
    next.Pointer.Scroll = 0;
    next.Pointer.WentDown = next.Pointer.WentUp = false;
    std::erase_if(next.Touches, [](const Touch& touch) { return !touch.IsDown; });
    for (Touch& touch : next.Touches) touch.WentDown = touch.WentUp = false;
}

}  // namespace Velmora::Platform

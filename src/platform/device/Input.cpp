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

State now, coming;

bool IsKey(int key) { return key >= 0 && key < 256; }

void Press(Input::Touch& touch, Vec2 at) {
    touch.Position = at;
    touch.IsDown = touch.WentDown = true;
}

void Release(Input::Touch& touch, Vec2 at) {
    touch.Position = at;
    touch.WentUp |= touch.IsDown;
    touch.IsDown = false;
}

Input::Touch* Find(int finger) {
    const auto found = std::ranges::find(coming.Touches, finger, &Input::Touch::Finger);
    return found == coming.Touches.end() ? nullptr : &*found;
}

}  // namespace

bool Input::IsTapped() { return now.IsTapped; }
bool Input::IsDown(int key) { return IsKey(key) && now.Keys[static_cast<std::size_t>(key)]; }
bool Input::WentDown(int key) { return IsKey(key) && now.KeysWentDown[static_cast<std::size_t>(key)]; }
const std::vector<Input::Touch>& Input::Touches() { return now.Touches; }
const Input::Pointer& Input::CurrentPointer() { return now.Pointer; }
const std::string& Input::Typed() { return now.Typed; }

void Input::Press(Vec2 at, int finger) {
    if (!Find(finger)) coming.Touches.push_back({.Finger = finger});
    Platform::Press(*Find(finger), at);
    if (finger == 0) Platform::Press(coming.Pointer, at);
    coming.IsTapped = true;
}

void Input::Move(Vec2 at, int finger) {
    if (Touch* touch = Find(finger)) touch->Position = at;
    if (finger == 0) coming.Pointer.Position = at;
}

void Input::Release(Vec2 at, int finger) {
    if (Touch* touch = Find(finger)) Platform::Release(*touch, at);
    if (finger == 0) Platform::Release(coming.Pointer, at);
}

void Input::Scroll(float turns) { coming.Pointer.Scroll += turns; }

void Input::PressKey(std::string_view typed) {
    coming.IsTapped = true;
    coming.Typed += typed;
}

void Input::HoldKey(int key) {
    coming.IsTapped = true;
    if (!IsKey(key)) return;
    const auto index = static_cast<std::size_t>(key);
    coming.KeysWentDown[index] = coming.KeysWentDown[index] || !coming.Keys[index];
    coming.Keys[index] = true;
}

void Input::ReleaseKey(int key) {
    if (IsKey(key)) coming.Keys[static_cast<std::size_t>(key)] = false;
}

void Input::ReleaseKeys() { coming.Keys.reset(); }

void Input::NextFrame() {
    now = coming;
    coming.IsTapped = false;
    coming.KeysWentDown.reset();
    coming.Typed.clear();
    coming.Pointer.Scroll = 0;
    coming.Pointer.WentDown = coming.Pointer.WentUp = false;
    std::erase_if(coming.Touches, [](const Touch& touch) { return !touch.IsDown; });
    for (Touch& touch : coming.Touches) touch.WentDown = touch.WentUp = false;
}

}  // namespace Velmora::Platform

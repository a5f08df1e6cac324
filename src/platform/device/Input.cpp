#include "platform/device/Input.h"

#include <utility>

namespace Velmora::Platform {

namespace {

struct State {
    Input::Pointer Pointer;
    std::string Typed;
    bool IsTapped = false;
};

State now, coming;

}  // namespace

bool Input::IsTapped() { return now.IsTapped; }
const Input::Pointer& Input::ThePointer() { return now.Pointer; }
const std::string& Input::Typed() { return now.Typed; }

void Input::Press(Vec2 at) {
    coming.Pointer.At = at;
    coming.Pointer.IsDown = coming.Pointer.WentDown = coming.IsTapped = true;
}

void Input::Move(Vec2 at) { coming.Pointer.At = at; }

void Input::Release(Vec2 at) {
    coming.Pointer.At = at;
    coming.Pointer.WentUp = coming.Pointer.IsDown;
    coming.Pointer.IsDown = false;
}

void Input::Scroll(float turns) { coming.Pointer.Scroll += turns; }

void Input::PressKey(std::string_view typed) {
    coming.IsTapped = true;
    coming.Typed += typed;
}

void Input::NextFrame() {
    std::swap(now, coming);
    coming.Pointer = now.Pointer;
    coming.Pointer.WentDown = coming.Pointer.WentUp = coming.IsTapped = false;
    coming.Pointer.Scroll = 0;
    coming.Typed.clear();
}

}  // namespace Velmora::Platform

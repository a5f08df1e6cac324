#include <cmath>

#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/UiPainter.h"
#include "platform/device/Input.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

Ref<EventSystem> current;

template <class T> Ref<T> Nearest(const Ref<Graphic>& graphic) {
    for (Ref<SceneObject> object = graphic ? graphic->Object() : nullptr; object; object = object->Parent())
        if (const Ref<T> found = object->Get<T>()) return found;
    return {};
}

Vec2 Within(const Component& control, Vec2 pixel) {
    return control.Object()->Get<UiRect>()->Placement().ToUnits(pixel);
}

}  // namespace

Ref<EventSystem> EventSystem::Current() { return current; }
void EventSystem::OnEnabled() { current = this; }

void EventSystem::Update() {
    const Input::Pointer& pointer = Input::CurrentPointer();
    const bool isResting =
        pointer.Position == _lastAt && !pointer.IsDown && !pointer.WentUp && pointer.Scroll == 0;
    if (!isResting) Point();
    if (_selected && _selected->_isSelected && !Input::Typed().empty())
        Scene::CallAndLogErrors("typing", [&] { _selected->Type(Input::Typed()); });
}

void EventSystem::Point() {
    const Input::Pointer& pointer = Input::CurrentPointer();
    const Ref<Graphic> under =
        Gui::IsButtonAt(pointer.Position) ? nullptr : UiPainter::Get().At(pointer.Position);
    const Ref<ScrollView> view = Nearest<ScrollView>(under);
    Ref<Control> over = Nearest<Control>(under);
    if (over && !(over->IsUsable && over->IsOn())) over = {};

    if (_over) _over->_isUnder = false;
    if (over) over->_isUnder = true;
    _over = over;
    if (pointer.WentDown) Press(pointer.Position, over, view);
    Move(pointer.Position);
    if (pointer.WentUp) Release(over);
    if (view && pointer.Scroll != 0) view->Pull(-pointer.Scroll * view->Sensitivity);
}

void EventSystem::Press(Vec2 at, const Ref<Control>& control, const Ref<ScrollView>& view) {
    _downAt = _lastAt = at;
    _pressed = control;
    _view = view;
    Select(control);
    if (!control) return;
    control->_isPressed = true;
    control->Press(Within(*control, at));
}

void EventSystem::Select(const Ref<Control>& control) {
    const Ref<Control> left = std::exchange(_selected, control);
    if (left && left != control && left->_isSelected) {
        left->_isSelected = false;
        Scene::CallAndLogErrors("leaving a control", [&] { left->Leave(); });
    }
    if (!control || _selected != control) return;  // leaving may destroy it, or select another one
    control->_isSelected = true;
    control->Enter();
}

void Control::Select() {
    if (current && IsUsable && IsOn()) current->Select(this);
}

// What was pressed in a list is let go once the finger pulls the list.
void EventSystem::Move(Vec2 at) {
    constexpr float slack = 12;  // pixels
    if (_view && (_view->_isHeld || std::abs(at.Y - _downAt.Y) > slack)) {
        _view->_isHeld = true;
        _view->Pull((at.Y - _lastAt.Y) / _view->Placement().Scale.Y);
        if (_pressed) _pressed->_isPressed = false;
        _pressed = {};
    }
    if (_pressed) _pressed->Drag(Within(*_pressed, at));
    _lastAt = at;
}

void EventSystem::Release(const Ref<Control>& over) {
    if (_view) _view->_isHeld = false;
    _view = {};
    const Ref<Control> pressed = std::exchange(_pressed, {});
    if (!pressed) return;
    pressed->_isPressed = false;
    if (pressed == over) Scene::CallAndLogErrors("click", [&] { pressed->Click(); });
}

}  // namespace Velmora::Platform

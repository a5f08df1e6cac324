#include <cmath>

#include "platform/canvas/Controls.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/UiPainter.h"
#include "platform/device/Input.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

Ref<EventSystem> current;

// Returns the component of type T on the object of the graphic, or on the nearest object above it.
template <class T> Ref<T> Nearest(const Ref<Graphic>& graphic) {
    for (Ref<SceneObject> object = graphic ? graphic->Object() : nullptr; object; object = object->Parent())
        if (const Ref<T> found = object->Get<T>()) return found;
    return {};
}

// Converts a position on the screen to units relative to the pivot of the control's rectangle.
Vec2 ToUnitsOf(const Component& control, Vec2 pixel) {
    return control.Object()->Get<UiRect>()->Placement().ToUnits(pixel);
}

}  // namespace

Ref<EventSystem> EventSystem::Current() { return current; }
void EventSystem::OnEnabled() { current = this; }

void EventSystem::Update() {
    const Input::Pointer& pointer = Input::CurrentPointer();
    const bool isUnchanged =
        pointer.Position == _lastPosition && !pointer.IsDown && !pointer.WentUp && pointer.Scroll == 0;
    if (!isUnchanged) HandlePointer();
    if (_selected && _selected->_isSelected && !Input::Typed().empty())
        Scene::CallAndLogErrors("typing", [&] { _selected->OnTyped(Input::Typed()); });
}

void EventSystem::HandlePointer() {
    const Input::Pointer& pointer = Input::CurrentPointer();
    // The immediate-mode GUI is over all canvases.
    const Ref<Graphic> graphic =
        Gui::IsButtonAt(pointer.Position) ? nullptr : UiPainter::Get().GraphicAt(pointer.Position);
    const Ref<ScrollView> view = Nearest<ScrollView>(graphic);
    Ref<Control> hovered = Nearest<Control>(graphic);
    if (hovered && !(hovered->IsUsable && hovered->IsOn())) hovered = {};

    if (_hovered) _hovered->_isHovered = false;
    if (hovered) hovered->_isHovered = true;
    _hovered = hovered;
    if (pointer.WentDown) HandlePointerDown(pointer.Position, hovered, view);
    HandlePointerMove(pointer.Position);
    if (pointer.WentUp) HandlePointerUp(hovered);
    if (view && pointer.Scroll != 0) view->Scroll(-pointer.Scroll * view->Sensitivity);
}

void EventSystem::HandlePointerDown(Vec2 position, const Ref<Control>& control, const Ref<ScrollView>& view) {
    _downPosition = _lastPosition = position;
    _pressed = control;
    _view = view;
    Select(control);
    if (!control) return;
    control->_isPressed = true;
    control->OnPressed(ToUnitsOf(*control, position));
}

void EventSystem::Select(const Ref<Control>& control) {
    const Ref<Control> last = std::exchange(_selected, control);
    if (last && last != control && last->_isSelected) {
        last->_isSelected = false;
        Scene::CallAndLogErrors("leaving a control", [&] { last->OnUnselected(); });
    }
    if (!control || _selected != control)
        return;  // OnUnselected may destroy the control or select another one
    control->_isSelected = true;
    control->OnSelected();
}

void Control::Select() {
    if (current && IsUsable && IsOn()) current->Select(this);
}

// If the pointer went down in a scroll view and has moved far enough, the player wants to scroll. The control
// that was pressed is then released without a click.
void EventSystem::HandlePointerMove(Vec2 position) {
    constexpr float longestTap = 12;  // how far the pointer may move during a click, in pixels
    if (_view && (_view->_isHeld || std::abs(position.Y - _downPosition.Y) > longestTap)) {
        _view->_isHeld = true;
        _view->Scroll((position.Y - _lastPosition.Y) / _view->Placement().Scale.Y);
        if (_pressed) _pressed->_isPressed = false;
        _pressed = {};
    }
    if (_pressed) _pressed->OnDragged(ToUnitsOf(*_pressed, position));
    _lastPosition = position;
}

void EventSystem::HandlePointerUp(const Ref<Control>& hovered) {
    if (_view) _view->_isHeld = false;
    _view = {};
    const Ref<Control> pressed = std::exchange(_pressed, {});
    if (!pressed) return;
    pressed->_isPressed = false;
    if (pressed == hovered) Scene::CallAndLogErrors("click", [&] { pressed->OnClicked(); });
}

}  // namespace Velmora::Platform

#include "platform/canvas/EventSystem.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Text.h"
#include "platform/canvas/Graphemes.h"
#include "platform/canvas/Gui.h"
#include "platform/canvas/TextInput.h"
#include "platform/canvas/UiPainter.h"
#include "platform/device/Screen.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

// The event systems, in the order in which they were turned on last.
std::vector<Ref<EventSystem>> systems;

// Returns the component of type T on the object, or on the nearest object above it.
template <class T> Ref<T> Nearest(Ref<SceneObject> object) {
    for (; object; object = object->Parent())
        if (const Ref<T> found = object->Get<T>()) return found;
    return {};
}

// Converts a position on the screen to units relative to the pivot of the control's rectangle.
Vec2 ToUnitsOf(const Component& control, Vec2 pixel) {
    return control.Object()->Get<UiRect>()->Placement().ToUnits(pixel);
}

}  // namespace

Ref<EventSystem> EventSystem::Current() {
    std::erase_if(systems, [](const auto& system) { return !system; });
    return systems.empty() ? nullptr : systems.back();
}
void EventSystem::OnEnabled() {
    std::erase(systems, Ref<EventSystem>(this));
    systems.push_back(this);
}
void EventSystem::OnDisabled() {
    // Empty the entries, but do not remove them: one may be in use, if a callback of a control has turned off
    // the event system.
    for (Finger& finger : _fingers) LetGo(finger);
}

bool EventSystem::CanUse(const Ref<Control>& control) {
    return control && control->IsUsable && control->IsOn();
}

EventSystem::Target EventSystem::TargetAt(Vec2 position) {
    if (Gui::Covers(position)) return {.IsGui = true};
    const Ref<Graphic> graphic = UiPainter::Get().GraphicAt(position);
    if (!graphic) return {};
    const Ref<Control> control = Nearest<Control>(graphic->Object());
    return {.List = Nearest<ScrollView>(graphic->Object()), .Usable = CanUse(control) ? control : nullptr};
}

void EventSystem::Update() {
    // Only one event system handles the input of a frame, even if a click turns it off. Otherwise, a quick
    // tap that closes a menu would also click what is behind it.
    const std::uint64_t frame = Scene::Get().FramesBegun;
    if (std::exchange(_lastFrame, frame) == frame) {
        OnDisabled();  // releases what this one has held until the other one was turned on
        return;
    }
    HandleMouse();
    // The player may type the last letter and tap "send" in the same frame, so a text input gets the text
    // first.
    std::u16string typed = ToUtf16(Input::Typed());
    if (TextInput::Current()) HandleTyping(typed);
    for (const Input::Touch& touch : Input::Touches()) {
        if (touch.WentDown) Scene::CallAndLogErrors("press", [&] { HandleDown(touch); });
        Scene::CallAndLogErrors("drag", [&] { HandleMove(touch); });
    }
    for (const Finger& finger : _fingers)
        if (finger.List) finger.List->FollowFingers();
    for (const Input::Touch& touch : Input::Touches())
        if (touch.WentUp) Scene::CallAndLogErrors("release", [&] { HandleUp(touch); });
    HandleTyping(typed);
}

void EventSystem::HandleTyping(std::u16string& typed) {
    // The text input that gets the letters. A phone can paste thousands of them in one frame, and updating
    // the label for each one would take seconds. So the input shows its text after the last one.
    Ref<TextInput> input;
    const auto continueIn = [&input](const Ref<TextInput>& next) {
        if (next == input) return;
        if (next) next->_isGettingLetters = true;
        const Ref<TextInput> last = std::exchange(input, next);
        if (!last) return;
        last->_isGettingLetters = false;
        Scene::CallAndLogErrors("typed text", [&] { last->ShowText(); });
    };
    while (!typed.empty() && CanUse(_selected)) {
        continueIn(TextInput::Current());
        std::size_t length = 1;
        if (typed[0] == '\b')
            // A phone reports several backspaces for one emoji.
            length = std::min(typed.find_first_not_of(u'\b'), typed.size());
        else if (typed[0] != '\n')
            while (!IsGraphemeStart(typed, length)) ++length;
        const std::string part = ToUtf8(typed.substr(0, length));
        typed.erase(0, length);
        Scene::CallAndLogErrors("typing", [&] { _selected->OnTyped(part); });
    }
    continueIn({});
}

void EventSystem::HandleMouse() {
    const Input::Pointer& mouse = Input::CurrentPointer();
    const Vec2 last = std::exchange(_lastMouse, mouse.Position);
    if (mouse.Position == last && !mouse.WentDown && !mouse.WentUp && mouse.Scroll == 0) return;
    const Target target = TargetAt(mouse.Position);
    if (_hovered) _hovered->_isHovered = false;
    _hovered = target.Usable;
    if (_hovered) _hovered->_isHovered = true;
    if (target.List && mouse.Scroll != 0) target.List->Scroll(-mouse.Scroll * target.List->Sensitivity);
}

// ---- Fingers

EventSystem::Finger* EventSystem::Find(int number) {
    const auto found = std::ranges::find(_fingers, number, &Finger::Number);
    return found == _fingers.end() ? nullptr : &*found;
}

void EventSystem::HandleDown(const Input::Touch& touch) {
    if (!IsOn()) return;  // the touch of another finger has turned off the event system
    Finger* finger = Find(touch.Finger);
    if (finger)
        LetGo(*finger);  // this event system was off when the finger was lifted
    else
        finger = &_fingers.emplace_back();
    const Target target = TargetAt(touch.DownPosition);
    const Ref<Control>& control = target.Usable;
    *finger = {.Number = touch.Finger, .List = target.List};
    // A list may be inside another one that is moving.
    for (Ref<ScrollView> list = target.List; list; list = Nearest<ScrollView>(list->Object()->Parent()))
        if (list->Stop()) {
            finger->List = list;
            finger->IsScrolling = true;
            return;
        }
    if (!control) {
        if (target.List || target.IsGui)
            finger->Selection.emplace();
        else
            Select({});
        return;
    }
    // Another finger may be pressing the control. If it has left the control, this one takes over. If it was
    // lifted in this frame, its click is still to come.
    for (Finger& other : _fingers) {
        if (other.Pressed != control || other.IsLifted) continue;
        if (control->_isPressed) return;
        ReleaseControl(other);
    }
    finger->Pressed = control;
    finger->Selection = control;
}

void EventSystem::HandleMove(const Input::Touch& touch) {
    Finger* finger = Find(touch.Finger);
    if (!finger) return;
    finger->IsLifted = touch.WentUp;
    if (finger->List && !finger->IsScrolling) {
        // How far the finger may move during a tap, in pixels: about 1.3 mm on a phone.
        const float longestTap = std::max(12.0f, 0.02f * static_cast<float>(Screen::Size().Height));
        const float x = std::abs(touch.Position.X - touch.DownPosition.X);
        const float y = std::abs(touch.Position.Y - touch.DownPosition.Y);
        if (CanUse(finger->Pressed) && finger->Pressed->IsDraggedSideways && x > std::max(y, longestTap)) {
            finger->List = {};  // the finger stays on the control
        } else if (y > longestTap || finger->List->_isHeld) {
            ReleaseControl(*finger);
            finger->IsScrolling = true;
        }
    }
    if (finger->List && finger->IsScrolling) finger->List->Drag(touch);
    const Ref<Control> pressed = finger->Pressed;
    if (!CanUse(pressed)) {
        if (pressed.Id() != 0) ReleaseControl(*finger);
        return;
    }
    const bool isOver = TargetAt(touch.Position).Usable == pressed;
    pressed->_isPressed = touch.IsDown && isOver;
    // A finger that may still scroll the list must not change a slider, unless it turns out to be a tap.
    const bool isTap = touch.WentUp && !touch.IsCancelled && isOver;
    if (finger->List && pressed->IsDraggedSideways && !isTap) {
        // The end of the touch must not click the control either, even if another finger moves the list so
        // that the control is under this finger again.
        if (touch.WentUp) ReleaseControl(*finger);
        return;
    }
    if (!std::exchange(finger->HasCalledOnPressed, true))
        Scene::CallAndLogErrors("press", [&] { Press(*finger, touch.DownPosition); });
    // OnPressed may have done anything.
    if (CanUse(finger->Pressed)) finger->Pressed->OnDragged(ToUnitsOf(*pressed, touch.Position));
}

void EventSystem::Press(Finger& finger, Vec2 position) {
    // Select the control only when the finger is lifted. Selecting can close the phone's keyboard, and the
    // phone then moves the image, so that a button would not be under the finger any more. But select a text
    // input immediately if the finger cannot scroll, because the player may drag to select text.
    const Ref<Control> control = finger.Pressed;
    if (!finger.List && dynamic_cast<TextInput*>(&*control)) {
        finger.Selection.reset();
        Select(control);
    }
    // Selecting the control has called OnUnselected for another one, which may have done anything.
    if (CanUse(finger.Pressed)) control->OnPressed(ToUnitsOf(*control, position));
}

void EventSystem::HandleUp(const Input::Touch& touch) {
    Finger* finger = Find(touch.Finger);
    if (!finger) return;
    // Another finger may have pressed the same control in this frame, so LetGo must not release the control.
    const Ref<Control> pressed = std::exchange(finger->Pressed, {});
    const std::optional<Ref<Control>> selection = finger->Selection;
    LetGo(*finger);
    std::erase_if(_fingers, [&](const Finger& other) { return other.Number == touch.Finger; });
    if (touch.IsCancelled) return;
    if (pressed.Id() != 0 && !(CanUse(pressed) && TargetAt(touch.Position).Usable == pressed)) return;
    if (selection) Select(*selection);
    // Selecting the control has called OnUnselected for another one, which may have done anything.
    if (CanUse(pressed)) Scene::CallAndLogErrors("click", [&] { pressed->OnClicked(); });
}

void EventSystem::ReleaseControl(Finger& finger) {
    if (finger.Pressed) finger.Pressed->_isPressed = false;
    finger.Pressed = {};
    finger.Selection.reset();
}

void EventSystem::LetGo(Finger& finger) {
    ReleaseControl(finger);
    const Ref<ScrollView> list = std::exchange(finger.List, {});
    const auto holdsList = [&list](const Finger& other) { return other.IsScrolling && other.List == list; };
    if (list) list->_isHeld = std::ranges::any_of(_fingers, holdsList);
}

// ---- The selected control

void EventSystem::Select(const Ref<Control>& control) {
    const Ref<Control> last = std::exchange(_selected, {});
    // The controls whose OnUnselected is running. It may select its control again and then another one, and
    // must not be called again for that.
    static std::vector<Ref<Control>> leaving;
    if (last && last != control && std::ranges::count(leaving, last) == 0) {
        leaving.push_back(last);
        Scene::CallAndLogErrors("leaving a control", [&] { last->OnUnselected(); });
        leaving.pop_back();
    }
    // OnUnselected may have destroyed the control, turned it off or selected another one.
    if (_selected || !CanUse(control)) return;
    _selected = control;
    control->OnSelected();
    if (!TextInput::Current()) return;
    // The player may still hold a pedal with another finger, and lifts it to type. That must not select the
    // pedal, because the phone's keyboard would close.
    for (const Ref<EventSystem>& system : systems)
        if (system)
            for (Finger& finger : system->_fingers) finger.Selection.reset();
}

void Control::Select() {
    if (EventSystem::CanUse(this)) EventSystem::Select(this);
}
void Control::Unselect() {
    if (IsSelected()) EventSystem::_selected = {};
}
bool Control::IsSelected() const { return EventSystem::_selected.Id() == Id(); }

}  // namespace Velmora::Platform

// Passes the player's input to the controls. A touch belongs to the topmost graphic that catches clicks at
// the position where the finger went down. The control that receives it is on the object of this graphic or
// on the nearest object above it; the same applies to scroll views. Several fingers can use different
// controls at the same time. If there are several event systems, the one that was created first handles all
// input. While it is off, the next one does.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/canvas/Control.h"
#include "platform/canvas/ScrollView.h"
#include "platform/device/Input.h"

namespace Velmora::Platform {

class EventSystem : public Component {
  public:
    // Of the event systems that exist, the one that was turned on last, or an empty reference.
    static Ref<EventSystem> Current();

    void OnEnabled() override;
    void OnDisabled() override;  // releases all controls without a click
    void Update() override;

  private:
    friend class Control;
    friend class TextInput;
    // What is at a position on the screen. The references are empty if there is no such thing.
    struct Target {
        bool IsGui = false;    // the immediate-mode GUI covers all canvases here
        Ref<ScrollView> List;  // the innermost one, if a list contains another
        Ref<Control> Usable;   // the control, if it is usable
    };
    static Target TargetAt(Vec2 position);
    static bool CanUse(const Ref<Control>& control);  // whether it exists, is usable and on

    // A finger that is on the screen, and what it uses there.
    struct Finger {
        int Number = 0;
        Ref<Control> Pressed;             // is clicked if the finger is lifted over it
        Ref<ScrollView> List;             // the list that the finger can scroll
        bool IsScrolling = false;         // whether the finger holds the list; it presses no control then
        bool IsLifted = false;            // in this frame; its click follows at the end of Update
        bool HasCalledOnPressed = false;  // for this touch
        // The control to select if the touch turns out to be a tap. An empty reference selects no control.
        // Without a value, the touch does not change the selection.
        std::optional<Ref<Control>> Selection;
    };
    // Returns nullptr if the event system was off when the finger went down.
    Finger* Find(int number);
    // Gives the text to the selected control, and removes it from `typed`. Each letter may make a handler
    // select another control, which gets the rest. If no control is selected, the rest stays in `typed`.
    static void HandleTyping(std::u16string& typed);
    void HandleMouse();  // highlights the control under the mouse, and handles the wheel
    void HandleDown(const Input::Touch& touch);
    void HandleMove(const Input::Touch& touch);
    void HandleUp(const Input::Touch& touch);
    // Tells the control that the finger went down on it, at this position on the screen. Also selects a text
    // input, unless the finger may still scroll.
    static void Press(Finger& finger, Vec2 position);
    void ReleaseControl(Finger& finger);              // without a click
    void LetGo(Finger& finger);                       // also releases the list
    static void Select(const Ref<Control>& control);  // an empty reference selects no control

    std::vector<Finger> _fingers;
    Vec2 _lastMouse;  // the position of Input::CurrentPointer in the last frame
    static inline Ref<Control> _hovered, _selected;
    static inline std::uint64_t _lastFrame = 0;  // Scene::FramesBegun when input was handled last
};

}  // namespace Velmora::Platform

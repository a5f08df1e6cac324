// Controls of the user interface: buttons, toggles, text inputs and scrolling lists. They react to the player
// only if there is an EventSystem in the scene.
#pragma once

#include "base/Event.h"
#include "platform/canvas/Graphic.h"
#include "platform/device/Input.h"

namespace Velmora::Platform {

class Control;
class ScrollView;

// Passes the player's input to the controls. A touch belongs to the topmost graphic that catches clicks at
// the position where the finger went down. The control that receives it is on the object of this graphic or
// on the nearest object above it; the same applies to scroll views. Several fingers can use different
// controls at the same time. If there are several event systems, only one of them handles the input of a
// frame.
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
        Ref<Control> Pressed;      // is clicked if the finger is lifted over it
        Ref<ScrollView> List;      // the list that the finger can scroll
        bool IsScrolling = false;  // whether the finger holds the list; it presses no control then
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
    void ReleaseControl(Finger& finger);              // without a click
    void LetGo(Finger& finger);                       // also releases the list
    static void Select(const Ref<Control>& control);  // an empty reference selects no control

    std::vector<Finger> _fingers;
    Vec2 _lastMouse;  // the position of Input::CurrentPointer in the last frame
    static inline Ref<Control> _hovered, _selected;
    static inline std::uint64_t _lastFrame = 0;  // Scene::FramesBegun when input was handled last
};

// The base class of everything that the player can click.
class Control : public Component {
  public:
    Ref<Graphic> Target;   // the graphic that shows the state of the control by its tint
    bool IsUsable = true;  // an unusable control does not react, and shows Tints.Disabled
    // Set this for a slider in a scroll view. A finger that first moves sideways then stays on the control,
    // as if there were no scroll view.
    bool IsDraggedSideways = false;

    // The tints of Target in each state. They change gradually and evenly.
    struct StateTints {
        Colour Normal;
        Colour Highlighted{0.96f, 0.96f, 0.96f, 1};  // the pointer is over the control
        Colour Pressed{0.75f, 0.75f, 0.75f, 1};      // lifting the finger now would click the control
        Colour Selected{0.96f, 0.96f, 0.96f, 1};     // the control is selected (see Select)
        Colour Disabled{0.75f, 0.75f, 0.75f, 0.5f};
        float FadeSeconds = 0.1f;  // how long a change of the state takes
    } Tints;

    // Selects the control, which a click also does. The selected control receives the text that the player
    // types. Does nothing if the control is unusable or off.
    void Select();
    bool IsSelected() const;

    void Update() override;

  protected:
    // ---- Callbacks. Positions are in units, relative to the pivot of the control's rectangle.

    // Only one finger can press a control at a time. If it has left the control, another one can take over.
    // In a scroll view, a press can turn into scrolling, so that only a tap selects the control.
    virtual void OnPressed(Vec2) {}  // a finger or the mouse went down at this position, over the control
    virtual void OnDragged(Vec2) {}  // the finger's position, in every frame while the control is pressed
    virtual void OnClicked() {}      // the control was pressed, and the finger was lifted over it
    // The player has typed while the control was selected: a letter, a mark or an emoji, "\n" with the return
    // key, or one "\b" for each report of the backspace key.
    virtual void OnTyped(const std::string&) {}
    virtual void OnSelected() {}
    virtual void OnUnselected() {}  // called when the player or Select chooses another control, or none

    void Unselect();  // does not call OnUnselected

  private:
    friend class EventSystem;
    const Colour& StateTint() const;  // the one of Tints that fits the current state

    bool _isHovered = false, _isPressed = false;
    Colour _fadesTo;         // the one of Tints that Target has, or will have in _fadeSeconds
    float _fadeSeconds = 0;  // the remaining time of the change
};

class Button : public Control {
  public:
    Event<> Clicked;

  private:
    void OnClicked() override { Clicked(); }
};

// A control that a click turns on or off.
class Toggle : public Control {
  public:
    Ref<Graphic> Tick;    // the graphic that is visible while the toggle is on
    Event<bool> Changed;  // raised when the player changes the toggle, but not by SetChecked

    bool IsChecked() const { return _isChecked; }
    void SetChecked(bool isChecked);

  private:
    void Start() override { SetChecked(_isChecked); }
    void OnClicked() override;

    bool _isChecked = false;
};

// A text of one line that the player can edit. A tap places the caret, and dragging selects text. A text that
// is longer than its label scrolls with the caret, and while the player drags to an edge of the label. The
// functions are in TextInput.cpp.
class TextInput : public Control {
  public:
    Ref<Label> Shown;          // the label that shows the text
    Ref<Graphic> Placeholder;  // a graphic that is visible while the text is empty
    char16_t Mask = 0;         // is shown in place of each character, for passwords; 0 shows the text itself
    Colour CaretTint = Colour::Black();
    Colour SelectionTint{0.6f, 0.8f, 1, 0.5f};
    Event<const std::string&> Changed;  // raised when the player changes the text, but not by SetText
    // Raised when the player stops typing: with the return key, by clicking something else, or because the
    // input was turned off or has become unusable. It is not raised if the input is destroyed. A chat that
    // goes on after each line should only select the input again if Input::WentDown(Key::Return). Otherwise,
    // the player cannot leave it.
    Event<const std::string&> Ended;

    std::string Text() const;
    void SetText(const std::string& text);  // moves the caret to the end, unless the text stays the same

    // Opens the phone's keyboard if an input was selected in this frame, and closes it if none is selected
    // any more. Frame::Run calls it at the end of each frame, because handlers may select several controls in
    // turn.
    static void UpdateKeyboard();

  private:
    friend class EventSystem;
    class Caret;
    // Returns the input in which the player types, or an empty reference.
    static Ref<TextInput> Current();
    void Start() override;
    void Update() override;
    void LateUpdate() override;
    void OnDisabled() override { StopTyping(); }
    void OnPressed(Vec2 position) override;
    void OnDragged(Vec2 position) override;
    void OnClicked() override { PlaceCaret(); }
    void OnTyped(const std::string& typed) override;
    void OnSelected() override;
    void OnUnselected() override;
    void StopTyping();  // unselects the input if it is selected, and raises Ended
    // Converts a position on the input to a distance from the left edge of the label, in the label's units.
    float XOnLabel(Vec2 position) const;
    // Returns the index in _text at which a caret is closest to x, a distance from the left edge of the
    // label. If x is outside of the label, uses the closest visible part of the text.
    std::size_t IndexAt(float x) const;
    void PlaceCaret();  // where the finger went down, unless it has selected text since then
    void EraseSelection();
    void Erase(std::size_t backspaces);  // handles as many reports of the backspace key
    void ShowText();                     // updates the label and the placeholder
    // Sets Label::Shift. A text that is longer than the label is scrolled to the caret, except while a finger
    // is on the input. A shorter one is only shifted if spaces at its end would be outside of the label.
    void PlaceText();

    std::u16string _text;
    bool _isGettingLetters = false;   // ShowText does nothing until the last one has arrived
    char16_t _shownMask = 0;          // the mask with which the label shows the text
    std::size_t _caret = 0;           // the index in _text before which the player types
    std::size_t _selectionStart = 0;  // the text between here and the caret is selected

    // Where the last finger went down, as a distance from the left edge of the label. Empty if the text has
    // changed since then, because the finger must not select anything in the new text.
    std::optional<float> _pressedAt;
    bool _isSelecting = false;  // whether the finger has moved far enough to select text
    bool _isHeld = false;       // whether the finger was on the input in this frame
};

// Shows a part of a longer list, which the player scrolls by dragging it or with the mouse wheel. It can be
// dragged a little beyond its ends, and then springs back.
//
// Content->Position.Y is 0 at the top of the list, and grows as the player scrolls down. You can set it at
// any time. The list then stops there, or at its end if that is nearer.
class ScrollView : public UiRect {
  public:
    ScrollView() { ClipsChildren = true; }

    Ref<UiRect> Content;    // the list; the y of its anchors and its pivot must be 1, the upper edge
    float Sensitivity = 1;  // how many units one step of the mouse wheel scrolls

    void Update() override;
    void Arrange() override { NoticeJump(); }  // the position may have been set after Update

  private:
    friend class EventSystem;
    // Scrolls down by this distance, or up if it is negative. Returns how far the list has really moved.
    float Scroll(float units);
    // Moves the content up. All movements of the list itself use this function, so that NoticeJump can tell
    // them from those of others.
    void Move(float units);
    // If somebody else has set the position of the content, stops the list there.
    void NoticeJump();
    // Stops the list because a finger touches it. If the player could see it move, the finger holds the list
    // from now on. Returns true if this or another finger holds it.
    bool Stop();
    // Reports what a finger that holds the list has done in this frame.
    void Drag(const Input::Touch& touch);
    // Scrolls as far as the fingers have moved in this frame, and measures the speed. If several fingers hold
    // the list, it follows the one that has moved the furthest. Does nothing after the first call in a frame.
    void FollowFingers();
    // How far the content is beyond its end: negative at the top, positive at the bottom, otherwise 0.
    float Overshoot() const;

    struct Movement {
        float Seconds, Units;
    };
    std::optional<Movement> _drag;     // what FollowFingers has to follow in this frame
    std::vector<Movement> _movements;  // of the last 0.1 s in which a finger held the list
    float _position = 0;               // of the content, after the last call of Move
    float _speed = 0;                  // units per second
    bool _isHeld = false;              // whether a finger holds the list
};

// Arranges its active children from top to bottom, and makes them as wide as itself. Its height follows from
// them. Arrange is called before the column is drawn. If you need the height earlier, for example to scroll
// to a new last row, call Arrange yourself.
class Column : public UiRect {
  public:
    float Spacing = 0;
    void Arrange() override;
};

}  // namespace Velmora::Platform

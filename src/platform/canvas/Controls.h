// Controls of the user interface: buttons, toggles, text inputs and scrolling lists. They react to the player
// only if there is an EventSystem in the scene.
#pragma once

#include "base/Event.h"
#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {

class Control;
class ScrollView;

// Passes the player's input to the controls. A click belongs to the topmost graphic at this position that
// catches clicks. The control that receives it is on the object of this graphic or on the nearest object
// above it; the same applies to scroll views.
class EventSystem : public Component {
  public:
    // The event system that was turned on last, or an empty reference.
    static Ref<EventSystem> Current();

    void OnEnabled() override;
    void Update() override;

  private:
    friend class Control;
    // Handles what the pointer has done in this frame. The functions below are parts of it.
    void HandlePointer();
    void HandlePointerDown(Vec2 position, const Ref<Control>& control, const Ref<ScrollView>& view);
    void Select(const Ref<Control>& control);  // an empty reference selects no control
    void HandlePointerMove(Vec2 position);
    void HandlePointerUp(const Ref<Control>& hovered);

    Ref<Control> _hovered, _pressed, _selected;
    Ref<ScrollView> _view;              // the scroll view in which the pointer went down
    Vec2 _downPosition, _lastPosition;  // positions of the pointer in pixels
};

// The base class of everything that the player can click.
class Control : public Component {
  public:
    Ref<Graphic> Target;   // the graphic that shows the state of the control by its tint
    bool IsUsable = true;  // an unusable control does not react, and shows Tints.Disabled

    // The tints of Target in each state. They change gradually.
    struct StateTints {
        Colour Normal;
        Colour Highlighted{0.96f, 0.96f, 0.96f, 1};  // the pointer is over the control
        Colour Pressed{0.75f, 0.75f, 0.75f, 1};
        Colour Selected{0.96f, 0.96f, 0.96f, 1};  // the control is selected (see Select)
        Colour Disabled{0.75f, 0.75f, 0.75f, 0.5f};
        float FadeSeconds = 0.1f;  // how long a change takes
    } Tints;

    // Selects the control, which a click also does. The selected control receives the text that the player
    // types. Does nothing if the control is unusable or off, or if there is no event system.
    void Select();
    bool IsSelected() const { return _isSelected; }

    void Update() override;

  protected:
    // ---- Callbacks. Positions are in units, relative to the pivot of the control's rectangle.

    virtual void OnPressed(Vec2) {}  // the pointer went down at this position, over the control
    virtual void OnDragged(Vec2) {}  // the pointer's position, in every frame while the control is pressed
    virtual void OnClicked() {}      // the control was pressed, and released while the pointer was over it
    // Text was typed while the control was selected. "\b" is the backspace key, "\n" the return key.
    virtual void OnTyped(const std::string&) {}
    virtual void OnSelected() {}
    virtual void OnUnselected() {}  // called when the player or Select chooses another control, or none

    void Unselect() { _isSelected = false; }  // does not call OnUnselected

  private:
    friend class EventSystem;
    const Colour& StateTint() const;  // the one of Tints that fits the current state

    bool _isHovered = false, _isPressed = false, _isSelected = false;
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
    // input was turned off or has become unusable. It is not raised if the input is destroyed.
    Event<const std::string&> Ended;

    std::string Text() const;
    void SetText(const std::string& text);

  private:
    class Caret;
    void Start() override;
    void Update() override;
    void LateUpdate() override;
    void OnDisabled() override { StopTyping(); }
    void OnPressed(Vec2 position) override;
    void OnDragged(Vec2 position) override;
    void OnTyped(const std::string& typed) override;
    void OnSelected() override;
    void OnUnselected() override;
    void StopTyping();  // unselects the input if it is selected, and raises Ended
    void ReportArea();  // tells the phone where the input is
    // Converts a position on the input to a distance from the left edge of the label, in the label's units.
    float XOnLabel(Vec2 position) const;
    // Returns the index in _text at which a caret is closest to x, a distance from the left edge of the
    // label. If x is outside of the label, uses the closest visible part of the text.
    std::size_t IndexAt(float x) const;
    bool EraseSelection();  // returns false if nothing was selected
    void ShowText();        // updates the label and the placeholder
    // Aligns the text. If it is longer than the label, also scrolls it to the caret, except while a finger is
    // on the input.
    void PlaceText();

    std::u16string _text;
    std::size_t _caret = 0;           // the index in _text before which the player types
    std::size_t _selectionStart = 0;  // the text between here and the caret is selected
    std::optional<TextAlign> _align;  // the label's own alignment, while a long text needs another one

    // Where the last finger went down, as a distance from the left edge of the label. Empty if the text has
    // changed since then, because the finger must not select anything in the new text.
    std::optional<float> _pressedAt;
    bool _isSelecting = false;  // whether the finger has moved far enough to select text
    bool _isHeld = false;       // whether the finger was on the input in this frame
};

// Shows a part of a longer list, which the player scrolls by dragging it or with the mouse wheel. It can be
// dragged a little beyond its ends, and then springs back.
class ScrollView : public UiRect {
  public:
    ScrollView() { ClipsChildren = true; }

    Ref<UiRect> Content;    // the list; the y of its anchors and its pivot must be 1, the upper edge
    float Sensitivity = 1;  // how many units one step of the mouse wheel scrolls

    void Update() override;

  private:
    friend class EventSystem;
    void Scroll(float units);  // positive values move the content up
    // How far the content is beyond its end: negative at the top, positive at the bottom, otherwise 0.
    float Overshoot() const;

    float _speed = 0;  // units per second
    bool _isHeld = false;
};

// Arranges its active children from top to bottom, and makes them as wide as itself. Its height follows from
// them.
class Column : public UiRect {
  public:
    float Spacing = 0;
    void Arrange() override;
};

}  // namespace Velmora::Platform

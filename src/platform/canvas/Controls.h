// What the player presses, types into and scrolls. An event system finds what is meant; without one, nothing
// reacts.
#pragma once

#include "base/Event.h"
#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {

class Control;
class ScrollView;

// Hands the player's input to the topmost graphic that catches clicks, or to the nearest control or list
// above it in the tree.
class EventSystem : public Component {
  public:
    // The one of the app, or none.
    static Ref<EventSystem> Current();

    void OnEnabled() override;
    void Update() override;

  private:
    friend class Control;
    void Point();
    void Press(Vec2 at, const Ref<Control>& control, const Ref<ScrollView>& view);
    void Select(const Ref<Control>& control);
    void Move(Vec2 at);
    void Release(const Ref<Control>& over);

    Ref<Control> _over, _pressed, _selected;
    Ref<ScrollView> _view;  // in which the pointer went down
    Vec2 _downAt, _lastAt;
};

class Control : public Component {
  public:
    Ref<Graphic> Target;   // takes the tint of the control's state
    bool IsUsable = true;  // else it takes no clicks

    struct StateTints {
        Colour Normal;
        Colour Highlighted{0.96f, 0.96f, 0.96f, 1};  // the pointer lies on it
        Colour Pressed{0.75f, 0.75f, 0.75f, 1};
        Colour Selected{0.96f, 0.96f, 0.96f, 1};  // it was the last one that was pressed
        Colour Disabled{0.75f, 0.75f, 0.75f, 0.5f};
        float FadeSeconds = 0.1f;
    } Tints;

    // What is typed goes there, as after a tap on it. Does nothing for one that takes no clicks.
    void Select();
    bool IsSelected() const { return _isSelected; }

    void Update() override;

  protected:
    // Points are in units from the pivot of its rectangle.
    virtual void Press(Vec2) {}
    virtual void Drag(Vec2) {}  // while it is pressed
    virtual void Click() {}     // pressed, and let go over it
    virtual void Type(const std::string&) {}
    virtual void Enter() {}  // it was selected
    virtual void Leave() {}  // something else was pressed or selected
    void Unselect() { _isSelected = false; }

  private:
    friend class EventSystem;
    const Colour& StateTint() const;

    bool _isUnder = false, _isPressed = false, _isSelected = false;
};

class Button : public Control {
  public:
    Event<> Clicked;

  private:
    void Click() override { Clicked(); }
};

class Toggle : public Control {
  public:
    Ref<Graphic> Tick;    // shows while it is on
    Event<bool> Changed;  // by the player

    bool IsChecked() const { return _isChecked; }
    void SetChecked(bool isChecked);

  private:
    void Start() override { SetChecked(_isChecked); }
    void Click() override;

    bool _isChecked = false;
};

// One line.
class TextInput : public Control {
  public:
    Ref<Label> Shown;          // shows what was typed
    Ref<Graphic> Placeholder;  // shows while there is nothing
    char16_t Mask = 0;         // in place of each character
    Colour CaretTint = Colour::Black();
    Colour SelectionTint{0.6f, 0.8f, 1, 0.5f};
    Event<const std::string&> Changed;  // by the player
    // With the Enter key, by leaving it, or since it was switched off.
    Event<const std::string&> Ended;

    std::string Text() const;
    void SetText(const std::string& text);

  private:
    class Caret;
    void Start() override;
    void Update() override;
    void OnDisabled() override { StopTyping(); }
    void Press(Vec2 at) override;
    void Drag(Vec2 at) override;
    void Type(const std::string& typed) override;
    void Enter() override;
    void Leave() override;
    void StopTyping();
    std::size_t UnitAt(Vec2 at) const;
    bool EraseSelection();
    void Show();

    std::u16string _text;
    std::size_t _caret = 0, _selectedFrom = 0;  // the selection lies between them
    std::optional<TextAlign> _align;            // of a text that fits
};

// Shows a part of its content, which the player pulls up and down. It gives way at the ends and springs back.
class ScrollView : public UiRect {
  public:
    ScrollView() { ClipsChildren = true; }

    Ref<UiRect> Content;    // hangs at the top
    float Sensitivity = 1;  // units for a turn of the wheel

    void Update() override;

  private:
    friend class EventSystem;
    void Pull(float units);
    float Overshoot() const;  // below zero above the content

    float _speed = 0;  // units a second
    bool _isHeld = false;
};

// Stacks what it holds from the top down, as wide as it is itself, and is as high as all of it.
class Column : public UiRect {
  public:
    float Spacing = 0;
    void Arrange() override;
};

}  // namespace Velmora::Platform

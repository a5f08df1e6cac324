// A text of one line that the player can edit. A tap places the caret, and dragging selects text. A text that
// is longer than its label scrolls with the caret, and while the player drags to an edge of the label.
#pragma once

#include <optional>
#include <string>

#include "base/Event.h"
#include "platform/canvas/Control.h"

namespace Velmora::Platform {

class TextInput : public Control {
  public:
    TextInput() { IsDraggedSideways = true; }  // scrolling a list must not select letters

    Ref<Label> Shown;          // the label that shows the text
    Ref<Graphic> Placeholder;  // a graphic that is visible while the text is empty
    char16_t Mask = 0;         // is shown in place of each character, for passwords; 0 shows the text itself
    Colour CaretTint = Colour::Black();
    Colour SelectionTint{0.6f, 0.8f, 1, 0.5f};
    // Raised when the player changes the text, but not by SetText. The label shows the new text only after
    // the last letter of the frame. A handler may correct the text with SetText, for example to add commas to
    // a number. The caret then stays in front of the same letters or, if these have changed as well, behind
    // as many letters as before. But a caret at the end of the text stays there. So if the handler always
    // ends the text with a unit, the backspace key does nothing: show the unit in a label of its own. The
    // same happens at a "-" that the handler adds as soon as a group of digits is full. Add it together with
    // the next digit: 081, then 081-2.
    Event<const std::string&> Changed;
    // Raised when the player stops typing: with the return key, by clicking something else, or because the
    // input was turned off or has become unusable. It is not raised if the input is destroyed. A chat that
    // goes on after each line should only select the input again if Input::WentDown(Key::Return). Otherwise,
    // the player cannot leave it.
    Event<const std::string&> Ended;

    std::string Text() const;
    // Moves the caret to the end, unless the text stays the same or a handler of Changed corrects it.
    void SetText(const std::string& text);

    // Returns the input in which the player types, or an empty reference.
    static Ref<TextInput> Current();
    // Opens the phone's keyboard if an input was selected in this frame, and closes it if none is selected
    // any more. Frame::Run calls it at the end of each frame, because handlers may select several controls in
    // turn.
    static void UpdateKeyboard();

  private:
    friend class EventSystem;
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
    // Converts a position on the input to a distance from the left edge of the label, in the label's units.
    float XOnLabel(Vec2 position) const;
    // Returns the index in _text at which a caret is closest to x, a distance from the left edge of the
    // label. If x is outside of the label, uses the closest visible part of the text.
    std::size_t IndexAt(float x) const;
    void EraseSelection();
    void Erase(std::size_t backspaces);  // handles as many reports of the backspace key
    void ShowText();                     // updates the label and the placeholder
    // Sets Label::Shift. A text that is longer than the label is scrolled to the caret, except while a finger
    // presses the input. A shorter one is only shifted if spaces at its end would be outside of the label.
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

}  // namespace Velmora::Platform

// The base class of buttons and of everything else that the player can click.
#pragma once

#include <cstdint>
#include <string>

#include "platform/canvas/Graphic.h"

namespace Velmora::Platform {

class Control : public Component {
  public:
    Ref<Graphic> Target;   // the graphic that shows the state of the control by its tint
    bool IsUsable = true;  // an unusable control does not react, and shows Tints.Disabled
    // Set this for a slider in a scroll view. A finger that first moves sideways then stays on the control,
    // as if there were no scroll view. The control learns of a touch only when the finger has done so, or is
    // lifted as a tap, so that scrolling does not change the slider.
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

    // A finger or the mouse went down at this position, over the control. Only one finger can press a control
    // at a time. If it has left the control, another one can take over.
    virtual void OnPressed(Vec2) {}
    // Where this finger is now. Called after OnPressed in every frame, also in the one in which the finger is
    // lifted, and even if it has left the control. In a scroll view, these calls end if the finger scrolls.
    virtual void OnDragged(Vec2) {}
    // The finger was lifted over the control. If another finger presses the control in the same frame, its
    // OnPressed comes first.
    virtual void OnClicked() {}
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

}  // namespace Velmora::Platform

// A control that a click turns on or off.
#pragma once

#include "base/Event.h"
#include "platform/canvas/Control.h"

namespace Velmora::Platform {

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

}  // namespace Velmora::Platform

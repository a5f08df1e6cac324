// A button with a handler for clicks.
#pragma once

#include "base/Event.h"
#include "platform/canvas/Control.h"

namespace Velmora::Platform {

class Button : public Control {
  public:
    Event<> Clicked;

  private:
    void OnClicked() override { Clicked(); }
};

}  // namespace Velmora::Platform

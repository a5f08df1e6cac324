// The operating system of a simulated phone whose display is a window.
#pragma once

#include "platform/device/Host.h"

namespace Velmora::App {

class WindowedPhone final : public Platform::Host {
  public:
    // Keeps the window as it is, because the user could not leave a full screen. Images in the size of the
    // display would be distorted in the window, so from now on they get the size of the window.
    void SetFullScreen(bool on) override {
        if (on) Platform::Screen::SetRenderSize({}, false);
    }
};

}  // namespace Velmora::App

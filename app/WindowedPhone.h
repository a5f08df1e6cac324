// The operating system of a simulated phone whose display is a window.
#pragma once

#include "platform/device/Host.h"

namespace Velmora::App {

class WindowedPhone final : public Platform::Host {
  public:
    // Keeps the window as it is, because the user could not leave a full screen.
    void SetFullScreen(bool) override {}
};

}  // namespace Velmora::App

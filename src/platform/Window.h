// A window on this computer, in which the app draws and hears of its mouse and keys, and the loudspeaker
// beside it.
#pragma once

#include <memory>
#include <string>

#include "platform/device/Screen.h"

namespace Velmora::Platform {

class GlDrawing;

class Window {
  public:
    // Draws in it from now on. Throws a NotSupportedException where there is no display.
    Window(const std::string& title, PixelSize size);
    ~Window();

    // Runs frames, as many as the display shows, until the window is closed or the app quits; then ends the
    // app.
    void Run();

  private:
    void TakeEvents();
    void TakeSize();

    struct Handles;
    std::unique_ptr<Handles> _handles;
    GlDrawing* _drawing;  // owned by the layer
};

}  // namespace Velmora::Platform

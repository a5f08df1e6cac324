// The window or the phone's display: draws the app there with OpenGL ES, reports its input events, and plays
// the sound.
#pragma once

#include <memory>
#include <string>

#include "platform/device/Screen.h"

namespace Velmora::Platform {

class GlDrawing;

class Window {
  public:
    // Opens the window. From now on, everything is drawn there. Throws a NotSupportedException if there is no
    // display.
    Window(const std::string& title, PixelSize size);
    ~Window();

    // Runs one frame for each refresh of the display, and none while the app is in the background. When the
    // window is closed or App::IsQuitting is set, calls App::End and returns.
    void Run();

  private:
    void HandleEvents();
    // Tells the rest of the engine the size of the window, and how often its display shows a new frame.
    void UpdateDisplay();

    struct Handles;
    std::unique_ptr<Handles> _handles;
    GlDrawing* _drawing;  // owned by Drawing::Set
};

}  // namespace Velmora::Platform

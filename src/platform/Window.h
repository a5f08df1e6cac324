// The window or the phone's display: draws the app there with OpenGL ES, reports its input events, and plays
// the sound.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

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
    // Converts SDL's id of a finger to the number that Input uses. Returns no value if the finger is not on
    // the screen, or was there already before the app went to the background.
    std::optional<int> FingerNumber(std::int64_t id) const;
    int AddFinger(std::int64_t id);  // gives a new finger the lowest free number, and returns it
    void ReleaseFinger(std::int64_t id, Vec2 position);

    struct Handles;
    std::unique_ptr<Handles> _handles;
    GlDrawing* _drawing;  // owned by Drawing::Set
    // For each number that Input uses: SDL's id of the finger, or mouseId if it is the mouse. There is no
    // value if the number is free.
    std::vector<std::optional<std::int64_t>> _fingers;
};

}  // namespace Velmora::Platform

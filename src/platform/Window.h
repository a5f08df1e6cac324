// A window on this computer, in which the app draws and hears of its mouse and keys, and the loudspeaker
// beside it.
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
    // Draws in it from now on. Throws a NotSupportedException where there is no display.
    Window(const std::string& title, PixelSize size);
    ~Window();

    // Runs frames, as many as the display shows, until the window is closed or the app quits; then ends the
    // app.
    void Run();

  private:
    void TakeEvents();
    void TakeSize();
    // The number that a finger has for Input as long as it is down; the lowest that is free for a new one.
    int FingerNumber(std::int64_t id);

    struct Handles;
    std::unique_ptr<Handles> _handles;
    GlDrawing* _drawing;  // owned by the layer
    std::vector<std::optional<std::int64_t>> _fingers;
};

}  // namespace Velmora::Platform

// What the app draws on, in pixels. Any thread may ask.
#pragma once

#include <string>

#include "platform/core/Math.h"

namespace Velmora::Platform {

struct PixelSize {
    int Width = 0, Height = 0;
    bool operator==(const PixelSize&) const = default;
};

class Screen {
  public:
    static PixelSize Size();
    // Without notches and rounded corners; origin bottom-left.
    static Rect SafeArea();
    // Of the main display, whatever size the app draws in.
    static PixelSize NativeSize();

    // For the main thread: draws in that size from the next frame on, stretched over the display. Stays when
    // the display changes, and turns with it; a size without area asks for the display's own.
    static void SetRenderSize(PixelSize size, bool fullScreen);
    // Keeps the display from going to sleep for as long as the app runs.
    static void KeepAwake();
    // Writes the picture of this frame to a PNG file once it is drawn.
    static void Capture(std::string path);
    // For what draws: the file that is asked for, once; empty when there is none.
    static std::string TakeCapture();

    // For what opens the window: what the display is now. A size without area, such as that of a window that
    // is put away, changes nothing.
    static void SetDisplay(PixelSize size, const Rect& safeArea, PixelSize nativeSize);
    // For tests and pictures: a display of that size, all of it safe, drawn as it is.
    static void SetDisplay(PixelSize size);
};

}  // namespace Velmora::Platform

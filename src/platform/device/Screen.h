// The size and the usable area of the screen, in pixels. Any thread may read them.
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
    // The size of the image that the app draws: that of the window or display, multiplied by the factor given
    // to SetRenderScale.
    static PixelSize Size();
    // The part of the app's image that notches and rounded corners do not cover.
    static Rect SafeArea();

    // From now on, draws images whose width and height are those of the window or display, multiplied by
    // `factor`, and stretches them over it. `fullScreen` chooses whether a window fills the display. Main
    // thread only.
    static void SetRenderScale(float factor, bool fullScreen);
    // Keeps the display on while the app is in front, until KeepAwake(false) is called. After that, the phone
    // switches the display off if the player does not touch it for a while. The app makes this call when the
    // game logic starts. To save the battery, a game logic can call KeepAwake(false) while it only waits for
    // the player, for example at its login, and KeepAwake() when a drive begins. Main thread only.
    static void KeepAwake(bool on = true);
    // Keeps the display on as long as this object exists, whatever the game logic tells KeepAwake. For work
    // that the player waits for, such as a download. Main thread only.
    class AwakeLock {
      public:
        AwakeLock();
        ~AwakeLock();
        AwakeLock(const AwakeLock&) = delete;
        AwakeLock& operator=(const AwakeLock&) = delete;
    };
    // Saves a screenshot of this frame as a PNG file after it has been drawn.
    static void Capture(std::string path);
    // For the renderer: returns the path given to Capture, and forgets it. Empty if there is no such request.
    static std::string TakeCapture();

    // Reports the size of the window or display, and its safe area. The window calls this after each change.
    // A size of 0, such as that of a minimised window, is ignored.
    static void SetDisplay(PixelSize size, const Rect& safeArea);
    // Simulates a display of that size without notches, and undoes SetRenderScale. For tests, and for
    // programs without a window.
    static void SetDisplay(PixelSize size);
};

}  // namespace Velmora::Platform

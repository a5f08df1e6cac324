// The main loop's frame: updates clocks, input and components, draws the scene and the user interface, and
// releases what was destroyed. README.md lists the steps in their order.
#pragma once

#include <functional>

namespace Velmora::Platform {

// While a frame draws, or calls Start, Update, LateUpdate or DrawGui, Run throws an
// InvalidOperationException. To wait for the next frames there, start a coroutine (Coroutine.h).
class Frame {
  public:
    // Runs one frame. The clocks advance by the time since the last frame, but at most by 0.333 seconds. With
    // vertical sync, this is the time for which the display shows a frame (FrameTimes).
    static void Run();
    // Keeps the clocks from advancing in the next frame. Call it if the app was in the background until then.
    static void SkipTime();
    // Sets the time between two refreshes of the display in seconds, or 0 if it is unknown or there is no
    // vertical sync.
    static void SetRefreshTime(double seconds);
    // Runs one frame of a test or demo. The clocks advance by this time, and stand still until the next
    // frame.
    static void Run(double seconds);

    // Calls a function on the main thread at the start of the next frame. Any thread may post work.
    static void Post(std::function<void()> work);
};

}  // namespace Velmora::Platform

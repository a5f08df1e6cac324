// One frame of the app, in its fixed order: clocks and input; posted work; starts, steps and routines; late
// steps; cameras; canvases and immediate GUI; release of what was destroyed, and loads of scenes.
#pragma once

#include <functional>

namespace Velmora::Platform {

class Frame {
  public:
    // As long as it took since the last one.
    static void Run();
    // Of a given length, for tests. All clocks stand still between such frames.
    static void Run(double seconds);

    // From any thread: runs on the main thread at the start of the next frame.
    static void Post(std::function<void()> work);
};

}  // namespace Velmora::Platform

// What the player's fingers, mouse and keys do. What opens the window reports it, or a test; everybody sees
// it from the next frame on.
#pragma once

#include <string>
#include <string_view>

#include "platform/core/Math.h"

namespace Velmora::Platform {

class Input {
  public:
    // In this frame a finger, the primary mouse button or any key went down.
    static bool IsTapped();

    // The finger or mouse; pixels, origin bottom-left.
    struct Pointer {
        Vec2 At;
        bool IsDown = false;
        bool WentDown = false, WentUp = false;  // in this frame
        float Scroll = 0;                       // turns of the wheel in this frame, up is positive
    };
    static const Pointer& ThePointer();
    // UTF-8, as typed in this frame; "\b" deletes, "\n" ends the line.
    static const std::string& Typed();

    // ---- Reports

    static void Press(Vec2 at);
    static void Move(Vec2 at);
    static void Release(Vec2 at);
    static void Scroll(float turns);
    static void PressKey(std::string_view typed = "");
    // Lets the frame see what was reported since the last one.
    static void NextFrame();
};

}  // namespace Velmora::Platform

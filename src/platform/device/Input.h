// What the player's fingers, mouse and keys do. What opens the window reports it, or a test; everybody sees
// it from the next frame on.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::Platform {

// Keys go by the HID usage codes of keyboards, which name a place on the keyboard and not what it types.
struct Key {
    static constexpr int Letter(char letter) { return 4 + letter - 'A'; }  // 'A' to 'Z'
    static constexpr int Return = 40, Escape = 41, Tab = 43, Space = 44;
    static constexpr int Right = 79, Left = 80, Down = 81, Up = 82;
    static constexpr int LeftShift = 225, RightShift = 229;
};

class Input {
  public:
    // In this frame a finger, the primary mouse button or any key went down.
    static bool IsTapped();

    static bool IsDown(int key);    // held
    static bool WentDown(int key);  // in this frame, even if it was let go again

    // A finger on the screen; pixels, origin bottom-left.
    struct Touch {
        int Finger = 0;  // its number for as long as it stays down
        Vec2 Position;
        bool IsDown = false;
        bool WentDown = false, WentUp = false;  // in this frame
    };
    // All fingers that are down or went up in this frame; the mouse is finger 0 while its button is down.
    static const std::vector<Touch>& Touches();

    // Finger 0 or the mouse, which has a place when it is up, too. The user interface follows this one.
    struct Pointer : Touch {
        float Scroll = 0;  // turns of the wheel in this frame, up is positive
    };
    static const Pointer& CurrentPointer();
    // UTF-8, as typed in this frame; "\b" deletes, "\n" ends the line.
    static const std::string& Typed();

    // ---- Reports

    static void Press(Vec2 at, int finger = 0);
    static void Move(Vec2 at, int finger = 0);
    static void Release(Vec2 at, int finger = 0);
    static void Scroll(float turns);
    static void PressKey(std::string_view typed = "");
    static void HoldKey(int key);
    static void ReleaseKey(int key);
    static void ReleaseKeys();  // all of them, since nobody hears of keys without the focus
    // Lets the frame see what was reported since the last one.
    static void NextFrame();
};

}  // namespace Velmora::Platform

// What the player does with fingers, mouse and keyboard. The window (or a test) reports events, and the game
// sees them from the next frame on. Positions are in pixels, counted from the lower left corner of the
// screen. Main thread only.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::Platform {

// The keys of a keyboard have HID usage codes. A code identifies the position of a key, not the character on
// it. But the enter key of a numeric keypad arrives as Return. Android's back button arrives as Escape. Once
// the game has started, the button does nothing else: the game logic decides whether it closes a panel, or
// ends the app with App::IsQuitting. While the phone's keyboard is open, the button only closes the keyboard,
// and is not reported.
struct Key {
    static constexpr int Letter(char letter) { return 4 + letter - 'A'; }  // 'A' to 'Z'
    static constexpr int Return = 40, Escape = 41, Tab = 43, Space = 44;
    static constexpr int Right = 79, Left = 80, Down = 81, Up = 82;
    static constexpr int LeftShift = 225, RightShift = 229;
};

class Input {
  public:
    // Whether the player has tapped, clicked or pressed any key in this frame.
    static bool IsTapped();

    // While the player types into a TextInput, these are false for all keys that write or erase a character,
    // and for Shift, Ctrl and Alt, so that a chat does not drive the car. Return, Escape, Tab and the arrows
    // still count.
    static bool IsDown(int key);    // whether the key is held down
    static bool WentDown(int key);  // whether it went down in this frame, even if it has been released since

    // A finger that is on the screen, or was lifted in this frame.
    struct Touch {
        int Finger = 0;  // a number that identifies the finger until it is lifted
        Vec2 Position;
        bool IsDown = false;
        // Both can be true: a quick tap begins and ends between two frames. If the finger touches the screen
        // again in the same frame, the next frame reports that. Up to four taps of a finger can wait like
        // this; if there are more, the oldest ones are forgotten.
        bool WentDown = false, WentUp = false;  // in this frame
        Vec2 DownPosition;                      // where the finger went down
        Vec2 Movement;                          // in this frame
        // Whether the touch was cancelled, so that it must not count as a click: by CancelTouches, or by a
        // new touch of the same finger, if the end of this one was never reported. WentUp is true as well.
        bool IsCancelled = false;
    };
    // All fingers that are down or were lifted in this frame. The mouse counts as a finger while its button
    // is down, usually as finger 0.
    static const std::vector<Touch>& Touches();

    // Finger 0 or the mouse. It always has a position, which also changes while the mouse moves without a
    // button.
    struct Pointer : Touch {
        float Scroll = 0;  // the steps of the mouse wheel in this frame; up is positive
    };
    static const Pointer& CurrentPointer();
    // The text that was typed in this frame, in UTF-8. "\b" is the backspace key, "\n" the return key.
    static const std::string& Typed();

    // ---- To report events. The first three are for a finger or the mouse.

    static void Press(Vec2 position, int finger = 0);
    static void Move(Vec2 position, int finger = 0);
    static void Release(Vec2 position, int finger = 0);
    // Ends all touches without a click. App::SetInBackground calls it when the player leaves the app, because
    // the phone may not report the end of these touches.
    static void CancelTouches();
    static void Scroll(float steps);
    static void Type(std::string_view text);  // reports typed text
    static void PressKey(int key);            // reports that a key went down
    static void ReleaseKey(int key);          // reports that a key went up
    // Releases all keys. Call it when the window loses the focus, because it will not hear about released
    // keys then. App::SetInBackground also calls it when the player leaves the app.
    static void ReleaseKeys();
    // Hides the keys that write a character, or shows them again from the next frame on. TextInput calls it.
    static void SetTyping(bool isTyping);
    // Makes the events that were reported since the last frame visible. Frame::Run calls it.
    static void NextFrame();
};

}  // namespace Velmora::Platform

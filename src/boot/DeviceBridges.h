// Features that only some devices have: hardware keyboards, heat and power states, and gamepads that rumble.
// In this build no device has them, and these classes return fixed values. Only a keyboard can be simulated
// for tests, with the start word "-ioskbtest". For the main thread.
#pragma once

#include <array>
#include <cstdint>

namespace Velmora::World {

// A hardware keyboard. Keys are numbered by their USB HID usage codes.
class IosKeys {
  public:
    static constexpr int Version = 1, Size = 256;

    static inline std::array<std::uint8_t, Size> Held{};  // 1 for each key that is down
    // How often each key was pressed, and how often it was released.
    static inline std::array<std::int32_t, Size> Downs{}, Ups{};
    // Numbers that a game logic may read: [0] and [2] are 1 if there is a test keyboard, [1] is 1 if a
    // keyboard was connected at the last poll, [3] is the frame of that poll, and [4] counts the polls of the
    // test keyboard. The others are unused.
    static inline std::array<std::int32_t, 8> State{};

    // Whether there is a keyboard, which here can only be the test keyboard.
    static bool Available();
    // Polls the keyboard, and returns whether it is connected.
    static bool Connected();
    // Updates State, once in each frame at most.
    static void Poll();
    static bool IsDown(int hid);
    // Presses or releases a key of the test keyboard.
    static void TestSet(int hid, bool down);
    // The number of key events from the system: always 0 here.
    static int Events() { return 0; }
};

// The heat and power state of the device. Both functions return -1, which means that the state is unknown.
class IosThermal {
  public:
    static constexpr int Version = 1;
    static int State() { return -1; }     // how hot the device is
    static int LowPower() { return -1; }  // whether the device saves power
};

// Rumbling gamepads. Both functions return 0, because this build cannot make gamepads rumble.
class PadApp {
  public:
    static constexpr int Version = 1, Axes = 28;
    static int Rumble(float /*strength*/, float /*seconds*/) { return 0; }
    static int CanRumble() { return 0; }
};

}  // namespace Velmora::World

// Features that only some devices have: hardware keyboards, heat and power states, gamepads that rumble. Here
// there are none; a keyboard for tests can be switched on by the start word "-ioskbtest". For the main
// thread.
#pragma once

#include <array>
#include <cstdint>

namespace Velmora::World {

// Keys go by their HID usage codes.
class IosKeys {
  public:
    static constexpr int Version = 1, Size = 256;

    static inline std::array<std::uint8_t, Size> Held{};          // 1 for those that are down
    static inline std::array<std::int32_t, Size> Downs{}, Ups{};  // how often each was pressed and let go
    // Shared with the game logic: test keyboard there, connected, test keyboard there, frame of the last
    // poll, polls of the test keyboard; three are free.
    static inline std::array<std::int32_t, 8> State{};

    static bool Available();
    static bool Connected();
    static void Poll();
    static bool IsDown(int hid);
    static void TestSet(int hid, bool down);
    static int Events() { return 0; }
};

class IosThermal {
  public:
    static constexpr int Version = 1;
    static int State() { return -1; }  // not known
    static int LowPower() { return -1; }
};

class PadApp {
  public:
    static constexpr int Version = 1, Axes = 28;
    static int Rumble(float, float) { return 0; }
    static int CanRumble() { return 0; }
};

}  // namespace Velmora::World

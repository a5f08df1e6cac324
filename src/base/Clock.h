// The time since the process first used this clock. It never goes back. Any thread may call the functions.
#pragma once

#include <cstdint>

namespace Velmora {

class Clock {
  public:
    static std::int64_t Milliseconds();
    static std::int64_t Nanoseconds();
    // Also counts the time during which the device has slept. The functions above stand still then, at least
    // on Android. Use this to compute the present time of another device, and the others to wait.
    static std::int64_t MillisecondsWithSleep();
};

}  // namespace Velmora

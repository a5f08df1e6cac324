#include "base/Clock.h"

#include <time.h>

#include <chrono>

namespace Velmora {

using namespace std::chrono;

// Returns the time since the device was switched on, including the time during which it has slept.
static nanoseconds TimeWithSleep() {
#ifdef __APPLE__
    constexpr clockid_t clock = CLOCK_MONOTONIC;  // stands still during sleep on other systems
#else
    constexpr clockid_t clock = CLOCK_BOOTTIME;
#endif
    timespec time{};
    clock_gettime(clock, &time);
    return seconds(time.tv_sec) + nanoseconds(time.tv_nsec);
}

std::int64_t Clock::Nanoseconds() {
    static const auto start = steady_clock::now();
    return duration_cast<nanoseconds>(steady_clock::now() - start).count();
}

std::int64_t Clock::Milliseconds() { return Nanoseconds() / 1'000'000; }

std::int64_t Clock::MillisecondsWithSleep() {
    static const nanoseconds start = TimeWithSleep();
    return duration_cast<milliseconds>(TimeWithSleep() - start).count();
}

}  // namespace Velmora

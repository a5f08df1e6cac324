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

// The moment at which the process first used any of the functions below.
struct Start {
    const steady_clock::time_point Time = steady_clock::now();
    const nanoseconds WithSleep = TimeWithSleep();
};
static const Start& GetStart() {
    static const Start start;
    return start;
}

std::int64_t Clock::Nanoseconds() {
    const auto start = GetStart().Time;
    return nanoseconds(steady_clock::now() - start).count();
}

std::int64_t Clock::Milliseconds() { return Nanoseconds() / 1'000'000; }

std::int64_t Clock::MillisecondsWithSleep() {
    const auto start = GetStart().WithSleep;
    return duration_cast<milliseconds>(TimeWithSleep() - start).count();
}

}  // namespace Velmora

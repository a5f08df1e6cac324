#include "base/Clock.h"

#include <chrono>

namespace Velmora {

std::int64_t Clock::Nanoseconds() {
    using namespace std::chrono;
    static const auto start = steady_clock::now();
    return duration_cast<nanoseconds>(steady_clock::now() - start).count();
}

std::int64_t Clock::Milliseconds() { return Nanoseconds() / 1'000'000; }

}  // namespace Velmora

// The time since the process first used this clock. It never goes back. Any thread may call the functions.
#pragma once

#include <cstdint>

namespace Velmora {

class Clock {
  public:
    static std::int64_t Milliseconds();
    static std::int64_t Nanoseconds();
};

}  // namespace Velmora

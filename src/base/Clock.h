// The process's clocks; any thread may ask.
#pragma once

#include <cstdint>

namespace Velmora {

class Clock {
  public:
    // Milliseconds since the clock was first asked; never goes back.
    static std::int64_t Milliseconds();
    static std::int64_t Nanoseconds();
};

}  // namespace Velmora

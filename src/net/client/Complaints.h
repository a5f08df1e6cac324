// Faults that others can cause at any rate, told at a rate that leaves the log readable.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <utility>

#include "base/Clock.h"

namespace Velmora::Protocol::GameServer {

// Any thread may call it.
class Complaints {
  public:
    explicit Complaints(std::function<void(const std::string& line)> say) : _say(std::move(say)) {}

    // The first is told at once, and from then on one a second at most, with how many went untold before it.
    void Add(const std::string& line) {
        std::int64_t untold;
        {
            const std::scoped_lock lock(_gate);
            const std::int64_t now = Clock::Milliseconds();
            if (now < _next) {
                ++_untold;
                return;
            }
            _next = now + 1000;
            untold = std::exchange(_untold, 0);
        }
        _say(untold == 0 ? line : line + ", and " + std::to_string(untold) + " more before");
    }

  private:
    const std::function<void(const std::string&)> _say;

    std::mutex _gate;  // for all below
    std::int64_t _next = 0, _untold = 0;
};

}  // namespace Velmora::Protocol::GameServer

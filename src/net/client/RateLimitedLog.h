// A log for faults that other players or servers can cause as often as they like. It writes at most one line
// a second.
#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <string>
#include <utility>

#include "base/Clock.h"

namespace Velmora::Protocol::GameServer {

// Any thread may call it.
class RateLimitedLog {
  public:
    explicit RateLimitedLog(std::function<void(const std::string& line)> writeLog)
        : _writeLog(std::move(writeLog)) {}

    // Writes the line, unless another one was written less than a second ago. The next line that is written
    // also says how many were skipped before it.
    void Write(const std::string& line) {
        std::int64_t skipped;
        {
            const std::scoped_lock lock(_mutex);
            const std::int64_t now = Clock::Milliseconds();
            if (now < _nextTime) {
                ++_skipped;
                return;
            }
            _nextTime = now + 1000;
            skipped = std::exchange(_skipped, 0);
        }
        _writeLog(skipped == 0 ? line : line + ", and " + std::to_string(skipped) + " more before");
    }

  private:
    const std::function<void(const std::string&)> _writeLog;

    std::mutex _mutex;           // guards the fields below
    std::int64_t _nextTime = 0;  // the earliest time of the next line
    std::int64_t _skipped = 0;   // lines skipped since the last one was written
};

}  // namespace Velmora::Protocol::GameServer

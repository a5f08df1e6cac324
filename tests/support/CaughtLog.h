// Collects the lines of the log, so that a test can check them.
#pragma once

#include <algorithm>
#include <cstddef>
#include <mutex>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/Log.h"

namespace Velmora::Testing {

// While the object exists, lines go here instead of the standard error stream. Other threads may log while a
// test reads the lines.
class CaughtLog {
  public:
    CaughtLog() {
        Log::SetSink([this](Log::Level, std::string_view line) {
            const std::scoped_lock lock(_mutex);
            _lines.emplace_back(line);
        });
    }
    ~CaughtLog() { Log::SetSink({}); }
    CaughtLog(const CaughtLog&) = delete;
    CaughtLog& operator=(const CaughtLog&) = delete;

    std::vector<std::string> Lines() const {
        const std::scoped_lock lock(_mutex);
        return _lines;
    }
    // Returns the lines since the last call of Take, and removes them.
    std::vector<std::string> Take() {
        const std::scoped_lock lock(_mutex);
        return std::exchange(_lines, {});
    }
    std::string Last() const {
        const std::scoped_lock lock(_mutex);
        return _lines.empty() ? "" : _lines.back();
    }
    // The number of lines that contain the text.
    std::ptrdiff_t Count(std::string_view text) const {
        const std::scoped_lock lock(_mutex);
        return std::ranges::count_if(
            _lines, [text](const std::string& line) { return line.find(text) != line.npos; });
    }
    friend std::ostream& operator<<(std::ostream& out, const CaughtLog& log) {
        for (const std::string& line : log.Lines()) out << line << '\n';
        return out;
    }

  private:
    mutable std::mutex _mutex;
    std::vector<std::string> _lines;
};

}  // namespace Velmora::Testing

// The log's lines in place of the standard error stream, for as long as it lives.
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

// Other threads may go on writing while a test reads.
class CaughtLog {
  public:
    CaughtLog() {
        Log::SetSink([this](Log::Level, std::string_view line) {
            const std::scoped_lock lock(_gate);
            _lines.emplace_back(line);
        });
    }
    ~CaughtLog() { Log::SetSink({}); }
    CaughtLog(const CaughtLog&) = delete;
    CaughtLog& operator=(const CaughtLog&) = delete;

    std::vector<std::string> Lines() const {
        const std::scoped_lock lock(_gate);
        return _lines;
    }
    // Those since the last call.
    std::vector<std::string> Take() {
        const std::scoped_lock lock(_gate);
        return std::exchange(_lines, {});
    }
    std::string Last() const {
        const std::scoped_lock lock(_gate);
        return _lines.empty() ? "" : _lines.back();
    }
    // How many lines contain a text.
    std::ptrdiff_t Count(std::string_view text) const {
        const std::scoped_lock lock(_gate);
        return std::ranges::count_if(
            _lines, [text](const std::string& line) { return line.find(text) != line.npos; });
    }
    friend std::ostream& operator<<(std::ostream& out, const CaughtLog& log) {
        for (const std::string& line : log.Lines()) out << line << '\n';
        return out;
    }

  private:
    mutable std::mutex _gate;
    std::vector<std::string> _lines;
};

}  // namespace Velmora::Testing

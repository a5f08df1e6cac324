#include "app/Terminal.h"

#include <fmt/chrono.h>

#include <chrono>
#include <cstdio>
#include <mutex>

#include "base/Log.h"
#include "trace/StackTrace.h"

namespace Velmora::App {

namespace {

std::mutex mutex;  // guards the variables below
std::string lastStep;
std::optional<std::string> failedStep;
bool hasGameFailed = false;

// Prints a line, and ignores errors, because the terminal may have been closed.
void Print(std::FILE* to, std::string_view line) {
    std::fputs(fmt::format("{}\n", line).c_str(), to);
    std::fflush(to);
}

// Returns the current time in UTC, such as "2024-05-31T18:04:09.250Z".
std::string TimeText() {
    using namespace std::chrono;
    const auto now = floor<milliseconds>(system_clock::now());
    const auto second = floor<seconds>(now);
    return fmt::format("{:%Y-%m-%dT%H:%M:%S}.{:03}Z", fmt::gmtime(second), (now - second).count());
}

// Removes the prefix if the line begins with it. Returns whether it did.
bool RemovePrefix(std::string_view& line, std::string_view prefix) {
    const bool hasPrefix = line.starts_with(prefix);
    if (hasPrefix) line.remove_prefix(prefix.size());
    return hasPrefix;
}

}  // namespace

Terminal::Terminal(const std::string& logFile) : _log(logFile) {
    Log::SetSink([this](Log::Level level, std::string_view loggedLine) {
        const std::string printable = Log::Printable(loggedLine);
        std::string_view line = printable;
        constexpr std::string_view marks[] = {"", "warning: ", "error: "};
        std::string text = fmt::format("{} {}{}\n", TimeText(), marks[static_cast<int>(level)], line);
        if (level == Log::Level::Error) text += TraceOfThrowOrHere();
        const bool isGame = RemovePrefix(line, "game: ");
        if (level == Log::Level::Error) {
            Print(stderr, line);
            const std::scoped_lock lock(mutex);
            if (!failedStep) failedStep = lastStep;
            hasGameFailed |= isGame;
        } else if (level == Log::Level::Warning &&
                   (line.starts_with("v2: ") || line.starts_with("game data: "))) {
            // For example why the app runs its own, built-in game code, or why the download has failed.
            Print(stderr, line);
        } else if (isGame) {
            Step(std::string(line));
        } else if (RemovePrefix(line, "drive: ")) {
            Print(stdout, line);
        }
        _log.Write(text);  // last, because it throws if the disk is full
    });
}

Terminal::~Terminal() { Log::SetSink({}); }

void Terminal::Step(const std::string& line) {
    Print(stdout, line);
    const std::scoped_lock lock(mutex);
    lastStep = line;
}

std::optional<std::string> Terminal::FailedStep() {
    const std::scoped_lock lock(mutex);
    return failedStep;
}

bool Terminal::HasGameFailed() {
    const std::scoped_lock lock(mutex);
    return hasGameFailed;
}

}  // namespace Velmora::App

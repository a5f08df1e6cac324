#include "app/Terminal.h"

#include <fmt/format.h>

#include <cstdio>
#include <mutex>

#include "base/Log.h"
#include "trace/StackTrace.h"

namespace Velmora::App {

namespace {

std::mutex gate;  // for all below
std::string lastStep;
std::optional<std::string> failedStep;
bool hasGameFailed = false;

// Never fails: the terminal may be gone.
void Print(std::FILE* to, std::string_view line) {
    std::fputs(fmt::format("{}\n", line).c_str(), to);
    std::fflush(to);
}

bool Strip(std::string_view& line, std::string_view prefix) {
    const bool has = line.starts_with(prefix);
    if (has) line.remove_prefix(prefix.size());
    return has;
}

}  // namespace

Terminal::Terminal(const std::string& logFile) : _log(logFile) {
    Log::SetSink([this](Log::Level level, std::string_view said) {
        const std::string plain = Log::Printable(said);
        std::string_view line = plain;
        constexpr std::string_view marks[] = {"", "warning: ", "error: "};
        std::string text = fmt::format("{}{}\n", marks[static_cast<int>(level)], line);
        if (level == Log::Level::Error) text += TraceOfThrowOrHere();
        const bool isGame = Strip(line, "game: ");
        if (level == Log::Level::Error) {
            Print(stderr, line);
            const std::scoped_lock lock(gate);
            if (!failedStep) failedStep = lastStep;
            hasGameFailed |= isGame;
        } else if (level == Log::Level::Warning && line.starts_with("v2: ")) {
            Print(stderr, line);  // why the game code that was given is not the one that runs
        } else if (isGame) {
            Step(std::string(line));
        } else if (Strip(line, "drive: ")) {
            Print(stdout, line);
        }
        _log.Write(text);  // last, since it fails when the disk is full
    });
}

Terminal::~Terminal() { Log::SetSink({}); }

void Terminal::Step(const std::string& line) {
    Print(stdout, line);
    const std::scoped_lock lock(gate);
    lastStep = line;
}

std::optional<std::string> Terminal::FailedStep() {
    const std::scoped_lock lock(gate);
    return failedStep;
}

bool Terminal::HasGameFailed() {
    const std::scoped_lock lock(gate);
    return hasGameFailed;
}

}  // namespace Velmora::App

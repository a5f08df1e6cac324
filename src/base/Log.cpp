#include "base/Log.h"

#include <cstdio>
#include <mutex>
#include <string>

#include "base/StackTrace.h"

#include "base/Forever.h"

namespace Velmora {

namespace {

struct Output {
    std::mutex Gate;
    Log::Sink Sink;
};

// Never goes away: threads may still write while the process ends.
Output& TheOutput() {
    static Output& output = Forever<Output>();
    return output;
}

}  // namespace

void Log::SetSink(Sink sink) {
    std::scoped_lock lock(TheOutput().Gate);
    TheOutput().Sink = std::move(sink);
}

void Log::Write(Level level, std::string_view line) {
    Output& output = TheOutput();
    std::scoped_lock lock(output.Gate);
    if (output.Sink) return output.Sink(level, line);
    constexpr const char* marks[] = {"", "warning: ", "error: "};
    std::string text = marks[static_cast<int>(level)] + std::string(line) + '\n';
    if (level == Level::Error) text += StackTrace();
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace Velmora

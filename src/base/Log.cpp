#include "base/Log.h"

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <mutex>
#include <string>

#include "base/Forever.h"
#include "base/Text.h"

namespace Velmora {

namespace {

struct Output {
    std::recursive_mutex Gate;  // a sink may set another one
    Log::Sink Sink;
    bool IsInSink = false;
    std::atomic<std::string (*)()> Trace = nullptr;
};

// Never goes away: threads may still write while the process ends.
Output& TheOutput() {
    static Output& output = Forever<Output>();
    return output;
}

void Print(Log::Level level, std::string_view line) {
    constexpr const char* marks[] = {"", "warning: ", "error: "};
    std::string text = marks[static_cast<int>(level)] + Log::Plain(line) + '\n';
    if (const auto trace = TheOutput().Trace.load(); trace && level == Log::Level::Error) text += trace();
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace

void Log::SetSink(Sink sink) {
    const std::scoped_lock lock(TheOutput().Gate);
    TheOutput().Sink.swap(sink);
}

std::string Log::Plain(std::string_view line) {
    std::u16string text = ToUtf16(line);
    std::ranges::replace_if(
        text,
        [](char16_t unit) {
            return unit < 0x20 || (unit >= 0x7F && unit < 0xA0) ||  // control characters
                   (unit >= 0x2028 && unit <= 0x202E) ||            // ends of lines, directions
                   (unit >= 0x2066 && unit <= 0x2069);              // more directions
        },
        u' ');
    return ToUtf8(text);
}

void Log::SetTrace(std::string (*trace)()) { TheOutput().Trace = trace; }

void Log::Write(Level level, std::string_view line) {
    Output& output = TheOutput();
    const std::scoped_lock lock(output.Gate);
    if (!output.Sink || output.IsInSink) return Print(level, line);
    output.IsInSink = true;
    try {
        const Sink sink = output.Sink;
        sink(level, line);
    } catch (...) {
        Print(level, line);
    }
    output.IsInSink = false;
}

}  // namespace Velmora

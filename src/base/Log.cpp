/*
 * Passes each line to the sink or, without one, to stderr. Write() holds the recursive mutex while
 * the sink runs, so other threads wait, and IsInSink sends lines that the sink itself logs to
 * Print(), which prevents endless recursion.
 */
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
    // Guards the sink, and is held while it is called. Recursive, because a sink may log or set another sink.
    std::recursive_mutex Mutex;
    Log::Sink Sink;
    bool IsInSink = false;
    std::atomic<std::string (*)()> StackTracer = nullptr;
};

Output& TheOutput() {
    static Output& output = Forever<Output>();
    return output;
}

void Print(Log::Level level, std::string_view line) {
    constexpr const char* marks[] = {"", "warning: ", "error: "};
    std::string text = marks[static_cast<int>(level)] + Log::Printable(line) + '\n';
    // Loaded once, so that the pointer tested is the one called.
    const auto tracer = TheOutput().StackTracer.load();
    if (tracer && level == Log::Level::Error) text += tracer();
    std::fwrite(text.data(), 1, text.size(), stderr);
}

}  // namespace

void Log::SetSink(Sink sink) {
    const std::scoped_lock lock(TheOutput().Mutex);
    // The previous sink is now in the parameter, which is destroyed after the lock is released.
    TheOutput().Sink.swap(sink);
}

std::string Log::Printable(std::string_view line) {
    // In UTF-16, each character tested below is a single unit; in UTF-8, some take several bytes.
    std::u16string text = ToUtf16(line);
    std::ranges::replace_if(
        text,
        [](char16_t unit) {
            return unit < 0x20 || (unit >= 0x7F && unit < 0xA0) ||  // control characters
                   (unit >= 0x2028 && unit <= 0x202E) ||  // line and paragraph ends, writing directions
                   (unit >= 0x2066 && unit <= 0x2069);    // more writing directions
        },
        u' ');
    return ToUtf8(text);
}

void Log::SetStackTracer(std::string (*tracer)()) { TheOutput().StackTracer = tracer; }

void Log::Write(Level level, std::string_view line) {
    Output& output = TheOutput();
    const std::scoped_lock lock(output.Mutex);
    if (!output.Sink || output.IsInSink) return Print(level, line);
    output.IsInSink = true;
    try {
        // A copy, because the sink may call SetSink, which would replace the function while it
        // runs.
        const Sink sink = output.Sink;
        sink(level, line);
    } catch (...) {
        Print(level, line);
    }
    output.IsInSink = false;
}

}  // namespace Velmora

// The log for developers. Any thread may write to it. Lines go to the standard error stream, unless a sink is
// set.
#pragma once

#include <functional>
#include <string>
#include <string_view>

namespace Velmora {

class Log {
  public:
    enum class Level { Info, Warning, Error };
    using Sink = std::function<void(Level, std::string_view line)>;

    static void Info(std::string_view line) { Write(Level::Info, line); }
    static void Warning(std::string_view line) { Write(Level::Warning, line); }
    static void Error(std::string_view line) { Write(Level::Error, line); }

    // Passes all lines to this function instead of the standard error stream, or to that stream again if the
    // function is empty. The sink is never called by two threads at once, and the previous sink is not called
    // any more after SetSink has returned. Lines that the sink itself logs, and lines for which it throws an
    // exception, go to the standard error stream.
    static void SetSink(Sink sink);
    // Makes a line safe to print, because it may contain text from other players: replaces line ends, control
    // characters and characters that change the writing direction by spaces.
    static std::string Printable(std::string_view line);
    // Sets a function whose result is appended to each error on the standard error stream. It returns a stack
    // trace, in complete lines.
    static void SetStackTracer(std::string (*tracer)());

  private:
    static void Write(Level level, std::string_view line);
};

}  // namespace Velmora

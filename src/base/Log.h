// The developers' log. Any thread may write.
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

    // Takes the lines in place of the standard error stream, one at a time; an empty one gives them back. The
    // old one is not called any more on return. What a sink itself logs goes to that stream.
    static void SetSink(Sink sink);
    // For who shows a line: it may hold other people's words, so what could steer a terminal, pass for a line
    // of its own or turn text around becomes a blank.
    static std::string Plain(std::string_view line);
    // Says where an error comes from, on the standard error stream.
    static void SetTrace(std::string (*trace)());

  private:
    static void Write(Level level, std::string_view line);
};

}  // namespace Velmora

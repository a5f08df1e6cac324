// The developers' log. Any thread may write.
#pragma once

#include <functional>
#include <string_view>

namespace Velmora {

class Log {
  public:
    enum class Level { Info, Warning, Error };
    using Sink = std::function<void(Level, std::string_view line)>;

    static void Info(std::string_view line) { Write(Level::Info, line); }
    static void Warning(std::string_view line) { Write(Level::Warning, line); }
    static void Error(std::string_view line) { Write(Level::Error, line); }

    // Takes the lines in place of the standard error stream, one at a time; an empty one gives them back.
    // Only that stream shows where errors come from.
    static void SetSink(Sink sink);

  private:
    static void Write(Level level, std::string_view line);
};

}  // namespace Velmora

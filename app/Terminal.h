// Shows the important part of the log on the terminal: the steps of the start, the lines of the game logic,
// errors, and warnings about downloads. The complete log is written to a file, with the time in UTC.
#pragma once

#include <optional>
#include <string>

#include "base/LogFile.h"

namespace Velmora::App {

// Receives everything that is logged while the object exists.
class Terminal {
  public:
    explicit Terminal(const std::string& logFile);
    ~Terminal();
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    // Prints what the program does now.
    static void Step(const std::string& line);

    // Returns the step in which the first error was logged, or nullopt if there was no error.
    static std::optional<std::string> FailedStep();
    // Whether the game logic has logged an error.
    static bool HasGameFailed();

  private:
    LogFile _log;
};

}  // namespace Velmora::App

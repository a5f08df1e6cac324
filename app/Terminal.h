// What the program says on the terminal: the steps of the start, what the game tells, and errors. The whole
// log goes to a file.
#pragma once

#include <optional>
#include <string>

#include "base/LogFile.h"

namespace Velmora::App {

class Terminal {
  public:
    explicit Terminal(const std::string& logFile);
    ~Terminal();
    Terminal(const Terminal&) = delete;
    Terminal& operator=(const Terminal&) = delete;

    // What happens now.
    static void Step(const std::string& line);

    // The last step before the first error; none without errors.
    static std::optional<std::string> FailedStep();
    static bool HasGameFailed();  // it has said why it cannot go on

  private:
    LogFile _log;
};

}  // namespace Velmora::App

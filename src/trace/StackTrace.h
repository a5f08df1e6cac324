// Where in the code errors come from, for programs that want it in their log.
#pragma once

#include <string>

namespace Velmora {

// From now on the log's errors say where they came from.
void LogStackTraces();

// Where the exception that is being handled was thrown on this thread; without one, where this is called. A
// line for each function, the innermost first.
std::string StackTrace();

}  // namespace Velmora

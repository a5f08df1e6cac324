// Where in the code something happened, for the log.
#pragma once

#include <string>

namespace Velmora {

// Where the exception that is being handled was thrown on this thread; without one, where this is called. A
// line for each function, the innermost first.
std::string StackTrace();

}  // namespace Velmora

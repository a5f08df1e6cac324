// Shows in the log where in the code an error comes from. Programs that want this link to the library
// "trace".
#pragma once

#include <string>

namespace Velmora {

// Appends a stack trace to each error that is logged from now on.
void LogStackTraces();

// Returns the stack trace of the place where the current exception was thrown, if it is called while this
// thread handles one. Otherwise, returns the stack trace of the call. Each function has a line of its own,
// the innermost function first.
std::string TraceOfThrowOrHere();

}  // namespace Velmora

// Shows in the log where in the code an error comes from. Programs that want this link to the library
// "trace".
#pragma once

#include <string>

namespace Velmora {

// Appends a stack trace to each error that Log writes to the standard error stream from now on. A sink
// (Log::SetSink) must call TraceOfThrowOrHere itself.
void LogStackTraces();

// Returns the stack trace of the place where this thread last threw an exception, if the thread is handling
// that exception now. Otherwise, returns the stack trace of the call. Each function has a line of its own,
// the innermost function first.
std::string TraceOfThrowOrHere();

}  // namespace Velmora

// The exception types that all rooms share. what() is exactly the text that the system gives.
#pragma once

#include <exception>
#include <stdexcept>
#include <string>

namespace Velmora {

// Root of the system's own exceptions.
class Exception : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

// The object is not in a state in which the operation can run.
class InvalidOperationException : public Exception {
  public:
    using Exception::Exception;
};

class NotSupportedException : public Exception {
  public:
    using Exception::Exception;
};

// A file or stored record does not hold what its format says.
class InvalidDataException : public Exception {
  public:
    using Exception::Exception;
};

class EndOfDataException : public Exception {
  public:
    using Exception::Exception;
};

class ArgumentException : public Exception {
  public:
    using Exception::Exception;
};

class IndexException : public Exception {
  public:
    using Exception::Exception;
};

class OutOfMemoryException : public Exception {
  public:
    using Exception::Exception;
};

// A file, socket or device operation failed.
class IoException : public Exception {
  public:
    using Exception::Exception;
};

class TimeoutException : public IoException {
  public:
    using IoException::IoException;
};

// The text of an error that travels between threads.
std::string MessageOf(const std::exception_ptr& error);

// The name of the error's type, without its namespace.
std::string TypeNameOf(const std::exception& error);

}  // namespace Velmora

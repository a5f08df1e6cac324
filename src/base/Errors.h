// The exception types of all libraries. Other code may depend on the exact text of what().
#pragma once

#include <exception>
#include <stdexcept>
#include <string>
#include <typeinfo>

namespace Velmora {

// The base class of all exceptions that the libraries define.
class Exception : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
};

// The operation is not possible in the object's current state.
class InvalidOperationException : public Exception {
  public:
    using Exception::Exception;
};

class NotSupportedException : public Exception {
  public:
    using Exception::Exception;
};

// The content of a file or record does not match its format.
class InvalidDataException : public Exception {
  public:
    using Exception::Exception;
};

// A read went past the end of the data.
class EndOfDataException : public Exception {
  public:
    using Exception::Exception;
};

class ArgumentException : public Exception {
  public:
    using Exception::Exception;
};

// An index, a count or another value is outside its allowed range.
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

// Returns the error's what(), or "unknown error" if it is not a std::exception.
std::string MessageOf(const std::exception_ptr& error);

// Returns the name of a type without its namespace. For an error, that is the name of its class.
std::string TypeNameOf(const std::type_info& type);
std::string TypeNameOf(const std::exception& error);

}  // namespace Velmora

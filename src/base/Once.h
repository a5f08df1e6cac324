// A value that is made when it is first needed. If several threads need it at the same time, one of them
// makes it, and the others wait.
#pragma once

#include <atomic>
#include <exception>
#include <mutex>
#include <optional>

namespace Velmora {

template <class T> class Once {
  public:
    // Returns the value, and calls make() if there is none yet. If make() throws, this call and all calls
    // that waited for it throw the same exception. A later call tries again.
    template <class F> const T& Get(F make) {
        const int failuresBefore = _failures;
        const std::scoped_lock lock(_mutex);
        if (_value) return *_value;
        if (_failures != failuresBefore) std::rethrow_exception(_lastError);
        try {
            return _value.emplace(make());
        } catch (...) {
            _lastError = std::current_exception();
            ++_failures;
            throw;
        }
    }

  private:
    std::mutex _mutex;
    std::optional<T> _value;
    std::atomic<int> _failures = 0;
    std::exception_ptr _lastError;
};

}  // namespace Velmora

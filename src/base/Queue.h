// A queue that one thread fills and another empties.
#pragma once

#include <deque>
#include <mutex>
#include <optional>
#include <utility>

namespace Velmora {

template <class T> class Queue {
  public:
    void Push(T value) {
        const std::scoped_lock lock(_gate);
        _values.push_back(std::move(value));
    }
    // The oldest one, or none.
    std::optional<T> Take() {
        const std::scoped_lock lock(_gate);
        if (_values.empty()) return {};
        std::optional<T> first(std::move(_values.front()));
        _values.pop_front();
        return first;
    }
    std::size_t Size() const {
        const std::scoped_lock lock(_gate);
        return _values.size();
    }

  private:
    mutable std::mutex _gate;
    std::deque<T> _values;
};

}  // namespace Velmora

// A queue that any number of threads may fill and empty.
#pragma once

#include <deque>
#include <mutex>
#include <optional>
#include <utility>

namespace Velmora {

template <class T> class Queue {
  public:
    void Push(T value) {
        const std::scoped_lock lock(_mutex);
        _values.push_back(std::move(value));
    }
    // Removes and returns the oldest value. Returns nullopt if the queue is empty.
    std::optional<T> Pop() {
        const std::scoped_lock lock(_mutex);
        if (_values.empty()) return {};
        std::optional<T> first(std::move(_values.front()));
        _values.pop_front();
        return first;
    }
    std::size_t Size() const {
        const std::scoped_lock lock(_mutex);
        return _values.size();
    }

  private:
    mutable std::mutex _mutex;
    std::deque<T> _values;
};

}  // namespace Velmora

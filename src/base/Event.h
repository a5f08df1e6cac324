// A callback that several handlers share.
#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace Velmora {

// Handlers come and go at any time from any thread, and run in the order in which they were added, without a
// lock.
template <class... A> class Event {
  public:
    using Handler = std::function<void(A...)>;

    // Gives a number by which the handler can be removed.
    int Add(Handler handler) {
        std::scoped_lock lock(_gate);
        auto changed = std::make_shared<List>(*_handlers);
        changed->emplace_back(++_last, std::move(handler));
        _handlers = std::move(changed);
        return _last;
    }
    void Remove(int number) {
        std::scoped_lock lock(_gate);
        auto changed = std::make_shared<List>(*_handlers);
        std::erase_if(*changed, [number](const auto& entry) { return entry.first == number; });
        _handlers = std::move(changed);
    }
    void Clear() {
        std::shared_ptr<const List> old =
            std::make_shared<List>();  // goes after the lock, with what its handlers hold
        std::scoped_lock lock(_gate);
        std::swap(_handlers, old);
    }

    void operator()(A... arguments) const {
        std::shared_ptr<const List> handlers;
        {
            std::scoped_lock lock(_gate);
            handlers = _handlers;
        }
        for (const auto& [number, handler] : *handlers) handler(arguments...);
    }

  private:
    using List = std::vector<std::pair<int, Handler>>;

    mutable std::mutex _gate;
    std::shared_ptr<const List> _handlers = std::make_shared<List>();
    int _last = 0;
};

}  // namespace Velmora

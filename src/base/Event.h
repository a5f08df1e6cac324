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
        int number = 0;
        Change([&](List& handlers) { handlers.emplace_back(number = ++_last, std::move(handler)); });
        return number;
    }
    void Remove(int number) {
        Change([&](List& handlers) {
            std::erase_if(handlers, [number](const auto& entry) { return entry.first == number; });
        });
    }
    void Clear() {
        Change([](List& handlers) { handlers.clear(); });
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

    template <class F> void Change(F change) {
        std::shared_ptr<const List> old;  // goes after the lock: what its handlers hold may call back
        std::scoped_lock lock(_gate);
        auto changed = std::make_shared<List>(*_handlers);
        change(*changed);
        old = std::exchange(_handlers, std::move(changed));
    }

    mutable std::mutex _gate;
    std::shared_ptr<const List> _handlers = std::make_shared<List>();
    int _last = 0;
};

}  // namespace Velmora

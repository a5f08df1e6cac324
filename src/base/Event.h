// A callback that several handlers share.
#pragma once

#include <exception>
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
        const auto handlers = Now();
        for (const auto& [number, handler] : *handlers) handler(arguments...);
    }
    // The same, but all of them hear of it: what one throws goes to failed(error).
    template <class F> void Tell(F failed, A... arguments) const {
        const auto handlers = Now();
        for (const auto& [number, handler] : *handlers) try {
                handler(arguments...);
            } catch (const std::exception& error) {
                failed(error);
            }
    }

  private:
    using List = std::vector<std::pair<int, Handler>>;

    std::shared_ptr<const List> Now() const {
        const std::scoped_lock lock(_gate);
        return _handlers;
    }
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

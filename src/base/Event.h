// An event with any number of handlers.
#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace Velmora {

// Handlers can be added and removed at any time, from any thread, and even by a handler. They are called in
// the order in which they were added. A handler that is removed while the event is being raised is not called
// any more, but it may still be running on another thread when Remove returns.
template <class... A> class Event {
  public:
    using Handler = std::function<void(A...)>;

    // Returns a number for Remove.
    int Add(Handler handler) {
        int number = 0;
        Change([&](List& entries) {
            entries.push_back(std::make_shared<Entry>(number = ++_lastNumber, std::move(handler)));
        });
        return number;
    }
    void Remove(int number) {
        RemoveIf([number](const Entry& entry) { return entry.Number == number; });
    }
    void Clear() {
        RemoveIf([](const Entry&) { return true; });
    }

    // Raises the event. An exception of a handler goes to the caller, and the handlers after it are not
    // called.
    void operator()(A... arguments) const {
        const auto entries = CurrentEntries();
        for (const auto& entry : *entries)
            if (!entry->IsRemoved) entry->Call(arguments...);
    }
    // Raises the event and calls all handlers, even if some of them throw: each std::exception is passed to
    // onError(error).
    template <class F> void CallAll(F onError, A... arguments) const {
        const auto entries = CurrentEntries();
        for (const auto& entry : *entries) {
            try {
                if (!entry->IsRemoved) entry->Call(arguments...);
            } catch (const std::exception& error) {
                onError(error);
            }
        }
    }

  private:
    struct Entry {
        Entry(int number, Handler call) : Number(number), Call(std::move(call)) {}
        const int Number;
        const Handler Call;
        std::atomic<bool> IsRemoved = false;
    };
    using List = std::vector<std::shared_ptr<Entry>>;

    std::shared_ptr<const List> CurrentEntries() const {
        const std::scoped_lock lock(_mutex);
        return _entries;
    }
    // Removes the handlers for which condition(entry) is true.
    template <class F> void RemoveIf(F condition) {
        Change([&](List& entries) {
            std::erase_if(entries,
                          [&](const auto& entry) { return condition(*entry) && (entry->IsRemoved = true); });
        });
    }
    // Replaces the list by a changed copy, because other threads may be calling the handlers of the old list.
    template <class F> void Change(F change) {
        // Destroyed after the lock is released, because destructors of the handlers' captures may use this
        // event.
        std::shared_ptr<const List> old;
        const std::scoped_lock lock(_mutex);
        auto changed = std::make_shared<List>(*_entries);
        change(*changed);
        old = std::exchange(_entries, std::move(changed));
    }

    mutable std::mutex _mutex;
    std::shared_ptr<const List> _entries = std::make_shared<List>();
    int _lastNumber = 0;
};

}  // namespace Velmora

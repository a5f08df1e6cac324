// A callback that several handlers share.
#pragma once

#include <atomic>
#include <exception>
#include <functional>
#include <memory>
#include <mutex>
#include <utility>
#include <vector>

namespace Velmora {

// Handlers come and go at any time from any thread, and run in the order in which they were added, without a
// lock. One that is removed is not called any more, not even by the raise that is under way.
template <class... A> class Event {
  public:
    using Handler = std::function<void(A...)>;

    // Gives a number by which the handler can be removed.
    int Add(Handler handler) {
        int number = 0;
        Change([&](List& entries) {
            entries.push_back(std::make_shared<Entry>(number = ++_last, std::move(handler)));
        });
        return number;
    }
    void Remove(int number) {
        RemoveWhere([number](const Entry& entry) { return entry.Number == number; });
    }
    void Clear() {
        RemoveWhere([](const Entry&) { return true; });
    }

    void operator()(A... arguments) const {
        const auto entries = Now();
        for (const auto& entry : *entries)
            if (!entry->IsRemoved) entry->Call(arguments...);
    }
    // The same, but all of them hear of it: what one throws goes to failed(error).
    template <class F> void Tell(F failed, A... arguments) const {
        const auto entries = Now();
        for (const auto& entry : *entries) try {
                if (!entry->IsRemoved) entry->Call(arguments...);
            } catch (const std::exception& error) {
                failed(error);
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

    std::shared_ptr<const List> Now() const {
        const std::scoped_lock lock(_gate);
        return _entries;
    }
    template <class F> void RemoveWhere(F isMeant) {
        Change([&](List& entries) {
            std::erase_if(entries,
                          [&](const auto& entry) { return isMeant(*entry) && (entry->IsRemoved = true); });
        });
    }
    template <class F> void Change(F change) {
        std::shared_ptr<const List> old;  // goes after the lock: what its handlers hold may call back
        std::scoped_lock lock(_gate);
        auto changed = std::make_shared<List>(*_entries);
        change(*changed);
        old = std::exchange(_entries, std::move(changed));
    }

    mutable std::mutex _gate;
    std::shared_ptr<const List> _entries = std::make_shared<List>();
    int _last = 0;
};

}  // namespace Velmora

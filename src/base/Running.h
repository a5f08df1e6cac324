// How an owner knows that nothing of its object runs any more.
#pragma once

#include <future>
#include <memory>
#include <utility>

namespace Velmora {

// Keeps an object alive while anything of it runs beside its owner. Each loop, timer and connection holds
// what Hold gives and lets go of it at its own end. Nothing may hold it that does not end by itself: a member
// of the object, or a handler that nobody removes, would let it run for ever.
//
// It stands in the object and is guarded by the object's lock.
template <class T> class Running {
  public:
    void Start(std::shared_ptr<T> object) {
        std::promise<void> ended;
        _ended = ended.get_future().share();
        T* const address = object.get();
        _held = {address, [object = std::move(object), ended = std::move(ended)](T*) mutable {
                     object.reset();
                     ended.set_value();
                 }};
    }
    // None once stopped.
    const std::shared_ptr<T>& Hold() const { return _held; }
    explicit operator bool() const { return _held != nullptr; }
    // Whoever calls it drops the result outside of all locks, since it may be the last one.
    std::shared_ptr<T> Stop() { return std::exchange(_held, nullptr); }

    // Complete once it is stopped and everybody has let go.
    const std::shared_future<void>& Ended() const { return _ended; }

  private:
    std::shared_ptr<T> _held;
    std::shared_future<void> _ended;
};

}  // namespace Velmora

// Tells the owner of an object with background work when all of this work has ended.
#pragma once

#include <future>
#include <memory>
#include <utility>

namespace Velmora {

// Keeps an object alive while its loops, timers and connections run. Each of them holds a reference from
// Hold() and releases it when it ends. Do not store such a reference in the object itself or in a handler
// that is never removed, because the object would then never be destroyed.
//
// A Lifetime is a field of the object that it keeps alive. The object's mutex must guard it.
template <class T> class Lifetime {
  public:
    // Call this before Hold. `object` is the object that contains this field.
    void Start(std::shared_ptr<T> object) {
        std::promise<void> ended;
        _ended = ended.get_future().share();
        T* const address = object.get();
        _held = {address, [object = std::move(object), ended = std::move(ended)](T*) mutable {
                     object.reset();
                     ended.set_value();
                 }};
    }
    // Returns a reference that keeps the object alive. Null before Start and after Release.
    const std::shared_ptr<T>& Hold() const { return _held; }
    // Whether Hold returns a reference: true from Start until Release.
    explicit operator bool() const { return _held != nullptr; }
    // Gives up the owner's reference and returns it. The caller must destroy it without holding a lock,
    // because it may be the last reference, which destroys the object.
    std::shared_ptr<T> Release() { return std::exchange(_held, nullptr); }

    // Becomes ready when Release has been called and all references have been released.
    const std::shared_future<void>& Ended() const { return _ended; }

  private:
    std::shared_ptr<T> _held;
    std::shared_future<void> _ended;
};

}  // namespace Velmora

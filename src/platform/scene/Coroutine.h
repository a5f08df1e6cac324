// Work that spreads over frames, written as one function:
//
//     Coroutine Blink() {
//         for (;;) {
//             _lamp->SetEnabled(!_lamp->IsEnabled());
//             co_await Seconds(0.5);
//         }
//     }
//
//     RunCoroutine(Blink());  // in a component
#pragma once

#include <coroutine>
#include <cstdint>
#include <exception>
#include <utility>

#include "platform/core/Thing.h"

namespace Velmora::Platform {

// Waits for the next frame.
struct NextFrame {};
// Waits for so much game time.
struct Seconds {
    explicit Seconds(double count) : Count(count) {}
    double Count;
};

// What a routine's function gives.
class Coroutine {
  public:
    struct promise_type {
        double Until = 0;  // game time before which it rests
        std::exception_ptr Error;

        Coroutine get_return_object() {
            return Coroutine(std::coroutine_handle<promise_type>::from_promise(*this));
        }
        std::suspend_always initial_suspend() noexcept { return {}; }
        std::suspend_always final_suspend() noexcept { return {}; }
        std::suspend_always await_transform(NextFrame) noexcept { return {}; }
        std::suspend_always await_transform(Seconds seconds);
        void return_void() noexcept {}
        void unhandled_exception() noexcept { Error = std::current_exception(); }
    };

    Coroutine(Coroutine&& other) noexcept : _handle(std::exchange(other._handle, {})) {}
    Coroutine& operator=(Coroutine&& other) noexcept {
        std::swap(_handle, other._handle);
        return *this;
    }
    ~Coroutine() {
        if (_handle) _handle.destroy();
    }

    bool IsDone() const { return !_handle || _handle.done(); }
    // Goes on to the next wait, if its time has come. Rethrows what the function throws, which ends it.
    void Resume();

  private:
    explicit Coroutine(std::coroutine_handle<promise_type> handle) : _handle(handle) {}
    std::coroutine_handle<promise_type> _handle;
};

// A running routine. It ends with its component, or when it is destroyed.
class RunningCoroutine : public Thing {
  public:
    RunningCoroutine(Coroutine steps, std::shared_ptr<void> keeps, std::uint64_t frame)
        : _keeps(std::move(keeps)), _steps(std::move(steps)), _firstFrame(frame) {}

  private:
    friend class Component;
    friend class Scene;
    void Die() override { Bury(); }
    void Continue();

    std::shared_ptr<void> _keeps;
    Coroutine _steps;
    const std::uint64_t _firstFrame;
    bool _isRunning = false;
};

}  // namespace Velmora::Platform

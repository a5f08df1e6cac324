// Coroutines: functions that run over several frames, and wait with co_await for the next frame or for some
// seconds:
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

// `co_await NextFrame()` continues in the next frame.
struct NextFrame {};
// `co_await Seconds(0.5)` continues in the first frame after that much game time.
struct Seconds {
    explicit Seconds(double count) : Count(count) {}
    double Count;
};

class Component;

// The return type of a coroutine. Component::RunCoroutine runs it.
class [[nodiscard("pass it to RunCoroutine, which runs it")]] Coroutine;
class Coroutine {
  public:
    struct promise_type {
        double Until = 0;          // the game time at which the function continues
        std::exception_ptr Error;  // what the function has thrown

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
    // Runs the function up to its next co_await, unless it is still waiting for its time. An exception ends
    // the function and is thrown to the caller.
    void Resume();

  private:
    explicit Coroutine(std::coroutine_handle<promise_type> handle) : _handle(handle) {}
    std::coroutine_handle<promise_type> _handle;
};

// A coroutine that a component runs. It exists until the function returns or throws, the component is
// destroyed, or Destroy is called for the coroutine.
class RunningCoroutine : public Thing {
  public:
    // Keeps `captures` alive as long as the coroutine; it may be null.
    RunningCoroutine(Coroutine coroutine, std::shared_ptr<void> captures, std::uint64_t frame)
        : _captures(std::move(captures)), _coroutine(std::move(coroutine)), _firstFrame(frame) {}

  private:
    friend class Component;
    friend class Scene;
    void DestroyNow() override { MarkDestroyed(); }
    void Continue(const Component& owner);

    std::shared_ptr<void> _captures;
    Coroutine _coroutine;
    const std::uint64_t _firstFrame;  // Scene::FramesBegun when it started
    bool _isRunning = false;
};

}  // namespace Velmora::Platform

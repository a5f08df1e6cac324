#include "platform/scene/Coroutine.h"

#include "platform/core/Time.h"

namespace Velmora::Platform {

std::suspend_always Coroutine::promise_type::await_transform(Seconds seconds) {
    Until = Time::Now() + seconds.Count;
    return {};
}

void Coroutine::Resume() {
    if (IsDone() || Time::Now() < _handle.promise().Until) return;
    _handle.resume();
    if (const auto error = std::exchange(_handle.promise().Error, {})) std::rethrow_exception(error);
}

}  // namespace Velmora::Platform

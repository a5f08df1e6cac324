// A helper for std::future and std::shared_future.
#pragma once

#include <chrono>
#include <future>

namespace Velmora {

// Whether get() would return immediately. Returns false for a future without a shared state, such as one
// whose result has already been taken.
template <class Future> bool IsReady(const Future& future) {
    return future.valid() && future.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

}  // namespace Velmora

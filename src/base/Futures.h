// What std::future leaves to say in many words.
#pragma once

#include <chrono>
#include <future>

namespace Velmora {

// Whether get() returns at once. One without a result to come never is.
template <class Future> bool IsReady(const Future& future) {
    return future.valid() && future.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
}

}  // namespace Velmora

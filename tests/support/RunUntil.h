// Runs frames until something has happened, for example on another thread.
#pragma once

#include <chrono>
#include <thread>

#include "platform/Frame.h"

namespace Velmora::Testing {

// Runs frames until condition() is true. Returns false if this takes longer than `limit`. `frameTime` is the
// length of each frame in seconds of game time.
template <class F>
bool RunUntil(F condition, double frameTime = 0.05, std::chrono::seconds limit = std::chrono::minutes(1)) {
    const auto deadline = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > deadline) return false;
        Platform::Frame::Run(frameTime);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace Velmora::Testing

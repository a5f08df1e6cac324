// Runs frames for things that other threads or processes do meanwhile.
#pragma once

#include <chrono>
#include <thread>

#include "platform/Frame.h"

namespace Velmora::Testing {

// Whether it came to be so in time.
template <class F> bool RunUntil(F isSo, std::chrono::seconds limit = std::chrono::seconds(60)) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!isSo()) {
        if (std::chrono::steady_clock::now() > end) return false;
        Platform::Frame::Run(0.05);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace Velmora::Testing

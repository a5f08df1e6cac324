// Runs frames for things that other threads or processes do meanwhile.
#pragma once

#include <chrono>
#include <thread>

#include "platform/Frame.h"

namespace Velmora::Testing {

// Whether it came to be so within a minute; each frame takes so many seconds of the game's time.
template <class F> bool RunUntil(F isSo, double frame = 0.05) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
    while (!isSo()) {
        if (std::chrono::steady_clock::now() > end) return false;
        Platform::Frame::Run(frame);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return true;
}

}  // namespace Velmora::Testing

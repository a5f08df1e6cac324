// What all of the party's voice shares: its rates and its clock.
#pragma once

#include <cstdint>

#include "platform/core/Time.h"

namespace Velmora::VoiceCore {

struct VoiceInfo {
    static constexpr int Version = 1;
    static constexpr int Rate = 16000;        // captured and encoded, in Hz
    static constexpr int FrameSamples = 320;  // at that rate
    static constexpr int FrameMs = 20;
    static constexpr int PlayRate = 48000;  // decoded and mixed
    static constexpr int PlayFrame = 960;
    static constexpr bool MicCompiled = false;

    static std::int64_t Now() { return Platform::Time::RealNanoseconds(); }
    static constexpr std::int64_t TicksPerSecond = Platform::Time::NanosecondsPerSecond;
    static double Ms(std::int64_t ticks) { return static_cast<double>(ticks) * 1000 / TicksPerSecond; }
};

}  // namespace Velmora::VoiceCore

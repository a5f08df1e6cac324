// The sample rates and the clock that all parts of the party's voice chat use.
#pragma once

#include <cstdint>

#include "platform/core/Time.h"

namespace Velmora::VoiceCore {

struct VoiceInfo {
    static constexpr int Version = 1;           // the version of the voice chat, for the game logic
    static constexpr int Rate = 16000;          // samples in a second when speech is captured and encoded
    static constexpr int FrameSamples = 320;    // samples in a voice frame at Rate
    static constexpr int FrameMs = 20;          // the length of a voice frame in milliseconds
    static constexpr int PlayRate = 48000;      // samples in a second when speech is decoded and mixed
    static constexpr int PlayFrame = 960;       // samples in a voice frame at PlayRate
    static constexpr bool MicCompiled = false;  // whether this build can use a microphone

    // Returns the time in ticks since an arbitrary moment. It never decreases.
    static std::int64_t Now() { return Platform::Time::RealNanoseconds(); }
    static constexpr std::int64_t TicksPerSecond = Platform::Time::NanosecondsPerSecond;
    // Converts ticks to milliseconds.
    static double Ms(std::int64_t ticks) { return static_cast<double>(ticks) * 1000 / TicksPerSecond; }
};

}  // namespace Velmora::VoiceCore

// What all of the party's voice shares: its rates, its clock, and one encoded frame.
#pragma once

#include <cstdint>

#include "base/Bytes.h"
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

    static std::int64_t Now() { return Platform::Time::Ticks(); }
    static constexpr std::int64_t TicksPerSecond = Platform::Time::TicksPerSecond;
    static double Ms(std::int64_t ticks) { return static_cast<double>(ticks) * 1000 / TicksPerSecond; }
};

struct VoiceFrame {
    static constexpr int MaxLength = 400;

    ByteBuffer Data;           // as long as a frame can be; whoever took the frame gives it back
    std::int32_t Length = 0;   // of the Opus packet at its start
    std::uint16_t Seq = 0;     // wraps
    std::uint32_t Sample = 0;  // of its first sample, since the source was first activated
    std::uint8_t Flags = 0;    // 1: the frame before it was not sent
    std::int64_t CapturedTicks = 0;
};

}  // namespace Velmora::VoiceCore

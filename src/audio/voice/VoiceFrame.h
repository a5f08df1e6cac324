// One encoded frame of speech.
#pragma once

#include <cstdint>

#include "audio/voice/VoiceInfo.h"
#include "base/Bytes.h"

namespace Velmora::VoiceCore {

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

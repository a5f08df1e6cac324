// A voice frame: 20 ms of encoded speech.
#pragma once

#include <cstdint>

#include "audio/voice/VoiceInfo.h"
#include "base/Bytes.h"

namespace Velmora::VoiceCore {

struct VoiceFrame {
    static constexpr int MaxLength = 400;  // bytes

    ByteBuffer Data;          // a buffer of MaxLength bytes; return it with VoiceSender::Recycle
    std::int32_t Length = 0;  // the length of the Opus packet at the start of Data
    std::uint16_t Seq = 0;    // the number of the frame; after 65535 comes 0
    // The position of the first sample: the number of samples since the source was first switched on.
    std::uint32_t Sample = 0;
    std::uint8_t Flags = 0;          // 1 for the first frame after a pause, otherwise 0
    std::int64_t CapturedTicks = 0;  // the time of the first sample, by VoiceInfo::Now
};

}  // namespace Velmora::VoiceCore

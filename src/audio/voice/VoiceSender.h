// Turns what a source gives into voice frames, and keeps silence off the wire. All calls come from one
// thread.
#pragma once

#include <deque>
#include <vector>

#include "audio/voice/VoiceSource.h"
#include "platform/sound/VoiceCodec.h"

namespace Velmora::VoiceCore {

class VoiceSender {
  public:
    VoiceSender(int bitrate, int complexity) : Bitrate(bitrate), _enc(bitrate, complexity) {}
    ~VoiceSender() { Dispose(); }
    VoiceSender(const VoiceSender&) = delete;
    VoiceSender& operator=(const VoiceSender&) = delete;

    const std::shared_ptr<IVoiceSource>& Source() const { return _source; }
    void SetSource(std::shared_ptr<IVoiceSource> source);  // disposes the one before

    // Reads, gates, encodes and queues up to six frames.
    void Pump();
    bool TryTake(VoiceFrame& frame);
    void Recycle(VoiceFrame frame);
    void Dispose();

    bool Transmit = false;     // takes effect with the next Pump
    bool VoiceGate = true;     // holds quiet frames back
    float GateLevel = 0.012f;  // a frame below it is quiet
    bool Speaking = false;
    float Level = 0;  // of the last frame, as a root mean square; 1 is full scale

    std::int64_t Frames = 0, PayloadBytes = 0, EncodeTicks = 0, PumpTicks = 0;
    std::int64_t Skipped = 0;  // held back
    const int Bitrate;

  private:
    void Encode(std::uint32_t sample, std::int64_t ticks);

    Platform::VoiceEncoder _enc;
    std::int16_t _pcm[VoiceInfo::FrameSamples]{};
    std::deque<VoiceFrame> _out;
    std::vector<ByteBuffer> _pool;
    std::shared_ptr<IVoiceSource> _source;
    std::uint16_t _seq = 0;
    bool _wasSending = false;
    int _quiet = 1000;  // quiet frames in a row; the gate begins closed
};

}  // namespace Velmora::VoiceCore

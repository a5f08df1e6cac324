// Encodes the speech of a source to voice frames, which the game logic sends to the other players. Silence is
// skipped, unless VoiceGate is false. One thread must make all calls.
#pragma once

#include <deque>
#include <vector>

#include "audio/voice/VoiceSource.h"
#include "platform/sound/VoiceCodec.h"

namespace Velmora::VoiceCore {

class VoiceSender {
  public:
    // The bitrate is in bits per second. Both arguments are those of the Opus encoder.
    VoiceSender(int bitrate, int complexity) : Bitrate(bitrate), _encoder(bitrate, complexity) {}
    ~VoiceSender() { Dispose(); }
    VoiceSender(const VoiceSender&) = delete;
    VoiceSender& operator=(const VoiceSender&) = delete;

    const std::shared_ptr<IVoiceSource>& Source() const { return _source; }
    void SetSource(std::shared_ptr<IVoiceSource> source);  // calls Dispose on the previous source

    // Encodes the speech since the last call, but at most six frames. Call this often, at least every 120 ms.
    void Pump();
    // Moves the oldest encoded frame to `frame`. Returns false if there is none.
    bool TryTake(VoiceFrame& frame);
    // Takes the buffer of a frame back, after the game logic has sent it.
    void Recycle(VoiceFrame frame);
    // Stops sending, calls Dispose on the source, and drops the encoded frames.
    void Dispose();

    bool Transmit = false;     // switches the source on or off in the next Pump
    bool VoiceGate = true;     // if true, silence is not sent
    float GateLevel = 0.012f;  // a frame below this Level is silence
    bool Speaking = false;     // whether the player speaks now, with a short delay at the end
    float Level = 0;           // the loudness of the last frame (root mean square), from 0 to 1

    // ---- Statistics since the start. Ticks are those of VoiceInfo

    std::int64_t Frames = 0, PayloadBytes = 0, EncodeTicks = 0, PumpTicks = 0;
    std::int64_t Skipped = 0;  // frames that were not sent, because of silence
    const int Bitrate;

  private:
    // Encodes the frame in _pcm. `sample` and `ticks` are those of IVoiceSource::Read.
    void Encode(std::uint32_t sample, std::int64_t ticks);

    Platform::VoiceEncoder _encoder;
    std::int16_t _pcm[VoiceInfo::FrameSamples]{};
    std::deque<VoiceFrame> _encoded;
    std::vector<ByteBuffer> _freeBuffers;
    std::shared_ptr<IVoiceSource> _source;
    std::uint16_t _nextSeq = 0;
    bool _wasSending = false;  // whether the previous frame was encoded
    int _silentFrames = 1000;  // silent frames since the last speech; initially, that was long ago
};

}  // namespace Velmora::VoiceCore

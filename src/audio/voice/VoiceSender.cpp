/*
 * Turns the source's samples into a queue of encoded frames. Pump reads and measures each frame,
 * decides whether it is speech and lets Encode append it to the queue. The caller takes frames
 * with TryTake and gives their buffers back with Recycle, from where Encode uses them again.
 */
#include "audio/voice/VoiceSender.h"

#include <cmath>
#include <utility>

namespace Velmora::VoiceCore {

void VoiceSender::SetSource(std::shared_ptr<IVoiceSource> source) {
    if (source == _source) return;
    if (_source) _source->Dispose();
    _source = std::move(source);
}

void VoiceSender::Pump() {
    constexpr int mostFrames = 6;
    constexpr int hangover = 15;  // the number of silent frames after speech that are still sent
    if (!_source) return;
    if (_source->Active() != Transmit) {
        _source->SetActive(Transmit);
        if (!Transmit) {
            // Makes the first frame after the next start carry the flag for a pause.
            Speaking = _wasSending = false;
            Level = 0;
        }
    }
    if (!Transmit) return;
    const std::int64_t start = VoiceInfo::Now();
    for (int i = 0; i < mostFrames; ++i) {
        std::uint32_t sample = 0;
        std::int64_t ticks = 0;
        if (!_source->Read(_pcm, sample, ticks)) break;
        double sum = 0;
        for (const std::int16_t s : _pcm) sum += (s / 32768.0) * (s / 32768.0);
        Level = static_cast<float>(std::sqrt(sum / VoiceInfo::FrameSamples));

        // One loud frame resets the count. After it, 15 silent frames (300 ms) are still sent, and
        // the 16th is skipped, so that soft ends of words are not cut off.
        _silentFrames = Level >= GateLevel ? 0 : _silentFrames + 1;
        Speaking = _silentFrames <= hangover;
        if (VoiceGate && !Speaking) {
            // A skipped frame uses no Seq. The pause shows only in Sample and in the flag of the
            // next frame.
            _wasSending = false;
            ++Skipped;
        } else {
            Encode(sample, ticks);
        }
    }
    PumpTicks += VoiceInfo::Now() - start;
}

void VoiceSender::Encode(std::uint32_t sample, std::int64_t ticks) {
    VoiceFrame frame;
    if (_freeBuffers.empty()) {
        frame.Data.resize(VoiceFrame::MaxLength);
    } else {
        frame.Data = std::move(_freeBuffers.back());
        _freeBuffers.pop_back();
    }
    const std::int64_t start = VoiceInfo::Now();
    frame.Length = static_cast<std::int32_t>(_encoder.Encode(_pcm, frame.Data));
    EncodeTicks += VoiceInfo::Now() - start;
    ++Frames;
    PayloadBytes += frame.Length;
    frame.Seq = _nextSeq++;
    frame.Sample = sample;
    frame.Flags = _wasSending ? 0 : 1;
    frame.CapturedTicks = ticks;
    _encoded.push_back(std::move(frame));
    _wasSending = true;
}

bool VoiceSender::TryTake(VoiceFrame& frame) {
    if (_encoded.empty()) {
        frame = {};
        return false;
    }
    frame = std::move(_encoded.front());
    _encoded.pop_front();
    return true;
}

void VoiceSender::Recycle(VoiceFrame frame) {
    constexpr std::size_t mostKept = 16;
    // Encode uses these buffers without resizing them, so one of another size, such as an empty
    // one, is not kept.
    if (frame.Data.size() == VoiceFrame::MaxLength && _freeBuffers.size() < mostKept)
        _freeBuffers.push_back(std::move(frame.Data));
}

void VoiceSender::Dispose() {
    Transmit = false;
    SetSource(nullptr);
    _encoded.clear();
}

}  // namespace Velmora::VoiceCore

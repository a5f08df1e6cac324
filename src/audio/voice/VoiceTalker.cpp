/*
 * Sorts the voice frames that Push receives into slots by number, and decodes them one by one as
 * Mix needs samples. The sound thread calls Mix, which gets each frame through NextWithoutClick,
 * Next and DecodeNext; the mutex guards the slots and frame numbers that they share with Push.
 * Playing starts when enough frames are buffered, bridges gaps with replacements, and returns to
 * buffering when the frames run out.
 */
#include "audio/voice/VoiceTalker.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "base/Errors.h"

namespace Velmora::VoiceCore {

// Returns how many frames a is after b, or a negative number if it is before b. Frame numbers start again at
// 0 after 65535.
static int Distance(std::uint16_t a, std::uint16_t b) {
    // The difference is taken modulo 65536 and then read as signed: for a = 2 and b = 65534 it is
    // 4, and the other way round -4.
    return static_cast<std::int16_t>(static_cast<std::uint16_t>(a - b));
}

VoiceTalker::Slot* VoiceTalker::FindFrame(std::uint16_t seq) {
    Slot& slot = SlotFor(seq);
    return slot.IsFilled && slot.Seq == seq ? &slot : nullptr;
}

bool VoiceTalker::IsEmpty() const {
    return std::ranges::none_of(
        _slots, [this](const Slot& slot) { return slot.IsFilled && Distance(slot.Seq, _next) >= 0; });
}

void VoiceTalker::Restart(std::uint16_t seq) {
    for (Slot& slot : _slots) slot.IsFilled = false;
    _next = _newest = seq;
    _hasStarted = _isBuffering = true;
    _replacementsInARow = 0;
}

void VoiceTalker::Push(std::uint16_t seq, std::uint32_t sample, std::uint8_t flags,
                       std::span<const std::uint8_t> data, int offset, int len) {
    constexpr int farAway = 50;  // frames; a greater distance means that the sender has started anew
    // Playing goes back to a frame that is late by at most this number of frames.
    constexpr int mostSlip = 3;
    constexpr std::uint8_t afterPause = 1;  // a value of VoiceFrame::Flags
    if (len < 1 || len > MaxLen) return;
    if (offset < 0 || static_cast<std::size_t>(offset) + static_cast<std::size_t>(len) > data.size())
        throw ArgumentException("the voice frame does not lie within its data");
    const std::scoped_lock lock(_mutex);
    ++Received;
    PayloadBytes += len;

    const int ahead = Distance(seq, _next);
    // While frames are still being played, one that follows a pause is simply queued, because
    // Restart would discard them.
    if (!_hasStarted || std::abs(ahead) > farAway || ((flags & afterPause) && (_isBuffering || IsEmpty()))) {
        Restart(seq);
    } else if (ahead < 0) {
        // With _next at 100, frame 97 moves _next back to 97, while frame 96 is dropped. During
        // buffering even frame 99 is dropped.
        if (ahead < -mostSlip || _isBuffering) {
            ++Late;
            return;
        }
        _next = seq;
        ++Slips;
    }
    Slot& slot = SlotFor(seq);
    slot.Seq = seq;
    slot.Sample = sample;
    slot.Len = len;
    slot.IsFilled = true;
    slot.ArrivedTicks = VoiceInfo::Now();
    std::ranges::copy(data.subspan(static_cast<std::size_t>(offset), static_cast<std::size_t>(len)),
                      slot.Data.begin());
    if (Distance(seq, _newest) > 0) _newest = seq;
}

int VoiceTalker::Depth() const {
    const std::scoped_lock lock(_mutex);
    // Both ends count: from 10 to 12 there are 3 frames. The distance is negative once
    // replacements have run past _newest.
    return _hasStarted ? std::max(0, Distance(_newest, _next) + 1) : 0;
}

bool VoiceTalker::Speaking() const {
    constexpr std::int64_t pause = VoiceInfo::TicksPerSecond * 3 / 10;
    const std::int64_t lastSpeech = _lastSpeechTicks;
    return !Muted && lastSpeech && VoiceInfo::Now() - lastSpeech < pause;
}

VoiceTalker::DecodedFrom VoiceTalker::DecodeNext(Timing& timing) {
    // _next moves on before anything can throw, so a damaged packet is not tried again. From here
    // on, _next is the frame after seq.
    const std::uint16_t seq = _next++;
    try {
        if (Slot* slot = FindFrame(seq)) {
            timing.Sample = slot->Sample;
            timing.ArrivedTicks = slot->ArrivedTicks;
            slot->IsFilled = false;
            _replacementsInARow = 0;
            _decoder.Decode(slot->Packet(), _pcm);
            return DecodedFrom::OwnPacket;
        }
        // A missing frame up to _newest is a gap in the stream. Beyond _newest the buffer has run
        // dry, and only these replacements count towards an underrun.
        if (Distance(_newest, seq) >= 0) {
            ++Lost;
            if (const Slot* next = FindFrame(_next)) {
                ++Fec;
                // The next packet stays in its slot, because the following call still decodes it
                // for its own frame.
                _decoder.DecodeLost(next->Packet(), _pcm);
                return DecodedFrom::NextPacket;
            }
        } else {
            ++_replacementsInARow;
        }
        ++Concealed;
        _decoder.Conceal(_pcm);
        return DecodedFrom::Nothing;
    } catch (const InvalidDataException&) {
        _pcm.fill(0);  // a damaged packet is heard as silence
        return DecodedFrom::Nothing;
    }
}

bool VoiceTalker::Next(std::int64_t playTicks) {
    // If more frames than this are buffered in addition to TargetFrames, the oldest are skipped.
    constexpr int mostExtraFrames = 6;
    // After this number of replaced frames, the talker is silent until it has buffered enough again.
    constexpr int mostReplacements = 2;
    Timing timing{0, playTicks, 0};
    DecodedFrom decodedFrom;
    {
        const std::scoped_lock lock(_mutex);
        if (!_hasStarted) return false;
        const int target = TargetFrames;
        int depth = Distance(_newest, _next) + 1;
        // Missing frames count too: with a target of 3, frames 10 and 12 are enough to start.
        if (_isBuffering && depth < target) return false;
        _isBuffering = false;
        // With a target of 3, a depth of 12 is cut to 9 by skipping three numbers, whether or not
        // their frames have arrived.
        for (; depth > target + mostExtraFrames; --depth) {
            if (Slot* slot = FindFrame(_next)) slot->IsFilled = false;
            ++_next;
            ++Dropped;
        }
        if (depth < 1 && _replacementsInARow >= mostReplacements) {
            ++Underruns;
            _isBuffering = true;
            return false;
        }
        decodedFrom = DecodeNext(timing);
    }
    ++Played;
    _pcmPlayed = 0;
    double sum = 0;
    for (std::size_t i = 0; i < _pcm.size(); i += 4) sum += _pcm[i] * _pcm[i];
    _level = static_cast<float>(std::sqrt(sum / (VoiceInfo::PlayFrame / 4)));
    constexpr float quietestSpeech = 0.006f;
    if (_level > quietestSpeech && decodedFrom != DecodedFrom::Nothing) _lastSpeechTicks = VoiceInfo::Now();
    constexpr std::size_t mostTraced = 512;
    if (TraceOn && decodedFrom == DecodedFrom::OwnPacket && Trace.Size() < mostTraced) Trace.Push(timing);
    return true;
}

bool VoiceTalker::NextWithoutClick(std::int64_t playTicks) {
    const bool isHeard = Next(playTicks);
    // Stores what Next returned, not what this function returns, so the fading frame is added only
    // once.
    const bool wasHeard = std::exchange(_isHeard, isHeard);
    if (isHeard && !wasHeard) {
        constexpr std::size_t fadeLength = VoiceInfo::PlayRate / 100;
        for (std::size_t i = 0; i < fadeLength; ++i) _pcm[i] *= static_cast<float>(i) / fadeLength;
    } else if (wasHeard && !isHeard) {
        _decoder.Conceal(_pcm);
        for (std::size_t i = 0; i < _pcm.size(); ++i)
            _pcm[i] *= 1 - static_cast<float>(i) / VoiceInfo::PlayFrame;
        // Next has returned early and left this at the end of the frame, so the tail would not be
        // played otherwise.
        _pcmPlayed = 0;
        return true;
    }
    return isHeard;
}

void VoiceTalker::Mix(std::span<float> mix, std::int64_t ticksAtStart, double ticksPerSample) {
    _volume.BeginBlock(Muted ? 0 : std::max(0.0f, Volume.load()), mix.size());
    for (std::size_t i = 0; i < mix.size(); ++i) {
        // A block may end within a frame; the rest stays in _pcm for the next call.
        if (_pcmPlayed == _pcm.size()) {
            const std::int64_t start = VoiceInfo::Now();
            const bool plays = NextWithoutClick(
                ticksAtStart + static_cast<std::int64_t>(static_cast<double>(i) * ticksPerSample));
            DecodeTicks += VoiceInfo::Now() - start;
            if (!plays) return;  // the rest of the block is silent
        }
        mix[i] += _volume.At(i) * _pcm[_pcmPlayed++];
    }
}

}  // namespace Velmora::VoiceCore

#include "audio/voice/VoiceTalker.h"

#include <algorithm>
#include <cmath>

#include "base/Errors.h"

namespace Velmora::VoiceCore {

// How far a is after b, round the wrap.
static int After(std::uint16_t a, std::uint16_t b) {
    return static_cast<std::int16_t>(static_cast<std::uint16_t>(a - b));
}

VoiceTalker::Slot* VoiceTalker::At(std::uint16_t seq) {
    Slot& slot = SlotOf(seq);
    return slot.Has && slot.Seq == seq ? &slot : nullptr;
}

bool VoiceTalker::Empty() const {
    return std::ranges::none_of(_slots,
                                [this](const Slot& slot) { return slot.Has && After(slot.Seq, _next) >= 0; });
}

void VoiceTalker::Restart(std::uint16_t seq) {
    for (Slot& slot : _slots) slot.Has = false;
    _next = _highest = seq;
    _started = _buffering = true;
    _conceal = 0;
}

void VoiceTalker::Push(std::uint16_t seq, std::uint32_t sample, std::uint8_t flags,
                       std::span<const std::uint8_t> data, int offset, int len) {
    constexpr int farAway = 50, mostSlip = 3;
    constexpr std::uint8_t newSpurt = 1;
    if (len < 1 || len > MaxLen) return;
    if (offset < 0 || static_cast<std::size_t>(offset) + static_cast<std::size_t>(len) > data.size())
        throw ArgumentException("the voice frame does not lie within its data");
    const std::scoped_lock lock(_gate);
    ++Received;
    PayloadBytes += len;

    const int ahead = After(seq, _next);
    if (!_started || std::abs(ahead) > farAway || ((flags & newSpurt) && (_buffering || Empty()))) {
        Restart(seq);
    } else if (ahead < 0) {
        if (ahead < -mostSlip || _buffering) {
            ++Late;
            return;
        }
        _next = seq;
        ++Slips;
    }
    Slot& slot = SlotOf(seq);
    slot.Seq = seq;
    slot.Sample = sample;
    slot.Len = len;
    slot.Has = true;
    slot.ArrivedTicks = VoiceInfo::Now();
    std::ranges::copy(data.subspan(static_cast<std::size_t>(offset), static_cast<std::size_t>(len)),
                      slot.Data.begin());
    if (After(seq, _highest) > 0) _highest = seq;
}

int VoiceTalker::Depth() const {
    const std::scoped_lock lock(_gate);
    return _started ? std::max(0, After(_highest, _next) + 1) : 0;
}

bool VoiceTalker::Speaking() const {
    constexpr std::int64_t pause = VoiceInfo::TicksPerSecond * 3 / 10;
    const std::int64_t last = _voiceTicks;
    return !Muted && last && VoiceInfo::Now() - last < pause;
}

// The frame that is due, from its own packet, from the next one, or made up.
VoiceTalker::Kind VoiceTalker::DecodeNext(Timing& timing) {
    const std::uint16_t seq = _next++;
    try {
        if (Slot* slot = At(seq)) {
            timing.Sample = slot->Sample;
            timing.ArrivedTicks = slot->ArrivedTicks;
            slot->Has = false;
            _conceal = 0;
            _dec.Decode(slot->Packet(), _pcm);
            return Kind::Own;
        }
        if (After(_highest, seq) >= 0) {
            ++Lost;
            if (const Slot* next = At(_next)) {
                ++Fec;
                _dec.DecodeLost(next->Packet(), _pcm);
                return Kind::Rebuilt;
            }
        } else {
            ++_conceal;
        }
        ++Concealed;
        _dec.Conceal(_pcm);
        return Kind::Concealed;
    } catch (const InvalidDataException&) {
        _pcm.fill(0);
        return Kind::Concealed;  // silence
    }
}

bool VoiceTalker::Next(std::int64_t playTicks) {
    constexpr int spare = 6, mostConcealed = 2;
    Timing timing{0, playTicks, 0};
    Kind kind;
    {
        const std::scoped_lock lock(_gate);
        if (!_started) return false;
        const int target = TargetFrames;
        int depth = After(_highest, _next) + 1;
        if (_buffering && depth < target) return false;
        _buffering = false;
        for (; depth > target + spare; --depth) {
            if (Slot* slot = At(_next)) slot->Has = false;
            ++_next;
            ++Dropped;
        }
        if (depth < 1 && _conceal >= mostConcealed) {
            ++Underruns;
            _buffering = true;
            return false;
        }
        kind = DecodeNext(timing);
    }
    ++Played;
    _pcmAt = 0;
    double sum = 0;
    for (std::size_t i = 0; i < _pcm.size(); i += 4) sum += _pcm[i] * _pcm[i];
    _level = static_cast<float>(std::sqrt(sum / (VoiceInfo::PlayFrame / 4)));
    constexpr float faint = 0.006f;
    if (_level > faint && kind != Kind::Concealed) _voiceTicks = VoiceInfo::Now();
    constexpr std::size_t mostTraced = 512;
    if (TraceOn && kind == Kind::Own && Trace.Size() < mostTraced) Trace.Push(timing);
    return true;
}

void VoiceTalker::Mix(std::span<float> mix, std::int64_t ticksAtStart, double ticksPerSample) {
    const float volume = Muted ? 0 : Volume.load();
    for (std::size_t at = 0; at < mix.size();) {
        if (_pcmAt >= _pcm.size()) {
            const std::int64_t start = VoiceInfo::Now();
            const bool plays =
                Next(ticksAtStart + static_cast<std::int64_t>(static_cast<double>(at) * ticksPerSample));
            DecodeTicks += VoiceInfo::Now() - start;
            if (!plays) return;
        }
        const std::size_t count = std::min(mix.size() - at, _pcm.size() - _pcmAt);
        if (volume > 0 && std::isfinite(volume))
            for (std::size_t i = 0; i < count; ++i) mix[at + i] += volume * _pcm[_pcmAt + i];
        _pcmAt += count;
        at += count;
    }
}

}  // namespace Velmora::VoiceCore

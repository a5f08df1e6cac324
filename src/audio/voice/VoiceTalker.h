// One other player who speaks: makes a steady stream of frames that come late, early, twice or not at all.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <span>

#include "audio/voice/VoiceFrame.h"
#include "base/Queue.h"
#include "platform/sound/VoiceCodec.h"

namespace Velmora::VoiceCore {

class VoiceTalker {
  public:
    static constexpr int Slots = 64, MaxLen = VoiceFrame::MaxLength;

    explicit VoiceTalker(std::uint32_t id) : Id(id) {}

    const std::uint32_t Id;
    std::atomic<int> TargetFrames = 3;  // buffered before it plays
    std::atomic<bool> Muted = false;
    std::atomic<float> Volume = 1;

    // A frame has arrived. An empty or overlong one is ignored; a part outside of the data is an
    // ArgumentException.
    void Push(std::uint16_t seq, std::uint32_t sample, std::uint8_t flags, std::span<const std::uint8_t> data,
              int offset, int len);
    // From the frame to play next up to the newest.
    int Depth() const;
    bool Speaking() const;
    float Level() const { return _level; }

    // ---- For the sound thread

    // Decodes the next 20 ms; false when there is nothing to play.
    bool Next(std::int64_t playTicks);
    // Adds what this player says.
    void Mix(std::span<float> mix, std::int64_t ticksAtStart, double ticksPerSample);

    // ---- Counted since the start

    std::atomic<std::int64_t> Received = 0, Played = 0, Lost = 0, Fec = 0, Concealed = 0, Late = 0, Slips = 0,
                              Dropped = 0, Underruns = 0, DecodeTicks = 0, PayloadBytes = 0;

    // When what was played and when it had come, for as long as somebody takes it out.
    struct Timing {
        std::uint32_t Sample;
        std::int64_t PlayTicks, ArrivedTicks;
    };
    std::atomic<bool> TraceOn = false;
    Queue<Timing> Trace;

  private:
    struct Slot {
        std::array<std::uint8_t, MaxLen> Data;
        int Len = 0;
        std::uint16_t Seq = 0;
        std::uint32_t Sample = 0;
        bool Has = false;
        std::int64_t ArrivedTicks = 0;

        std::span<const std::uint8_t> Packet() const {
            return std::span(Data).first(static_cast<std::size_t>(Len));
        }
    };
    enum class Kind { Own, Rebuilt, Concealed };

    Slot& SlotOf(std::uint16_t seq) { return _slots[seq % Slots]; }
    Slot* At(std::uint16_t seq);
    bool Empty() const;
    void Restart(std::uint16_t seq);
    Kind DecodeNext(Timing& timing);

    std::array<Slot, Slots> _slots;
    Platform::VoiceDecoder _dec;
    std::array<float, VoiceInfo::PlayFrame> _pcm{};
    std::size_t _pcmAt = VoiceInfo::PlayFrame;  // used up
    mutable std::mutex _gate;
    std::uint16_t _next = 0, _highest = 0;
    bool _started = false, _buffering = true;
    int _conceal = 0;  // frames made up in a row, with nothing buffered
    std::atomic<float> _level = 0;
    std::atomic<std::int64_t> _voiceTicks;
};

}  // namespace Velmora::VoiceCore

// Another player who speaks. Voice frames from the network can arrive late, early, twice or not at all; a
// talker turns them into a steady stream. It buffers some frames before it plays, and replaces missing ones.
#pragma once

#include <array>
#include <atomic>
#include <mutex>
#include <span>

#include "audio/voice/GradualVolume.h"
#include "audio/voice/VoiceFrame.h"
#include "base/Queue.h"
#include "platform/sound/VoiceCodec.h"

namespace Velmora::VoiceCore {

class VoiceTalker {
  public:
    static constexpr int Slots = 64;                      // the size of the buffer in frames
    static constexpr int MaxLen = VoiceFrame::MaxLength;  // bytes in a frame

    explicit VoiceTalker(std::uint32_t id) : Id(id) {}

    const std::uint32_t Id;
    std::atomic<int> TargetFrames = 3;  // the number of frames that must be buffered before playing starts
    std::atomic<bool> Muted = false;
    std::atomic<float> Volume = 1;

    // ---- For the game logic, on any thread

    // Adds a frame that has arrived. `seq`, `sample` and `flags` are fields of VoiceFrame; the packet
    // consists of `len` bytes of `data` from `offset` on. Ignores packets that are empty or too long. Throws
    // an ArgumentException if the packet is not inside the data.
    void Push(std::uint16_t seq, std::uint32_t sample, std::uint8_t flags, std::span<const std::uint8_t> data,
              int offset, int len);
    // The number of frames from the next one to play up to the newest one, including those that are missing.
    int Depth() const;
    bool Speaking() const;                  // whether speech was played in the last 300 ms
    float Level() const { return _level; }  // the loudness of the last frame (root mean square)

    // ---- For the sound thread

    // Decodes the next frame. Returns false if there is nothing to play. `playTicks` is the time at which it
    // will be heard.
    bool Next(std::int64_t playTicks);
    // Adds the speech of this player to the samples of other players. `ticksAtStart` is the time of the first
    // sample.
    void Mix(std::span<float> mix, std::int64_t ticksAtStart, double ticksPerSample);

    // ---- Statistics since the start

    std::atomic<std::int64_t> Received = 0;   // frames that have arrived
    std::atomic<std::int64_t> Played = 0;     // frames that were played, including replacements
    std::atomic<std::int64_t> Lost = 0;       // frames that were missing although a later one had arrived
    std::atomic<std::int64_t> Fec = 0;        // missing frames that were rebuilt from the next one
    std::atomic<std::int64_t> Concealed = 0;  // missing frames that were replaced by similar sounds
    std::atomic<std::int64_t> Late = 0;       // frames that arrived too late to be played
    std::atomic<std::int64_t> Slips = 0;      // late frames that were played all the same
    std::atomic<std::int64_t> Dropped = 0;    // frames that were skipped because too many were buffered
    std::atomic<std::int64_t> Underruns = 0;  // how often the talker ran out of frames
    std::atomic<std::int64_t> DecodeTicks = 0, PayloadBytes = 0;

    // When a frame has arrived and when it was played. While TraceOn is true, each frame that was not lost
    // adds an entry to Trace when it is played, as long as there are fewer than 512.
    struct Timing {
        std::uint32_t Sample;
        std::int64_t PlayTicks, ArrivedTicks;
    };
    std::atomic<bool> TraceOn = false;
    Queue<Timing> Trace;

  private:
    // An entry of the buffer, with space for one frame.
    struct Slot {
        std::array<std::uint8_t, MaxLen> Data;
        int Len = 0;
        std::uint16_t Seq = 0;
        std::uint32_t Sample = 0;
        bool IsFilled = false;  // whether the slot contains a frame that was not played yet
        std::int64_t ArrivedTicks = 0;

        std::span<const std::uint8_t> Packet() const {
            return std::span(Data).first(static_cast<std::size_t>(Len));
        }
    };
    // How a frame was decoded: from its own packet, from the redundancy in the next packet, or without any
    // packet.
    enum class DecodedFrom { OwnPacket, NextPacket, Nothing };

    // ---- The caller of these functions must have locked the mutex

    Slot& SlotFor(std::uint16_t seq) { return _slots[seq % Slots]; }
    Slot* FindFrame(std::uint16_t seq);  // returns null if the frame is not in the buffer
    bool IsEmpty() const;
    // Empties the buffer, and continues with this frame.
    void Restart(std::uint16_t seq);
    DecodedFrom DecodeNext(Timing& timing);

    // ---- Used only on the sound thread

    Platform::VoiceDecoder _decoder;
    std::array<float, VoiceInfo::PlayFrame> _pcm{};  // the frame that is playing
    std::size_t _pcmPlayed = VoiceInfo::PlayFrame;   // the number of samples in _pcm that were played
    GradualVolume _volume;

    // Like Next, but changes the frame if speech begins or ends in the middle of a wave, which would be heard
    // as a click. Speech fades in within 10 ms. When it ends, the decoder continues the wave for another
    // frame, which fades out.
    bool NextWithoutClick(std::int64_t playTicks);
    bool _isHeard = false;  // whether Next has returned true when it was last called

    // ---- Protected by the mutex

    mutable std::mutex _mutex;
    std::array<Slot, Slots> _slots;
    std::uint16_t _next = 0, _newest = 0;  // the numbers of the next frame to play and of the newest one
    bool _hasStarted = false;              // whether any frame has arrived
    bool _isBuffering = true;              // waits until TargetFrames are there
    int _replacementsInARow = 0;           // frames without a packet, while the buffer was empty

    std::atomic<float> _level = 0;
    std::atomic<std::int64_t> _lastSpeechTicks;  // when speech was played last, or 0
};

}  // namespace Velmora::VoiceCore

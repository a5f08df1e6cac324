// Where speech comes from: 16 kHz, one channel, a frame at a time.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>

#include "audio/voice/VoiceFrame.h"

namespace Velmora::VoiceCore {

class IVoiceSource {
  public:
    using Samples = std::span<std::int16_t, VoiceInfo::FrameSamples>;

    virtual ~IVoiceSource() = default;
    virtual std::string Name() const = 0;
    virtual bool Active() const = 0;
    virtual void SetActive(bool active) = 0;
    // False while the next frame is not complete. Sets where and when the frame's first sample was taken.
    virtual bool Read(Samples frame, std::uint32_t& sample, std::int64_t& ticks) = 0;
    virtual void Dispose() = 0;
};

// Gives a frame every 20 ms. Time in which nobody reads is lost but for the last 200 ms.
class ClockSource : public IVoiceSource {
  public:
    std::int64_t T0Ticks() const { return _t0; }  // when it was first activated, 0 until then
    std::int64_t Elapsed() const;                 // samples since then

    bool Active() const override { return _active; }
    void SetActive(bool active) override;
    bool Read(Samples frame, std::uint32_t& sample, std::int64_t& ticks) override;
    void Dispose() override { _active = false; }

  protected:
    // The samples from a position on.
    virtual void Fill(Samples frame, std::int64_t first) = 0;

  private:
    std::int64_t _t0 = 0, _next = 0;
    bool _active = false;
};

// A buzz that sounds like speech to the gate and the codec: 1.2 s of it, then 0.8 s of near silence.
class TestSignalSource final : public ClockSource {
  public:
    std::string Name() const override { return "test signal"; }

  protected:
    void Fill(Samples frame, std::int64_t first) override;

  private:
    double _phase = 0;
    std::uint32_t _noise = 12345;
};

// A 16-bit WAV file over and over.
class WavSource final : public ClockSource {
  public:
    // Throws an IoException or an InvalidDataException.
    explicit WavSource(const std::string& path);
    std::string Name() const override { return _name; }

  protected:
    void Fill(Samples frame, std::int64_t first) override;

  private:
    ByteBuffer _file;
    std::size_t _body = 0, _frameBytes = 2;
    std::int64_t _rate = VoiceInfo::Rate;
    std::int64_t _length = 0;  // at the rate of the voice
    std::string _name;
};

// This build has no microphone.
class VoiceMicFactory {
  public:
    static std::unique_ptr<IVoiceSource> Make() { return nullptr; }
    static bool Permitted() { return false; }
    static void Ask(const std::function<void(bool)>& done) { done(false); }
};

}  // namespace Velmora::VoiceCore

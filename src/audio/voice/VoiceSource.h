// Sources of speech: one channel with 16,000 samples a second, a voice frame at a time.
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
    virtual void SetActive(bool active) = 0;  // switches the source on or off
    // Copies the next voice frame. Sets `sample` and `ticks` to the position and the time of its first sample
    // (see VoiceFrame). Returns false if the next frame is not complete yet, or the source is off.
    virtual bool Read(Samples frame, std::uint32_t& sample, std::int64_t& ticks) = 0;
    virtual void Dispose() = 0;  // called by VoiceSender when it does not need the source any more
};

// Base of sources that compute their samples. Like a microphone, they deliver a frame every 20 ms. If more
// than 200 ms were not read, only the last 20 ms of them are delivered.
class ClockSource : public IVoiceSource {
  public:
    std::int64_t T0Ticks() const { return _t0; }  // when the source was first switched on, or 0
    std::int64_t Elapsed() const;                 // the number of samples since T0Ticks

    bool Active() const override { return _active; }
    void SetActive(bool active) override;
    bool Read(Samples frame, std::uint32_t& sample, std::int64_t& ticks) override;
    void Dispose() override { _active = false; }

  protected:
    // Computes the samples of a frame. `first` is the position of its first sample.
    virtual void Fill(Samples frame, std::int64_t first) = 0;

  private:
    std::int64_t _t0 = 0;
    std::int64_t _next = 0;  // the position of the first sample of the next frame
    bool _active = false;
};

// A test signal that VoiceSender and the codec treat like speech: 1.2 s of a buzzing voice, then 0.8 s of
// near silence, and so on.
class TestSignalSource final : public ClockSource {
  public:
    std::string Name() const override { return "test signal"; }

  protected:
    void Fill(Samples frame, std::int64_t first) override;

  private:
    double _phase = 0;  // the phase of the buzzing tone, in radians
    std::uint32_t _noise = 12345;
};

// Repeats a WAV file with 16 bits per sample, of which it uses only the first channel.
class WavSource final : public ClockSource {
  public:
    // Throws an IoException if the file cannot be read, and an InvalidDataException if it has another format.
    explicit WavSource(const std::string& path);
    std::string Name() const override { return _name; }

  protected:
    // Takes the nearest earlier sample of the file, which starts again at its end. If the file is shorter
    // than a voice frame, silence fills the rest of the frame.
    void Fill(Samples frame, std::int64_t first) override;

  private:
    ByteBuffer _file;
    std::size_t _body = 0;                 // the offset of the first sample in the file
    std::size_t _frameBytes = 2;           // the size of one sample of each channel
    std::int64_t _rate = VoiceInfo::Rate;  // samples in a second
    std::int64_t _length = 0;              // the number of samples after conversion to VoiceInfo::Rate
    std::string _name;
};

// Would create a source for the microphone. This build has none (VoiceInfo::MicCompiled).
class VoiceMicFactory {
  public:
    static std::unique_ptr<IVoiceSource> Make() { return nullptr; }
    static bool Permitted() { return false; }
    // Asks the player for the permission to use the microphone, and calls done(isPermitted).
    static void Ask(const std::function<void(bool)>& done) { done(false); }
};

}  // namespace Velmora::VoiceCore

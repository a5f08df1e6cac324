// Plays all who speak, through one silent source whose sound is overwritten on the sound thread; and records
// what is heard.
#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "audio/voice/VoiceTalker.h"
#include "base/Files.h"
#include "platform/sound/Sound.h"

namespace Velmora::VoiceCore {

class VoiceOutput final : public Platform::Component {
  public:
    static Platform::Ref<VoiceOutput> Create();
    void Close();

    using TalkerList = std::vector<std::shared_ptr<VoiceTalker>>;
    TalkerList Talkers() const;
    // The one of that id, a new one on request.
    std::shared_ptr<VoiceTalker> Talker(std::uint32_t id, bool make);
    void Remove(std::uint32_t id);

    std::atomic<bool> SpeakerOn = true;
    std::atomic<float> Volume = 1;

    // Into a WAV file, which is whole on the disk at least every half second. An error of the file ends the
    // recording and is an IoException.
    void Record(const std::string& path);
    void FlushRecord();
    void StopRecord();

    int OutRate() const { return _outRate; }
    int DspBuffer = 0, DspBuffers = 0;  // of the device: length and count
    std::atomic<std::int64_t> Callbacks = 0, CallbackTicks = 0, MaxCallbackTicks = 0, SamplesOut = 0;

    void Update() override;
    void OnDestroyed() override;

    // The sound thread's part: overwrites the samples of all channels.
    void Fill(std::span<float> data, int channels);

  private:
    using Block = std::vector<float>;

    std::span<float> Mix(std::size_t samples, const TalkerList& talkers, std::int64_t now);
    std::span<float> Resample(std::size_t frames, const TalkerList& talkers, std::int64_t now);
    std::shared_ptr<const TalkerList> Now() const;
    void Replace(TalkerList talkers);
    void WriteHeader();
    void EndRecord();

    // Both are replaced as a whole.
    mutable std::mutex _gate;
    std::shared_ptr<const TalkerList> _talkers = std::make_shared<TalkerList>();
    std::shared_ptr<Queue<Block>> _rec;
    // Earlier ones go here, once the sound thread has let go of them.
    std::vector<std::shared_ptr<const TalkerList>> _left;

    // Of the sound thread.
    Block _mix, _res;
    double _resPos = 0;  // where the next output sample lies behind the last mixed one
    float _resLast = 0;

    int _outRate = VoiceInfo::PlayRate;
    Platform::Ref<Platform::SoundSource> _src;
    FileHandle _recFile;
    std::int64_t _recSamples = 0;
    double _flushAt = 0;
};

}  // namespace Velmora::VoiceCore

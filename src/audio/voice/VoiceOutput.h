// Plays the speech of all players, and can record it. It has a sound source with a silent clip, and replaces
// the silence by the speech on the sound thread.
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

// Main thread only, except Fill. Talkers, Talker and Remove may be called on any thread.
class VoiceOutput final : public Platform::Component {
  public:
    static Platform::Ref<VoiceOutput> Create();
    // Ends the recording and destroys this object. Throws an IoException if the end of the recording cannot
    // be written.
    void Close();

    using TalkerList = std::vector<std::shared_ptr<VoiceTalker>>;
    TalkerList Talkers() const;
    // Returns the talker with this id. If there is none, creates one if `make` is true, and otherwise returns
    // null.
    std::shared_ptr<VoiceTalker> Talker(std::uint32_t id, bool make);
    void Remove(std::uint32_t id);

    std::atomic<bool> SpeakerOn = true;  // if false, no speech is heard
    std::atomic<float> Volume = 1;

    // Records the speech to a WAV file. Every half second, the file is completed on the disk. If the disk
    // cannot write it, the recording ends, and the function that was writing throws an IoException.
    void Record(const std::string& path);
    void FlushRecord();  // completes the file now
    void StopRecord();

    // ---- The device, and statistics since the start. Ticks are those of VoiceInfo

    int OutRate() const { return _outRate; }  // samples in a second
    int DspBuffer = 0, DspBuffers = 0;        // the length of a buffer in samples, and the number of buffers
    std::atomic<std::int64_t> Callbacks = 0;  // the number of calls of Fill
    std::atomic<std::int64_t> CallbackTicks = 0;     // the duration of all calls of Fill
    std::atomic<std::int64_t> MaxCallbackTicks = 0;  // the duration of the longest call of Fill
    std::atomic<std::int64_t> SamplesOut = 0;  // the number of samples that Fill has written to each channel

    void Update() override;
    void OnDestroyed() override;

    // Called on the sound thread. Overwrites the samples with the speech, which is the same on all channels.
    void Fill(std::span<float> data, int channels);

  private:
    using Block = std::vector<float>;

    // ---- For the sound thread. `now` is VoiceInfo::Now()

    // Mixes the next samples of all talkers at VoiceInfo::PlayRate. Talkers who were removed since the last
    // call fade out.
    std::span<float> Mix(std::size_t samples, std::int64_t now);
    // Mixes as many samples as the device needs, and converts them to its rate.
    std::span<float> MixAtDeviceRate(std::size_t samples, std::int64_t now);

    std::shared_ptr<const TalkerList> CurrentTalkers() const;
    void ReplaceTalkers(TalkerList talkers);  // the caller must have locked the mutex
    void WriteHeader();
    void EndRecord();

    // ---- Protected by the mutex. The sound thread copies the pointers, so a list of talkers is never
    // changed, only replaced

    mutable std::mutex _mutex;
    std::shared_ptr<const TalkerList> _talkers = std::make_shared<TalkerList>();
    // The samples that are not in the file yet, or null if nothing is being recorded.
    std::shared_ptr<Queue<Block>> _recording;
    // Earlier lists of talkers. Update deletes those that the sound thread does not use any more, so that the
    // sound thread never has to free memory.
    std::vector<std::shared_ptr<const TalkerList>> _replacedTalkers;

    // ---- For the sound thread

    std::shared_ptr<const TalkerList> _mixedTalkers = _talkers;  // those of the last call of Mix
    GradualVolume _volume;
    Block _mix, _resampled;
    float _lastMixed = 0;  // the last sample that the previous call of MixAtDeviceRate has mixed
    // The position of the device's next sample: the number of mixed samples after _lastMixed.
    double _position = 0;

    int _outRate = VoiceInfo::PlayRate;
    Platform::Ref<Platform::SoundSource> _source;
    FileHandle _file;  // the recording
    std::int64_t _samplesInFile = 0;
    double _nextFlush = 0;  // when Update calls FlushRecord again, as Time::Unscaled()
};

}  // namespace Velmora::VoiceCore

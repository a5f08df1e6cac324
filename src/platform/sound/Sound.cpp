#include "platform/sound/Sound.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <mutex>
#include <optional>
#include <utility>

#include "base/Forever.h"
#include "base/WorkerPool.h"
#include "platform/device/App.h"
#include "platform/scene/Scene.h"
#include "platform/sound/ClipReader.h"

namespace Velmora::Platform {

Sound::Device Sound::Output;

// ---- Clips

Asset<SoundClip> SoundClip::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    constexpr std::string_view ogg = "OggS";
    const bool isOgg = file.size() >= ogg.size() && std::equal(ogg.begin(), ogg.end(), file.begin());
    return Make<SoundClip>(
        name, SoundData::FromMemory(ByteBuffer(file.begin(), file.end()),
                                    isOgg ? SoundData::Format::OggVorbis : SoundData::Format::Mp3, true));
}

double SoundClip::Seconds() const { return _data ? static_cast<double>(_data->Frames) / _data->Rate : 0; }

// ---- Mixing

// What a source plays: a clip, or several without a gap between them. A jump between two samples would be
// heard as a click. Therefore volumes change gradually, and a clip that begins, pauses or ends in the middle
// of a wave gets a short ramp.
struct SoundSource::Voice {
    Voice(std::shared_ptr<const SoundData> data, float volume) : OwnVolume(volume), Clips(std::move(data)) {}
    // Makes a new voice start at this position of its clip, in sample frames. The sound fades in, while the
    // end of the voice that it replaces fades out. If that one was at the same position, both add up to the
    // undisturbed sound.
    void StartAt(double frame) {
        Seconds = frame / Clips.Data().Rate;
        _fraction += frame - std::floor(frame);
        Clips.StartAt(static_cast<std::int64_t>(frame));
        _volumes = StereoFrame{};
        _startsInside = true;
    }

    const float OwnVolume;

    // The main thread sets these at any time.
    std::atomic<float> Left = 0, Right = 0, Pitch = 1;
    std::atomic<bool> IgnoresListener = false;
    // The main thread reads these.
    std::atomic<bool> HasEnded = false;
    std::atomic<double> Seconds = 0;  // the position in the clip that is playing

    // While the mixer has this voice, everything below may only be used with Mixer::Mutex locked, except
    // Clips.Loops and Clips.HasPlayedClips.
    ClipReader Clips;
    std::shared_ptr<const SoundSource::Filter> OwnFilter;
    bool HasOtherFilter = false;  // whether OwnFilter has changed since the last samples that were heard

    // Whether the voice has not begun yet, or has no volume, so that it can stand still without a click.
    bool IsSilent() const { return _volumes.value_or(StereoFrame{}) == StereoFrame{}; }
    StereoFrame Volumes(float listenerVolume) const {
        const float volume = IgnoresListener ? 1 : listenerVolume;
        return {Left * volume, Right * volume};
    }

    // Adds the next samples of this voice to the mix, and changes its volumes to these. `own` is memory for
    // the samples.
    void AddTo(std::span<float> mix, std::vector<float>& own, const StereoFrame& volumes) {
        own.resize(mix.size());
        Play(own);
        Mix(own, mix, volumes);
    }
    // Adds the end of this voice to a mix with the length of a fade. If `holds` is true, repeats its last
    // sample frame, and neither the clip nor the filter goes on.
    void FadeOut(std::span<float> mix, std::vector<float>& own, bool holds) {
        own.resize(mix.size());
        if (holds)
            for (std::size_t i = 0; i < own.size(); ++i) own[i] = _jumpHider.Last()[i % 2];
        else
            Play(own);
        _target = {};
        _glide = FadeLength();
        Mix(own, mix, {});
    }

    // The duration of a fade, 10 ms, in sample frames of the loudspeaker.
    static std::size_t FadeLength() { return static_cast<std::size_t>(Sound::Output.Rate / 100); }

  private:
    // Computes the next samples, with the pitch and the filter, but without the volumes.
    void Play(std::span<float> own) {
        const double pitch = std::clamp(Pitch.load(), 0.0f, 16.0f);
        double fraction = _fraction;
        for (std::size_t i = 0; i + 1 < own.size(); i += 2) {
            for (; fraction >= 1; --fraction) Advance();
            const auto part = static_cast<float>(fraction);
            for (std::size_t side = 0; side < 2; ++side)
                own[i + side] = _before[side] + (_after[side] - _before[side]) * part;
            fraction += pitch * Clips.Step();
        }
        _fraction = fraction;
        const double position = static_cast<double>(Clips.Frame() - 2) + _fraction;
        Seconds = std::max(position, 0.0) / Clips.Data().Rate;
        if (Clips.IsAtEnd() && !_isOnRamp) HasEnded = true;
        if (OwnFilter) {
            Scene::CallAndLogErrors("sound filter", [&] { (*OwnFilter)(own, 2); });
            // An unstable filter returns larger and larger numbers, and then NaN. This must not spoil the
            // sound of other voices.
            constexpr float largest = 1000;
            std::ranges::replace_if(
                own, [](float sample) { return !(std::abs(sample) <= largest); }, 0.0f);
        }
        _jumpHider.Pass(own, std::exchange(HasOtherFilter, false));
    }

    // Adds samples to the mix. Their volumes change to `target` step by step. Only a clip that begins has its
    // volume at once, because its first moment may be the loudest.
    void Mix(std::span<const float> own, std::span<float> mix, const StereoFrame& target) {
        if (!_volumes) _volumes = _target = target;
        StereoFrame& now = *_volumes;
        if (std::exchange(_target, target) != target)
            _glide = now == StereoFrame{} ? FadeLength() : std::max(FadeLength(), mix.size() / 2);
        std::size_t i = 0;
        for (; i < mix.size() && _glide > 0; i += 2, --_glide)
            for (std::size_t side = 0; side < 2; ++side) {
                mix[i + side] += own[i + side] * now[side];
                now[side] += (target[side] - now[side]) / static_cast<float>(_glide);
            }
        for (; i < mix.size(); ++i) mix[i] += own[i] * now[i % 2];
    }

    // Goes to the next sample frame of the clip. There is silence after the end, and while the disk has not
    // delivered the next part yet. Between sound and silence, the samples change step by step, on a ramp. The
    // clip waits until the ramp is complete.
    void Advance() {
        constexpr float largestStep = 1.0f / 256;
        if (!_isOnRamp) {
            // A sound that starts in the middle of its clip fades in, so it needs no ramp.
            const bool hadSound = Clips.HasSound() || std::exchange(_startsInside, false);
            _next = Clips.Next();
            _isOnRamp = hadSound != Clips.HasSound();
        }
        _before = std::exchange(_after, _next);
        if (!_isOnRamp) return;
        for (std::size_t side = 0; side < 2; ++side)
            _after[side] = std::clamp(_next[side], _before[side] - largestStep, _before[side] + largestStep);
        _isOnRamp = _after != _next;
    }

    // Samples are interpolated between two sample frames of the clip. _fraction is the position between them.
    // Whenever it reaches 1, the next sample frame has to be read first; the initial value makes Play read
    // both.
    StereoFrame _before{}, _after{};
    double _fraction = 2;
    bool _isOnRamp = false;
    StereoFrame _next{};  // the samples at which the ramp between sound and silence ends
    bool _startsInside = false;

    // The present volumes. There is no value before the start, unless the sound fades in.
    std::optional<StereoFrame> _volumes;
    StereoFrame _target{};   // the volumes that these change to
    std::size_t _glide = 0;  // the rest of this change, in sample frames
    JumpHider _jumpHider;    // hides the jump from one filter to another
};

struct SoundSource::Mixer {
    static Mixer& Get() {
        // The mixer is never destroyed, because the sound thread may still run when static objects are
        // destroyed.
        static auto& mixer = Forever<Mixer>();
        return mixer;
    }

    // Protects the fields below and the voices. No filter is running while another thread has locked it.
    std::mutex Mutex;
    std::vector<std::shared_ptr<Voice>> Voices;
    std::vector<float> Own;      // memory for the samples of one voice
    std::vector<float> Fading;   // the fading ends of stopped voices, which Render has not mixed yet
    bool IsHandingOver = false;  // whether another source is about to continue the clip of a stopped one
    std::condition_variable HandedOver;

    std::atomic<float> Volume = 1;
    std::atomic<bool> IsPaused = false;
    std::vector<Listener*> Listeners;  // the enabled listeners; main thread only

    // Stops a voice and starts another one, both from the next call of Render on. Each of them may be null.
    void Replace(std::shared_ptr<Voice> old, const std::shared_ptr<Voice>& next) {
        {
            const std::scoped_lock lock(Mutex);
            // The filter must not run any more, so its last samples fade out. If it was changed or removed
            // just now, nobody must hear the sound without it either.
            if (old && !old->HasEnded) FadeOut(*old, old->OwnFilter || old->HasOtherFilter);
            std::erase(Voices, old);
            if (next) Voices.push_back(next);
        }
        if (!old) return;
        old->OwnFilter = nullptr;  // the filter's captures may have to be destroyed on the main thread
        DestroyOnWorker(std::move(old));
    }
    void DestroyPlayedClips(Voice& voice) {
        if (!voice.Clips.HasPlayedClips()) return;
        std::vector<ClipReader::OpenClip> played;
        {
            const std::scoped_lock lock(Mutex);
            played = voice.Clips.TakePlayedClips();
        }
        DestroyOnWorker(std::move(played));
    }
    void Remove(std::shared_ptr<Voice>& voice) {
        if (voice) Replace(std::exchange(voice, nullptr), nullptr);
    }

    void SetHandingOver(bool isHandingOver) {
        const std::scoped_lock lock(Mutex);
        IsHandingOver = isHandingOver;
        HandedOver.notify_one();
    }

    // Destroys voices or clips on a worker thread, because the destructor of a decoder may have to wait for
    // the disk.
    template <class T> static void DestroyOnWorker(T gone) {
        WorkerPool::Shared().Run([gone = std::move(gone)]() mutable { const T last = std::move(gone); });
    }

    // The caller must have locked the mutex. A voice that is silent, for example in a pause, has no end that
    // could be heard.
    void FadeOut(Voice& voice, bool holds) {
        if (voice.IsSilent()) return;
        Fading.resize(2 * Voice::FadeLength());
        voice.FadeOut(Fading, Own, holds);
    }
};

void Sound::Render(std::span<float> samples) {
    auto& mixer = SoundSource::Mixer::Get();
    std::ranges::fill(samples, 0.0f);
    if (samples.empty()) return;
    std::unique_lock lock(mixer.Mutex);
    // Wait for the source that continues the clip, but at most for half the duration of a buffer: the
    // loudspeaker must always have something to play.
    if (mixer.IsHandingOver)
        mixer.HandedOver.wait_for(
            lock, std::chrono::duration<double>(0.5 * Sound::Output.BufferLength / Sound::Output.Rate),
            [&mixer] { return !mixer.IsHandingOver; });
    mixer.IsHandingOver = false;
    const auto faded = std::ranges::transform(mixer.Fading, samples, samples.begin(), std::plus()).in1;
    mixer.Fading.erase(mixer.Fading.begin(), faded);
    const bool isPaused = mixer.IsPaused || App::IsInBackground;
    for (const auto& voice : mixer.Voices) {
        // The main thread removes the voices that have ended (UpdateVoices).
        if (voice->HasEnded || (isPaused && voice->IsSilent())) continue;
        voice->AddTo(samples, mixer.Own, isPaused ? StereoFrame{} : voice->Volumes(mixer.Volume));
        // The last sample may be loud if the voice has a filter, or had one until just now.
        if (voice->HasEnded) mixer.FadeOut(*voice, true);
    }
    for (float& sample : samples) sample = std::clamp(sample, -1.0f, 1.0f);
}

// ---- Sources

SoundSource::SoundSource(const SoundSource& other)
    : Component(other),
      Clip(other.Clip),
      Loops(other.Loops),
      Volume(other.Volume),
      Pitch(other.Pitch),
      IsInSpace(other.IsInSpace),
      IgnoresListener(other.IgnoresListener) {}

void SoundSource::Play() {
    if (IsOn() && Clip)
        StartVoice(std::make_shared<Voice>(Clip->Data(), 1.0f));
    else
        Stop();
}

void SoundSource::PlayNext() {
    if (!IsPlaying() || !Clip) return Play();
    // Open the clip before the lock, because the sound thread must not wait for that.
    ClipReader::OpenClip next(Clip->Data());
    bool hasEnded = false;  // whether the clip before it has ended in the meantime
    {
        const std::scoped_lock lock(Mixer::Get().Mutex);
        hasEnded = _voice->HasEnded;
        if (!hasEnded) _voice->Clips.Append(std::move(next));
    }
    if (hasEnded) return Play();
    UpdateVoices();
}

void SoundSource::StartVoice(std::shared_ptr<Voice> voice) {
    voice->OwnFilter = _filter;
    auto old = std::exchange(_voice, std::move(voice));
    UpdateVoices();
    Mixer::Get().Replace(std::move(old), _voice);
}

void SoundSource::Stop() { Mixer::Get().Remove(_voice); }

bool SoundSource::IsPlaying() const { return _voice && !_voice->HasEnded; }

double SoundSource::Position() const { return IsPlaying() ? _voice->Seconds.load() : 0; }

void SoundSource::SetPosition(double seconds) {
    if (!IsPlaying() || !std::isfinite(seconds)) return;
    std::vector<std::shared_ptr<const SoundData>> clips;
    {
        const std::scoped_lock lock(Mixer::Get().Mutex);
        clips = _voice->Clips.Rest();
    }
    const SoundData& now = *clips[0];
    const double frame = std::clamp(seconds * now.Rate, 0.0, static_cast<double>(now.Frames));
    auto voice = std::make_shared<Voice>(clips[0], 1.0f);
    if (frame > 0) voice->StartAt(frame);
    for (std::size_t i = 1; i < clips.size(); ++i) voice->Clips.Append(ClipReader::OpenClip(clips[i]));
    StartVoice(std::move(voice));
    Mixer::Get().SetHandingOver(false);
}

double SoundSource::HandOver() {
    auto& mixer = Mixer::Get();
    mixer.SetHandingOver(true);  // from now on, the position does not change
    const double position = Position();
    Stop();
    return position;
}

void SoundSource::PlayOnce(const Asset<SoundClip>& clip, float volume) {
    if (!IsOn() || !clip) return;
    _onceVoices.push_back(std::make_shared<Voice>(clip->Data(), volume));
    UpdateVoices();
    Mixer::Get().Replace(nullptr, _onceVoices.back());
}

void SoundSource::PlayOnceAt(const Vec3& position, const Asset<SoundClip>& clip, float volume) {
    const auto object = SceneObject::Create("sound");
    object->SetPosition(position);
    const auto source = object->Add<SoundSource>();
    source->Clip = clip;
    source->Volume = volume;
    source->IsInSpace = true;
    source->_destroysObjectAtEnd = true;
    source->Play();
}

void SoundSource::SetFilter(Filter filter) {
    _filter = filter ? std::make_shared<const Filter>(std::move(filter)) : nullptr;
    auto filterToRelease = _filter;  // after the swap it is the old filter, which is released after the mutex
    auto& mixer = Mixer::Get();
    const std::scoped_lock lock(mixer.Mutex);
    if (!_voice) return;
    _voice->OwnFilter.swap(filterToRelease);
    _voice->HasOtherFilter = !_voice->IsSilent();
}

void SoundSource::OnDisabled() {
    Stop();
    for (auto& voice : _onceVoices) Mixer::Get().Remove(voice);
    _onceVoices.clear();
}

void SoundSource::LateUpdate() {
    if (_destroysObjectAtEnd && !IsPlaying()) return Destroy(Object());
    UpdateVoices();
}

// A source in space has its full volume up to a distance of 1 m. Beyond that, the volume is inversely
// proportional to the distance. The channel on the far side is quieter.
void SoundSource::UpdateVoices() {
    float left = Volume, right = Volume;
    if (const auto listener = IsInSpace ? Listener::Find() : nullptr) {
        const SceneObject& ear = *listener->Object();
        const Vec3 toSource = Object()->Position() - ear.Position();
        const float distance = Length(toSource);
        // From -1 on the left to 1 on the right.
        const float side = distance > 0 ? ear.DirectionToLocal(toSource).X / distance : 0;
        const float volume = Volume / std::max(distance, 1.0f);
        left = volume * std::sqrt(std::clamp(1 - side, 0.0f, 1.0f));
        right = volume * std::sqrt(std::clamp(1 + side, 0.0f, 1.0f));
    }
    const auto set = [&](Voice& voice) {
        // Ignores infinite values and NaN, which would spoil the sound of all voices.
        const auto put = [](std::atomic<float>& field, float value) {
            if (std::isfinite(value)) field = value;
        };
        put(voice.Left, left * voice.OwnVolume);
        put(voice.Right, right * voice.OwnVolume);
        put(voice.Pitch, Pitch);
        voice.IgnoresListener = IgnoresListener;
    };
    if (_voice) {
        _voice->Clips.Loops = Loops;
        Mixer::Get().DestroyPlayedClips(*_voice);
    }
    const auto refresh = [&](std::shared_ptr<Voice>& voice) {
        if (voice && voice->HasEnded)
            Mixer::Get().Remove(voice);
        else if (voice)
            set(*voice);
    };
    refresh(_voice);
    for (auto& voice : _onceVoices) refresh(voice);
    std::erase(_onceVoices, nullptr);
}

// ---- Listener

Ref<Listener> Listener::Find() {
    const auto& listeners = SoundSource::Mixer::Get().Listeners;
    const auto found = std::ranges::find_if(listeners, &Listener::Exists);
    return found == listeners.end() ? nullptr : *found;
}
float Listener::Volume() { return SoundSource::Mixer::Get().Volume; }
void Listener::SetVolume(float volume) {
    if (std::isfinite(volume)) SoundSource::Mixer::Get().Volume = volume;
}
bool Listener::IsPaused() { return SoundSource::Mixer::Get().IsPaused; }
void Listener::SetPaused(bool paused) { SoundSource::Mixer::Get().IsPaused = paused; }

void Listener::OnEnabled() { SoundSource::Mixer::Get().Listeners.push_back(this); }
void Listener::OnDisabled() { std::erase(SoundSource::Mixer::Get().Listeners, this); }

}  // namespace Velmora::Platform

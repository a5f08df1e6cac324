#include "platform/sound/Sound.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <mutex>
#include <optional>
#include <utility>

#include "base/Forever.h"
#include "base/WorkerPool.h"
#include "platform/device/App.h"
#include "platform/scene/Scene.h"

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

// One clip that is playing. A jump between two samples would be heard as a click. Therefore volumes change
// gradually, and a clip that begins, pauses or ends in the middle of a wave gets a short ramp.
struct SoundSource::Voice {
    Voice(std::shared_ptr<const SoundData> data, float volume, std::int64_t from = 0)
        : Data(std::move(data)),
          OwnVolume(volume),
          Frame(from),
          _channels(static_cast<std::size_t>(Data->Channels)),
          _stream(Data->Open()),
          _block(512 * _channels) {
        if (from > 0) _stream->Seek(from);
    }

    // Shared, because the clip may be destroyed while it is playing.
    const std::shared_ptr<const SoundData> Data;
    const float OwnVolume;

    // The main thread sets these at any time.
    std::atomic<float> Left = 0, Right = 0, Pitch = 1;
    std::atomic<bool> Loops = false, IgnoresListener = false;
    // The main thread reads these.
    std::atomic<bool> HasEnded = false;
    std::atomic<std::int64_t> Frame;  // the position in the clip, in sample frames

    // While the mixer has this voice, everything below may only be used with Mixer::Mutex locked.
    std::shared_ptr<const SoundSource::Filter> OwnFilter;

    // Adds the next samples of this voice to the mix. `own` is memory for them. If the voice has been
    // stopped, they fade out.
    void AddTo(std::span<float> mix, std::vector<float>& own, float listenerVolume, bool fadesOut = false) {
        own.resize(mix.size());
        if (fadesOut && OwnFilter)  // the filter must not run any more, so its last samples are held
            for (std::size_t i = 0; i < own.size(); ++i) own[i] = _lastFiltered[i % 2];
        else
            Play(own);

        const float volume = IgnoresListener ? 1 : listenerVolume;
        const Stereo to = fadesOut ? Stereo{} : Stereo{Left * volume, Right * volume};
        Stereo now = std::exchange(_volumes, to).value_or(to);
        const auto frames = static_cast<float>(mix.size() / 2);
        const Stereo step{(to[0] - now[0]) / frames, (to[1] - now[1]) / frames};
        for (std::size_t i = 0; i + 1 < mix.size(); i += 2)
            for (std::size_t side = 0; side < 2; ++side) {
                mix[i + side] += own[i + side] * now[side];
                now[side] += step[side];
            }
    }

  private:
    using Stereo = std::array<float, 2>;

    // Computes the next samples, with the pitch and the filter, but without the volumes.
    void Play(std::span<float> own) {
        const double step = std::clamp(Pitch.load(), 0.0f, 16.0f) * Data->Rate / Sound::Output.Rate;
        for (std::size_t i = 0; i + 1 < own.size(); i += 2) {
            for (; _fraction >= 1; --_fraction) Advance();
            const auto part = static_cast<float>(_fraction);
            for (std::size_t side = 0; side < 2; ++side)
                own[i + side] = _before[side] + (_after[side] - _before[side]) * part;
            _fraction += step;
        }
        if (_isAtEnd && !_isOnRamp) HasEnded = true;
        if (!OwnFilter) return;
        Scene::CallAndLogErrors("sound filter", [&] { (*OwnFilter)(own, 2); });
        std::ranges::replace_if(
            own, [](float sample) { return !std::isfinite(sample); }, 0.0f);
        std::copy(own.end() - 2, own.end(), _lastFiltered.begin());
    }

    // Goes to the next sample frame of the clip. There is silence after the end, and while the disk has not
    // delivered the next part yet. Between sound and silence, the samples change step by step, on a ramp. The
    // clip waits until the ramp is complete.
    void Advance() {
        constexpr float largestStep = 1.0f / 256;
        if (!_isOnRamp) {
            const bool hadSound = _blockLength > 0;
            if (_blockPosition == _blockLength && !_isAtEnd) Read();
            _isOnRamp = hadSound != (_blockLength > 0);
            _next = {};
            if (_blockLength > 0) {
                const std::int16_t* frame = &_block[_blockPosition++ * _channels];
                _next = {static_cast<float>(frame[0]) / 32768,
                         static_cast<float>(frame[_channels > 1]) / 32768};
                Frame.store(Frame.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
            }
        }
        _before = std::exchange(_after, _next);
        if (!_isOnRamp) return;
        for (std::size_t side = 0; side < 2; ++side)
            _after[side] = std::clamp(_next[side], _before[side] - largestStep, _before[side] + largestStep);
        _isOnRamp = _after != _next;
    }

    // Reads the next block of the clip. It is empty if there is none at the moment.
    void Read() {
        auto read = _stream->Read(_block);
        if (read == 0u && Loops) {
            _stream->Seek(0);
            Frame = 0;
            read = _stream->Read(_block);
        }
        _isAtEnd = read == 0u;
        _blockPosition = 0;
        _blockLength = read.value_or(0);
    }

    const std::size_t _channels;
    const std::unique_ptr<SoundStream> _stream;
    std::vector<std::int16_t> _block;
    std::size_t _blockPosition = 0, _blockLength = 0;  // in sample frames
    bool _isAtEnd = false;
    // Samples are interpolated between two sample frames of the clip. _fraction is the position between them.
    // Whenever it reaches 1, the next sample frame has to be read first; the initial value makes Play read
    // both.
    Stereo _before{}, _after{};
    double _fraction = 2;
    bool _isOnRamp = false;
    Stereo _next{};  // the samples at which the ramp between sound and silence ends

    std::optional<Stereo> _volumes;  // the volumes at the end of the last call of AddTo
    Stereo _lastFiltered{};          // the last sample frame that the filter has returned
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
    std::vector<float> Own;     // memory for Voice::AddTo
    std::vector<float> Fading;  // the fading ends of stopped voices, which Render has not mixed yet
    float Gain = 1;             // the volume at the end of the last call of Render; 0 in a pause

    std::atomic<float> Volume = 1;
    std::atomic<bool> IsPaused = false;
    std::vector<Listener*> Listeners;  // the enabled listeners; main thread only

    void Add(const std::shared_ptr<Voice>& voice) {
        const std::scoped_lock lock(Mutex);
        Voices.push_back(voice);
    }
    void Remove(std::shared_ptr<Voice>& voice) {
        if (!voice) return;
        {
            const std::scoped_lock lock(Mutex);
            std::erase(Voices, voice);
            // In a pause there is no fading end, because it would be heard after the pause.
            if (!voice->HasEnded && Gain > 0) {
                Fading.resize(static_cast<std::size_t>(Sound::Output.Rate / 100 * 2));
                voice->AddTo(Fading, Own, Volume, true);
            }
        }
        voice->OwnFilter = nullptr;  // the filter's captures may have to be destroyed on the main thread
        // Destroys the voice on a worker thread, because the destructor of its decoder may have to wait for
        // the disk.
        WorkerPool::Shared().Run([gone = std::move(voice)]() mutable { gone.reset(); });
    }
};

void Sound::Render(std::span<float> samples) {
    auto& mixer = SoundSource::Mixer::Get();
    std::ranges::fill(samples, 0.0f);
    const std::scoped_lock lock(mixer.Mutex);
    const float from = mixer.Gain;
    const float to = mixer.IsPaused || App::IsInBackground ? 0 : 1;
    mixer.Gain = to;
    if (samples.empty() || (from == 0 && to == 0)) return;
    // The main thread removes the voices that have ended (UpdateVoices).
    for (const auto& voice : mixer.Voices)
        if (!voice->HasEnded) voice->AddTo(samples, mixer.Own, mixer.Volume);
    const auto faded = std::ranges::transform(mixer.Fading, samples, samples.begin(), std::plus()).in1;
    mixer.Fading.erase(mixer.Fading.begin(), faded);
    const float step = (to - from) / static_cast<float>(samples.size());
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = std::clamp(samples[i], -1.0f, 1.0f) * (from + step * static_cast<float>(i));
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
    Stop();
    if (IsOn() && Clip) StartVoice(Clip->Data(), 0);
}

void SoundSource::StartVoice(std::shared_ptr<const SoundData> data, std::int64_t frame) {
    _voice = std::make_shared<Voice>(std::move(data), 1.0f, frame);
    _voice->OwnFilter = _filter;
    UpdateVoices();
    Mixer::Get().Add(_voice);
}

void SoundSource::Stop() { Mixer::Get().Remove(_voice); }

bool SoundSource::IsPlaying() const { return _voice && !_voice->HasEnded; }

double SoundSource::Position() const {
    return IsPlaying() ? static_cast<double>(_voice->Frame) / _voice->Data->Rate : 0;
}

void SoundSource::SetPosition(double seconds) {
    if (!IsPlaying() || !std::isfinite(seconds)) return;
    const auto data = _voice->Data;
    Stop();  // fades out at the old position
    StartVoice(data, std::llround(std::clamp(seconds * data->Rate, 0.0, static_cast<double>(data->Frames))));
}

void SoundSource::PlayOnce(const Asset<SoundClip>& clip, float volume) {
    if (!IsOn() || !clip) return;
    _onceVoices.push_back(std::make_shared<Voice>(clip->Data(), volume));
    UpdateVoices();
    Mixer::Get().Add(_onceVoices.back());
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
    const std::scoped_lock lock(Mixer::Get().Mutex);
    if (_voice) _voice->OwnFilter.swap(filterToRelease);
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
    if (_voice) _voice->Loops = Loops;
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

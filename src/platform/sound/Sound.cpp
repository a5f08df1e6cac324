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
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

Sound::Device Sound::Output;

// ---- Clips

Asset<SoundClip> SoundClip::FromPackage(const std::string& name, std::span<const std::uint8_t> file) {
    constexpr std::string_view ogg = "OggS";
    const bool isOgg = file.size() >= ogg.size() && std::equal(ogg.begin(), ogg.end(), file.begin());
    return Make<SoundClip>(
        name, SoundData::OfFile(ByteBuffer(file.begin(), file.end()),
                                isOgg ? SoundData::Format::OggVorbis : SoundData::Format::Mp3, true));
}

double SoundClip::Seconds() const { return _data ? static_cast<double>(_data->Frames) / _data->Rate : 0; }

// ---- Mixing: one clip on its way to the loudspeaker. A step between two samples is heard as a click, so
// volumes glide, and a short slope leads to where a wave begins, and from where it breaks off.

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

    const std::shared_ptr<const SoundData> Data;  // the clip may go while it still sounds
    const float OwnVolume;

    // Set by the main thread at any time.
    std::atomic<float> Left = 0, Right = 0, Pitch = 1;
    std::atomic<bool> Loops = false, IgnoresListener = false;
    // Told to it.
    std::atomic<bool> HasEnded = false;
    std::atomic<std::int64_t> Frame;

    // All below is for whoever holds the mixer's gate.
    std::shared_ptr<const SoundSource::Filter> Change;

    // Adds its next stretch; the last one, of a voice that is stopped, fades.
    void AddTo(std::span<float> mix, std::vector<float>& own, float listenerVolume, bool isLast = false) {
        own.resize(mix.size());
        if (isLast && Change)  // the filter must not run any more
            for (std::size_t i = 0; i < own.size(); ++i) own[i] = _changed[i % 2];
        else
            Play(own);

        const float volume = IgnoresListener ? 1 : listenerVolume;
        const Sides to = isLast ? Sides{} : Sides{Left * volume, Right * volume};
        Sides now = std::exchange(_volumes, to).value_or(to);
        const auto frames = static_cast<float>(mix.size() / 2);
        const Sides step{(to[0] - now[0]) / frames, (to[1] - now[1]) / frames};
        for (std::size_t i = 0; i + 1 < mix.size(); i += 2)
            for (std::size_t side = 0; side < 2; ++side) {
                mix[i + side] += own[i + side] * now[side];
                now[side] += step[side];
            }
    }

  private:
    using Sides = std::array<float, 2>;

    void Play(std::span<float> own) {
        const double step = std::clamp(Pitch.load(), 0.0f, 16.0f) * Data->Rate / Sound::Output.Rate;
        for (std::size_t i = 0; i + 1 < own.size(); i += 2) {
            for (; _fraction >= 1; --_fraction) Advance();
            const auto part = static_cast<float>(_fraction);
            for (std::size_t side = 0; side < 2; ++side)
                own[i + side] = _before[side] + (_after[side] - _before[side]) * part;
            _fraction += step;
        }
        if (_isAtEnd && !_isOnSlope) HasEnded = true;
        if (!Change) return;
        Scene::CallAndLogErrors("sound filter", [&] { (*Change)(own, 2); });
        std::ranges::replace_if(
            own, [](float sample) { return !std::isfinite(sample); }, 0.0f);
        std::copy(own.end() - 2, own.end(), _changed.begin());
    }

    // One frame on, or silence behind the last one and while the next one is not there yet.
    void Advance() {
        constexpr float steepest = 1.0f / 256;
        if (!_isOnSlope) {
            const bool wasThere = _count > 0;
            if (_at == _count && !_isAtEnd) Read();
            _isOnSlope = wasThere != (_count > 0);
            _next = {};
            if (_count > 0) {
                const std::int16_t* frame = &_block[_at++ * _channels];
                _next = {static_cast<float>(frame[0]) / 32768,
                         static_cast<float>(frame[_channels > 1]) / 32768};
                Frame.store(Frame.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
            }
        }
        _before = std::exchange(_after, _next);
        if (!_isOnSlope) return;
        for (std::size_t side = 0; side < 2; ++side)
            _after[side] = std::clamp(_next[side], _before[side] - steepest, _before[side] + steepest);
        _isOnSlope = _after != _next;
    }

    void Read() {
        auto read = _stream->Read(_block);
        if (read == 0u && Loops) {
            _stream->Seek(0);
            Frame = 0;
            read = _stream->Read(_block);
        }
        _isAtEnd = read == 0u;
        _at = 0;
        _count = read.value_or(0);
    }

    const std::size_t _channels;
    const std::unique_ptr<SoundStream> _stream;
    std::vector<std::int16_t> _block;
    std::size_t _at = 0, _count = 0;  // frames of the block
    bool _isAtEnd = false;
    Sides _before{}, _after{};  // what is heard lies between them
    double _fraction = 2;       // both are still to come
    bool _isOnSlope = false;    // the clip waits while a slope leads to
    Sides _next{};              // its next frame

    std::optional<Sides> _volumes;  // at the end of the last stretch
    Sides _changed{};               // the filter's last samples
};

struct SoundSource::Mixer {
    static Mixer& Get() {
        static auto& mixer = Forever<Mixer>();  // the sound thread may outlive static objects
        return mixer;
    }

    // For what changes the list, or a voice in it. Returns when no filter runs.
    std::mutex Gate;
    std::vector<std::shared_ptr<Voice>> Voices;
    std::vector<float> Own, Fading;  // the latter: of voices that were stopped, still to be heard
    float Loudness = 1;              // at the end of the last stretch; 0 in a pause

    std::atomic<float> Volume = 1;
    std::atomic<bool> IsPaused = false;
    std::vector<Listener*> Listeners;  // those that are on

    void Add(const std::shared_ptr<Voice>& voice) {
        const std::scoped_lock lock(Gate);
        Voices.push_back(voice);
    }
    void Remove(std::shared_ptr<Voice>& voice) {
        if (!voice) return;
        {
            const std::scoped_lock lock(Gate);
            std::erase(Voices, voice);
            if (!voice->HasEnded && Loudness > 0) {  // in a pause it would be heard behind that
                Fading.resize(static_cast<std::size_t>(Sound::Output.Rate / 100 * 2));
                voice->AddTo(Fading, Own, Volume, true);
            }
        }
        voice->Change = nullptr;  // here, since it may hold anything
        // Its decoder may have to wait for the disk before it can go.
        WorkerPool::Shared().Run([gone = std::move(voice)]() mutable { gone.reset(); });
    }
};

void Sound::Render(std::span<float> samples) {
    auto& mixer = SoundSource::Mixer::Get();
    std::ranges::fill(samples, 0.0f);
    const std::scoped_lock lock(mixer.Gate);
    const float from = mixer.Loudness, to = mixer.IsPaused ? 0 : 1;
    mixer.Loudness = to;
    if (samples.empty() || (from == 0 && to == 0)) return;
    // Those that have ended go on the main thread.
    for (const auto& voice : mixer.Voices)
        if (!voice->HasEnded) voice->AddTo(samples, mixer.Own, mixer.Volume);
    const auto faded = std::ranges::transform(mixer.Fading, samples, samples.begin(), std::plus()).in1;
    mixer.Fading.erase(mixer.Fading.begin(), faded);
    const float each = (to - from) / static_cast<float>(samples.size());
    for (std::size_t i = 0; i < samples.size(); ++i)
        samples[i] = std::clamp(samples[i], -1.0f, 1.0f) * (from + each * static_cast<float>(i));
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
    if (IsOn() && Clip) Begin(Clip->Data(), 0);
}

void SoundSource::Begin(std::shared_ptr<const SoundData> data, std::int64_t frame) {
    _voice = std::make_shared<Voice>(std::move(data), 1.0f, frame);
    _voice->Change = _filter;
    Refresh();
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
    Stop();  // fades where it was
    Begin(data, std::llround(std::clamp(seconds * data->Rate, 0.0, static_cast<double>(data->Frames))));
}

void SoundSource::PlayOnce(const Asset<SoundClip>& clip, float volume) {
    if (!IsOn() || !clip) return;
    _once.push_back(std::make_shared<Voice>(clip->Data(), volume));
    Refresh();
    Mixer::Get().Add(_once.back());
}

void SoundSource::PlayOnceAt(const Vec3& place, const Asset<SoundClip>& clip, float volume) {
    const auto object = SceneObject::Create("sound");
    object->SetPosition(place);
    const auto source = object->Add<SoundSource>();
    source->Clip = clip;
    source->Volume = volume;
    source->IsInSpace = true;
    source->_goesWithSound = true;
    source->Play();
}

void SoundSource::SetFilter(Filter filter) {
    _filter = filter ? std::make_shared<const Filter>(std::move(filter)) : nullptr;
    auto change = _filter;  // and then the one before, which goes behind the lock with what it holds
    const std::scoped_lock lock(Mixer::Get().Gate);
    if (_voice) _voice->Change.swap(change);
}

void SoundSource::OnDisabled() {
    Stop();
    for (auto& voice : _once) Mixer::Get().Remove(voice);
    _once.clear();
}

void SoundSource::LateUpdate() {
    if (_goesWithSound && !IsPlaying()) return Destroy(Object());
    Refresh();
}

// As loud as it is up to one metre away, and then weaker with the distance; the ear on the far side hears
// less.
void SoundSource::Refresh() {
    float left = Volume, right = Volume;
    if (const auto listener = IsInSpace ? Listener::Find() : nullptr) {
        const SceneObject& ear = *listener->Object();
        const Vec3 way = Object()->Position() - ear.Position();
        const float distance = Length(way);
        const float side = distance > 0 ? ear.DirectionToLocal(way).X / distance : 0;
        const float volume = Volume / std::max(distance, 1.0f);
        left = volume * std::sqrt(std::clamp(1 - side, 0.0f, 1.0f));
        right = volume * std::sqrt(std::clamp(1 + side, 0.0f, 1.0f));
    }
    const auto set = [&](Voice& voice) {
        // What is no number stays as it was: it would spread to all that is heard.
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
    for (auto& voice : _once) refresh(voice);
    std::erase(_once, nullptr);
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

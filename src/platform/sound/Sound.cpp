#include "platform/sound/Sound.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <mutex>

#include "base/Forever.h"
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

// ---- Mixing: one clip on its way to the loudspeaker

struct SoundSource::Voice {
    Voice(std::shared_ptr<const SoundData> data, float volume)
        : OwnVolume(volume),
          Rate(data->Rate),
          _data(std::move(data)),
          _channels(static_cast<std::size_t>(_data->Channels)),
          _stream(_data->Open()),
          _block(512 * _channels) {}

    const float OwnVolume;
    const int Rate;

    // Set by the main thread at any time.
    std::atomic<float> Left = 0, Right = 0, Pitch = 1;
    std::atomic<bool> Loops = false, IgnoresListener = false;
    // Told to it.
    std::atomic<bool> HasEnded = false;
    std::atomic<std::int64_t> Frame = 0;

    // All below is for whoever holds the mixer's gate.
    std::shared_ptr<const SoundSource::Filter> Change;

    void Seek(std::int64_t frame) {
        frame = std::clamp<std::int64_t>(frame, 0, _data->Frames);
        _stream->Seek(frame);
        Frame = frame;
        _at = _count = 0;
        _fraction = 2;
        _isOver = false;
    }

    void AddTo(std::span<float> mix, std::vector<float>& own, float listenerVolume) {
        own.assign(mix.size(), 0);
        const double step = std::clamp(Pitch.load(), 0.0f, 16.0f) * Rate / Sound::Output.Rate;
        for (std::size_t i = 0; i + 1 < own.size(); i += 2) {
            while (_fraction >= 1 && Advance()) --_fraction;
            if (_fraction >= 1) break;  // the rest is silence
            const auto part = static_cast<float>(_fraction);
            for (std::size_t side = 0; side < 2; ++side)
                own[i + side] = _before[side] + (_after[side] - _before[side]) * part;
            _fraction += step;
        }
        if (Change) {
            Scene::Guard("sound filter", [&] { (*Change)(own, 2); });
            std::ranges::replace_if(
                own, [](float sample) { return !std::isfinite(sample); }, 0.0f);
        }
        const float volume = IgnoresListener ? 1 : listenerVolume, left = Left * volume,
                    right = Right * volume;
        for (std::size_t i = 0; i + 1 < own.size(); i += 2) {
            mix[i] += own[i] * left;
            mix[i + 1] += own[i + 1] * right;
        }
    }

  private:
    // One frame on; false after the last one, and while the next one is not there yet.
    bool Advance() {
        if (_isOver) HasEnded = true;
        if (HasEnded) return false;
        if (_at == _count) {
            auto read = _stream->Read(_block);
            if (read == 0u && Loops) {
                _stream->Seek(0);
                Frame = 0;
                read = _stream->Read(_block);
            }
            if (!read) return false;
            _at = 0;
            _count = *read;
        }
        _before = _after;
        _isOver = _count == 0;
        if (_isOver) return true;  // the last one is still to be heard
        const std::int16_t* frame = &_block[_at++ * _channels];
        _after = {static_cast<float>(frame[0]) / 32768, static_cast<float>(frame[_channels > 1]) / 32768};
        Frame.store(Frame.load(std::memory_order_relaxed) + 1, std::memory_order_relaxed);
        return true;
    }

    const std::shared_ptr<const SoundData> _data;  // the clip may go while it still sounds
    const std::size_t _channels;
    const std::unique_ptr<SoundStream> _stream;
    std::vector<std::int16_t> _block;
    std::size_t _at = 0, _count = 0;           // frames of the block
    std::array<float, 2> _before{}, _after{};  // what is heard lies between them
    double _fraction = 2;                      // both are still to come
    bool _isOver = false;
};

struct SoundSource::Mixer {
    static Mixer& Get() {
        static auto& mixer = Forever<Mixer>();  // the sound thread may outlive static objects
        return mixer;
    }

    // For what changes the list, or a voice in it. Returns when no filter runs.
    std::mutex Gate;
    std::vector<std::shared_ptr<Voice>> Voices;
    std::vector<float> Own;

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
        }
        voice.reset();  // its decoder goes while the sound thread plays on
    }
};

void Sound::Render(std::span<float> samples) {
    auto& mixer = SoundSource::Mixer::Get();
    std::ranges::fill(samples, 0.0f);
    if (mixer.IsPaused) return;
    const std::scoped_lock lock(mixer.Gate);
    // Those that have ended go on the main thread, since their decoders go with them.
    for (const auto& voice : mixer.Voices)
        if (!voice->HasEnded) voice->AddTo(samples, mixer.Own, mixer.Volume);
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
    Stop();
    if (!IsOn() || !Clip) return;
    _voice = std::make_shared<Voice>(Clip->Data(), 1.0f);
    _voice->Change = _filter;
    Refresh();
    Mixer::Get().Add(_voice);
}

void SoundSource::Stop() { Mixer::Get().Remove(_voice); }

bool SoundSource::IsPlaying() const { return _voice && !_voice->HasEnded; }

double SoundSource::Position() const {
    return IsPlaying() ? static_cast<double>(_voice->Frame) / _voice->Rate : 0;
}

void SoundSource::SetPosition(double seconds) {
    if (!IsPlaying() || !std::isfinite(seconds)) return;
    const std::scoped_lock lock(Mixer::Get().Gate);
    _voice->Seek(std::llround(std::max(seconds, 0.0) * _voice->Rate));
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
    const std::scoped_lock lock(Mixer::Get().Gate);
    if (_voice) _voice->Change = _filter;
}

void SoundSource::Disabled() {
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

void Listener::Enabled() { SoundSource::Mixer::Get().Listeners.push_back(this); }
void Listener::Disabled() { std::erase(SoundSource::Mixer::Get().Listeners, this); }

}  // namespace Velmora::Platform

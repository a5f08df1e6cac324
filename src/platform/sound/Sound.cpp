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
// nothing begins, changes or ends with one.

struct SoundSource::Voice {
    // In this order, since the stream reads what the data keeps.
    struct Decoder {
        std::shared_ptr<const SoundData> Data;  // the clip may go while it still sounds
        std::unique_ptr<SoundStream> Stream;
    };

    Voice(std::shared_ptr<const SoundData> data, float volume, std::int64_t from = 0)
        : OwnVolume(volume),
          Rate(data->Rate),
          Frame(from),
          _channels(static_cast<std::size_t>(data->Channels)),
          _ahead(framesAhead * _channels),
          _position(from) {
        _decoder.Stream = data->Open();
        _decoder.Data = std::move(data);
        if (from > 0) _decoder.Stream->Seek(from);
    }

    const float OwnVolume;
    const int Rate;

    // Set by the main thread at any time.
    std::atomic<float> Left = 0, Right = 0, Pitch = 1;
    std::atomic<bool> Loops = false, IgnoresListener = false;
    // Told to it.
    std::atomic<bool> HasEnded = false;
    std::atomic<std::int64_t> Frame;

    const std::shared_ptr<const SoundData>& Data() const { return _decoder.Data; }

    // All below is for whoever holds the mixer's gate.
    std::shared_ptr<const SoundSource::Filter> Change;

    // Fades in the next stretch, with what it has read; neither its decoder nor its filter is used any more.
    Decoder Leave() {
        _isLeaving = true;
        if (std::exchange(Change, nullptr)) {
            _before = _after = _changed;
            _at = _count;
            _isThere = true;
        }
        if (IsSilent()) HasEnded = true;
        return std::move(_decoder);
    }

    void AddTo(std::span<float> mix, std::vector<float>& own, float listenerVolume) {
        ReadOn();
        const float volume = IgnoresListener ? 1 : listenerVolume;
        const Sides wanted{Left * volume, Right * volume};
        const Sides from = _volumes.value_or(wanted), to = _isLeaving ? silence : wanted;

        own.resize(mix.size());
        const double step = std::clamp(Pitch.load(), 0.0f, 16.0f) * Rate / Sound::Output.Rate;
        for (std::size_t i = 0; i + 1 < own.size(); i += 2) {
            for (; _fraction >= 1; --_fraction) Advance();
            const auto part = static_cast<float>(_fraction);
            for (std::size_t side = 0; side < 2; ++side)
                own[i + side] = _before[side] + (_after[side] - _before[side]) * part;
            _fraction += step;
        }
        if (Change) {
            Scene::Guard("sound filter", [&] { (*Change)(own, 2); });
            std::ranges::replace_if(
                own, [](float sample) { return !std::isfinite(sample); }, 0.0f);
            std::copy(own.end() - 2, own.end(), _changed.begin());
        }
        ReadOn();  // for a fade

        const auto frames = static_cast<float>(mix.size() / 2);
        const float left = (to[0] - from[0]) / frames, right = (to[1] - from[1]) / frames;
        float frame = 0;
        for (std::size_t i = 0; i + 1 < mix.size(); i += 2, ++frame) {
            mix[i] += own[i] * (from[0] + left * frame);
            mix[i + 1] += own[i + 1] * (from[1] + right * frame);
        }
        _volumes = to;
        if (_isLeaving || (_isAtEnd && _count == 0 && IsSilent())) HasEnded = true;
    }

  private:
    using Sides = std::array<float, 2>;
    static constexpr Sides silence{};
    static constexpr std::size_t framesAhead = 1024;

    bool IsSilent() const { return !_isThere && _sinking == 0; }

    // One frame on, or silence behind the last one and while the next one is not there yet. Where the wave
    // begins or breaks off, what was heard last sinks; the clip itself fades in only in its midst.
    void Advance() {
        constexpr int longest = 256;
        if (_at == _count && _isThere) ReadOn();
        const bool isThere = _at < _count;
        Sides next = silence;
        if (isThere) {
            const std::int16_t* frame = &_ahead[_at++ * _channels];
            next = {static_cast<float>(frame[0]) / 32768, static_cast<float>(frame[_channels > 1]) / 32768};
        }
        if (_isThere != isThere) {
            _isThere = isThere;
            _sinking = longest;
            _last = _after;
            _first = next;
            _isInMidst = Frame > 0 || _at > 1;
        }
        _before = _after;
        _after = next;
        if (_sinking == 0) return;
        const float part = static_cast<float>(_sinking--) / longest;
        const Sides& foot = _isInMidst ? next : _first;
        for (std::size_t side = 0; side < 2; ++side) _after[side] += (_last[side] - foot[side]) * part;
    }

    // Fills up what lies ahead, as far as it has come from the disk.
    void ReadOn() {
        const auto place = [this](std::size_t frame) {
            return _ahead.begin() + static_cast<std::ptrdiff_t>(frame * _channels);
        };
        if (_at > 0) std::copy(place(_at), place(_count), _ahead.begin());
        _count -= std::exchange(_at, 0);
        while (_decoder.Stream && !_isAtEnd && _count < framesAhead) {
            const auto read = _decoder.Stream->Read(std::span(place(_count), _ahead.end()));
            if (!read) break;
            _count += *read;
            _position += static_cast<std::int64_t>(*read);
            if (*read > 0) continue;
            _isAtEnd = !Loops || _position == 0;
            if (_isAtEnd) break;
            _decoder.Stream->Seek(0);
            _length = std::exchange(_position, 0);
        }
        const std::int64_t next = _position - static_cast<std::int64_t>(_count);
        Frame = next < 0 ? next % _length + _length : next;
    }

    Decoder _decoder;
    const std::size_t _channels;
    std::vector<std::int16_t> _ahead;     // read, and still to be heard
    std::size_t _at = 0, _count = 0;      // frames of it
    std::int64_t _position, _length = 0;  // where the stream stands, and where its end was
    bool _isAtEnd = false, _isLeaving = false;

    Sides _before{}, _after{};  // what is heard lies between them
    double _fraction = 2;       // both are still to come
    bool _isThere = false;      // the last frame, of the clip

    // Where the wave began or broke off last.
    Sides _last{}, _first{};  // before and behind that place
    bool _isInMidst = false;  // of the clip
    int _sinking = 0;         // frames for which the former is still heard

    Sides _changed{};               // the filter's last samples
    std::optional<Sides> _volumes;  // at the end of the last stretch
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
    float Loudness = 1;  // at the end of the last stretch; 0 in a pause

    std::atomic<float> Volume = 1;
    std::atomic<bool> IsPaused = false;
    std::vector<Listener*> Listeners;  // those that are on

    void Add(const std::shared_ptr<Voice>& voice) {
        const std::scoped_lock lock(Gate);
        std::erase_if(Voices, [](const auto& other) { return other->HasEnded.load(); });
        Voices.push_back(voice);
    }
    // Its decoder goes on a worker, since that may wait for the disk.
    void Remove(std::shared_ptr<Voice>& voice) {
        if (!voice) return;
        Voice::Decoder decoder;
        {
            const std::scoped_lock lock(Gate);
            decoder = voice->Leave();
            if (Loudness == 0) voice->HasEnded = true;  // or its end would be heard behind the pause
        }
        voice.reset();
        WorkerPool::Shared().Run(
            [decoder = std::move(decoder)]() mutable { const auto gone = std::move(decoder); });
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
    return IsPlaying() ? static_cast<double>(_voice->Frame) / _voice->Rate : 0;
}

void SoundSource::SetPosition(double seconds) {
    if (!IsPlaying() || !std::isfinite(seconds)) return;
    const auto data = _voice->Data();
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

#include "audio/GameSound.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Files.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Random.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "data/GameData.h"
#include "platform/core/Perf.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Preferences.h"
#include "platform/drawing/Camera.h"

namespace Velmora::World {

using namespace Platform;

Ref<GameSound> GameSound::Instance;
float GameSound::MusicVolume = 0.6f, GameSound::FxVolume = 1, GameSound::EngineVolume = 0.8f,
      GameSound::AmbienceVolume = 0.5f;
std::string GameSound::NowTitle, GameSound::NowSinger;

namespace {

constexpr std::string_view earName = "Ear";

template <class T> const T& AnyOf(const std::vector<T>& values) {
    return values[static_cast<std::size_t>(Random::Below(static_cast<int>(values.size())))];
}

template <class T> const T* FindIn(const SoundTables::Table<T>& table, const std::string& name) {
    if (!table) return nullptr;
    const auto found = table->find(name);
    return found == table->end() ? nullptr : &found->second;
}

}  // namespace

Ref<GameSound> GameSound::Ensure() {
    if (Instance) return Instance;
    const auto object = SceneObject::Create("GameSound");
    object->SurviveLoads();
    Instance = object->Add<GameSound>();
    Instance->Load();
    return Instance;
}

void GameSound::Load() {
    Listener::SetVolume(1);
    Listener::SetPaused(false);
    EnsureEar();
    _music = Object()->Add<SoundSource>();
    _ambience = Object()->Add<SoundSource>();
    _ambience->Loops = true;
    WorkerPool::Shared().Run([tables = _tables] { tables->Read(); });
}

void GameSound::Tables::Read() {
    if (!Fx() && !GameData::Exists("sound/fx.json"))
        Log::Warning("GameSound: no sound/fx.json in the game data");
    Bgm(), Bgn();
    _areRead = true;
}

void GameSound::EnsureEar() {
    if (_ear && _ear->IsEnabled()) return;
    _ear = Listener::Find();
    if (_ear) return;
    const auto object = SceneObject::Create(std::string(earName));
    object->SurviveLoads();
    _ear = object->Add<Listener>();
    Log::Info("GameSound: listener made");
}

void GameSound::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "GameSound", Profiler::UpdateSuffix);
    if (_isSongDue) NextSong();
    _isHeard |= _music->Position() > 0;
    if (_group && _music->Clip && !_music->IsPlaying() && App::HasFocus) {
        if (!_isHeard) _clips[_music->Clip->Name] = nullptr;  // its file is gone, or damaged since
        _music->Clip = nullptr;
        NextSong();
    }
    _music->Volume = MusicVolume;
    _ambience->Volume = AmbienceVolume;
}

void GameSound::LateUpdate() {
    static int id = -1;
    const Perf::Sample sample(id, "GameSound", Profiler::LateSuffix);
    EnsureEar();
    const auto ear = _ear->Object();
    if (const auto camera = Camera::Main(); camera && ear->Name == earName) {
        ear->SetPosition(camera->Object()->Position());
        ear->SetRotation(camera->Object()->Rotation());
    }
}

// ---- Clips

void GameSound::StartLoading(const std::string& rel, bool stream) {
    if (!IsMissing(rel) && _loading.insert(rel).second) {
        const std::string path = GameData::Path(rel);
        RunCoroutine(LoadClip(rel, LoadSound(path, stream), path));
    }
}

bool GameSound::IsMissing(const std::string& rel) {
    if (const auto known = _clips.find(rel); known != _clips.end()) return !known->second;
    if (_loading.contains(rel) || Files::Exists(GameData::Path(rel))) return false;
    _clips[rel] = nullptr;
    return true;
}

Coroutine GameSound::LoadClip(std::string rel, Request<SoundClip> request, std::string path) {
    while (!request.IsDone()) co_await NextFrame();
    const Clip clip = request.Result();
    const bool sounds = clip && clip->Seconds() > 0;
    if (sounds)
        clip->Name = rel;
    else
        Log::Warning(fmt::format("sound: {}: {} ({})", rel, clip ? "no sound in it" : request.Error(), path));
    _clips[rel] = sounds ? clip : nullptr;
    if (!request.IsUnread()) co_return;
    // The disk may be able to read the file later, so it counts as missing for one second only.
    co_await Seconds(1);
    _clips.erase(rel);
    _loading.erase(rel);
}

void GameSound::WithClip(const std::string& rel, WithClipAction then, bool stream) {
    StartLoading(rel, stream);
    if (const auto clip = _clips.find(rel); clip != _clips.end())
        then(Clip(clip->second));
    else
        RunCoroutine(Wait(rel, std::move(then)));
}

Coroutine GameSound::Wait(std::string rel, WithClipAction then) {
    while (!_clips.contains(rel)) co_await NextFrame();
    then(Clip(_clips[rel]));
}

// ---- Music

const std::vector<GameSound::Song>* GameSound::Songs() const {
    return _group ? FindIn(_tables->Bgm(), *_group) : nullptr;
}

void GameSound::Music(const std::string& group) {
    const auto self = Ensure();
    if (self->_group == group && self->_music->IsPlaying()) return;
    self->_group = group;
    self->_song = self->_fixed = -1;
    self->_played.clear();
    self->NextSong();
}

void GameSound::PlayOne(const std::string& group, const std::string& file) {
    const auto self = Ensure();
    const auto* songs = FindIn(self->_tables->Bgm(), group);
    const auto song =
        songs ? std::ranges::find(*songs, file, &Song::File) : std::vector<Song>::const_iterator{};
    if (!songs || song == songs->end()) return Music(group);
    const int index = static_cast<int>(song - songs->begin());
    if (self->_group == group && self->_fixed == index && self->_music->IsPlaying()) return;
    self->_group = group;
    self->_fixed = index;
    self->_played.clear();
    self->NextSong();
}

void GameSound::StopMusic() {
    if (!Instance) return;
    Instance->_group.reset();
    Instance->_music->Stop();
}

void GameSound::SkipNext() {
    if (Instance && Instance->_group) Instance->NextSong();
}

void GameSound::SkipBack() {
    if (!Instance || !Instance->_group || Instance->_played.size() < 2) return;
    Instance->_played.pop_back();
    Instance->PlaySong(static_cast<std::size_t>(Instance->_played.back()));
}

bool GameSound::CanSkip() {
    const auto* songs = Instance ? Instance->Songs() : nullptr;
    return songs && songs->size() > 1;
}

std::string GameSound::PathOf(const Song& song) const { return "sound/bgm/" + *_group + "/" + song.File; }

void GameSound::NextSong() {
    constexpr std::size_t mostRemembered = 64;
    _isSongDue = !_tables->AreRead() || !_tables->Bgm();
    if (_isSongDue) return;
    const auto* songs = Songs();
    if (!songs || songs->empty()) return;
    std::vector<int> there;
    for (std::size_t i = 0; i < songs->size(); ++i)
        if (!IsMissing(PathOf((*songs)[i]))) there.push_back(static_cast<int>(i));
    if (there.empty()) {
        _music->Stop();
        _music->Clip = nullptr;
        return;
    }
    const bool isFixed = std::ranges::find(there, _fixed) != there.end();
    const int pick = isFixed ? _fixed : there.size() == 1 ? there[0] : Shuffled(std::move(there));
    _played.push_back(pick);
    if (_played.size() > mostRemembered) _played.erase(_played.begin());
    PlaySong(static_cast<std::size_t>(pick));
}

// The next one of a shuffled deck, which is kept in the preferences: every song comes once before any comes
// again.
int GameSound::Shuffled(std::vector<int> songs) {
    const std::string key = "bgmdeck_" + *_group, lastKey = key + "_last";
    std::vector<int> deck;
    const std::string kept = Preferences::Text(key, "");
    for (const std::string_view piece : Split(kept, ','))
        if (const auto song = ToNumber<int>(piece); song && std::ranges::find(songs, *song) != songs.end() &&
                                                    std::ranges::find(deck, *song) == deck.end())
            deck.push_back(*song);
    if (deck.empty()) {
        deck = std::move(songs);
        for (std::size_t m = deck.size(); m >= 2; --m)
            std::swap(deck[m - 1], deck[static_cast<std::size_t>(Random::Below(static_cast<int>(m)))]);
        if (deck[0] == Preferences::Int(lastKey, -1)) std::ranges::rotate(deck, deck.begin() + 1);
    }
    const int pick = deck[0];
    deck.erase(deck.begin());
    Preferences::SetText(key, fmt::format("{}", fmt::join(deck, ",")));
    Preferences::SetInt(lastKey, pick);
    Preferences::Save();
    return pick;
}

void GameSound::PlaySong(std::size_t pick) {
    const auto* songs = Songs();
    if (!songs || pick >= songs->size()) return;
    const Song& song = (*songs)[pick];
    _song = static_cast<int>(pick);
    _music->Stop();
    _music->Clip = nullptr;
    WithClip(
        PathOf(song),
        [this, group = *_group, pick, song](const Clip& clip) {
            if (_group != group || _song != static_cast<int>(pick)) return;  // another one was chosen since
            if (!clip) return NextSong();  // it counts as missing from now on
            _music->Clip = clip;
            _music->Loops = false;
            _music->Volume = MusicVolume;
            _music->Play();
            _isHeard = false;
            NowTitle = song.Title;
            NowSinger = song.Singer;
            Log::Warning(
                fmt::format("sound: music '{}' playing={} len={}s listener={} vol={} paused={} fx={}",
                            song.Title, _music->IsPlaying() ? "True" : "False", Fixed(clip->Seconds(), 0),
                            _ear ? _ear->Object()->Name : "none", Listener::Volume(),
                            Listener::IsPaused() ? "True" : "False",
                            _tables->Fx() ? static_cast<int>(_tables->Fx()->size()) : -1));
        },
        true);
}

void GameSound::Ambience(const std::optional<std::string>& group) {
    const auto self = Ensure();
    const auto* files = group ? FindIn(self->_tables->Bgn(), *group) : nullptr;
    const int wish = ++self->_ambienceWish;
    if (!files || files->empty()) return self->_ambience->Stop();
    self->WithClip(
        "sound/bgn/" + AnyOf(*files),
        [self, wish](const Clip& clip) {
            if (!clip || self->_ambienceWish != wish) return;
            self->_ambience->Clip = clip;
            self->_ambience->Volume = AmbienceVolume;
            self->_ambience->Play();
        },
        true);
}

// ---- Effects

const GameSound::Effect* GameSound::Find(const std::string& name) const {
    return FindIn(_tables->Fx(), ToLower(name));
}

std::optional<std::string> GameSound::File(const Effect& effect, const SoundTables::Stage& stage) {
    if (stage.Files.empty()) return {};
    return "sound/fx/" + effect.Group + "/" + AnyOf(stage.Files);
}

bool GameSound::Has(const std::string& name) { return Ensure()->Find(name) != nullptr; }

void GameSound::Fx(const std::string& name, const std::optional<Vec3>& at, float volume) {
    if (name.empty()) return;
    const auto self = Ensure();
    const Effect* effect = self->Find(name);
    const auto file = effect && !effect->Stages.empty() ? File(*effect, effect->Stages[0]) : std::nullopt;
    if (!file) return;
    self->WithClip(
        *file,
        [=](const Clip& clip) {
            const float loudness = volume * FxVolume;
            if (name.starts_with("ef_mi_"))
                Log::Info(fmt::format(
                    "sound: {} -> {}: {}", name, *file,
                    clip ? Fixed(clip->Seconds(), 2) + " s, volume " + Fixed(loudness, 2) : "NOT LOADED"));
            if (!clip) return;
            if (at)
                SoundSource::PlayOnceAt(*at, clip, loudness);
            else
                self->OneShot(clip, loudness);
        },
        false);
}

void GameSound::OneShot(const Clip& clip, float volume) {
    if (!_oneShot) _oneShot = Object()->Add<SoundSource>();
    _oneShot->PlayOnce(clip, volume);
}

void GameSound::Loop::SetVolume(float value) {
    if (Src) Src->Volume = FxVolume * value;
}
void GameSound::Loop::SetPitch(float value) {
    if (Src) Src->Pitch = value;
}

std::shared_ptr<GameSound::Loop> GameSound::Begin(const std::string& name, const Ref<SceneObject>& on,
                                                  float volume) {
    const auto self = Ensure();
    const Effect* effect = self->Find(name);
    if (!on || !effect || effect->Stages.empty()) return nullptr;
    const auto loop = std::make_shared<Loop>(Loop{on->Add<SoundSource>(), *effect});
    loop->SetVolume(volume);
    loop->Run = self->RunCoroutine(self->Stages(loop));
    return loop;
}

Coroutine GameSound::Stages(std::shared_ptr<Loop> loop) {
    for (const auto& stage : loop->E.Stages) {
        if (loop->Ended || stage.Idx >= 0 || stage.Fadeout > 0) co_return;
        const auto file = File(loop->E, stage);
        if (!file) continue;
        StartLoading(*file, false);
        while (!_clips.contains(*file)) co_await NextFrame();
        const Clip clip = _clips[*file];
        if (!clip || !loop->Playing()) continue;
        loop->Src->Clip = clip;
        loop->Src->Loops = stage.Loop || stage.Repeat;
        loop->Src->Play();
        if (loop->Src->Loops) co_return;
        while (loop->Playing() && loop->Src->IsPlaying()) co_await NextFrame();
    }
}

void GameSound::End(const std::shared_ptr<Loop>& loop) {
    if (!loop || loop->Ended || !Instance) return;
    loop->Ended = true;
    float time = 0;
    for (const auto& stage : loop->E.Stages)
        if (stage.Fadeout > 0) time = stage.Fadeout;
    Instance->RunCoroutine(Instance->Fade(loop->Src, time));
}

Coroutine GameSound::Fade(Ref<SoundSource> source, float time) {
    const float volume = source ? source->Volume : 0;
    for (float t = 0; t < time && source; t += Time::Delta()) {
        source->Volume = volume * (1 - t / time);
        co_await NextFrame();
    }
    Destroy(source);
}

}  // namespace Velmora::World

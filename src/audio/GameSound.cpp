/*
 * Turns names from the sound tables into files, loads these once into a shared store of clips, and
 * plays them through separate sources for music, ambience and effects. Loading takes several
 * frames, so playback continues in callbacks or coroutines, which first check that their request
 * is still the current one. Update moves the music on when a song ends or the tables become ready,
 * and LateUpdate keeps a listener in the scene. A null entry in the store means that a file cannot
 * be played, while no entry means that this is not known yet.
 */
#include "audio/GameSound.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/Files.h"
#include "base/Futures.h"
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

constexpr std::string_view listenerName = "Ear";  // the name of the object that contains our own listener

// The list must not be empty; the callers check that first.
template <class T> const T& RandomElement(const std::vector<T>& values) {
    return values[static_cast<std::size_t>(Random::Below(static_cast<int>(values.size())))];
}

// Returns the entry with this name, or null if it or the whole table is missing.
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
    Instance->SetUp();
    return Instance;
}

void GameSound::SetUp() {
    Listener::SetVolume(1);
    Listener::SetPaused(false);
    EnsureListener();
    _music = Object()->Add<SoundSource>();
    _ambience = Object()->Add<SoundSource>();
    // Only the ambience loops. A song has to end by itself, because Update takes that as the sign
    // to choose the next one.
    _ambience->Loops = true;
    // The task holds its own pointer to the tables, so they outlive this component if it is
    // destroyed during the reading.
    WorkerPool::Shared().Run([tables = _tables] { tables->ReadAll(); });
}

void GameSound::Tables::ReadAll() {
    if (!Effects() && !GameData::Exists("sound/fx.json"))
        Log::Warning("GameSound: no sound/fx.json in the game data");
    Music();
    Ambience();
    // Set last, so that NextSong does not touch the music table while the worker may still be busy
    // with it.
    _areRead = true;
}

void GameSound::EnsureListener() {
    // Runs every frame from LateUpdate, so a listener that was destroyed or disabled is replaced
    // in the same frame.
    if (_listener && _listener->IsEnabled()) return;
    _listener = Listener::Find();
    if (_listener) return;
    const auto object = SceneObject::Create(std::string(listenerName));
    object->SurviveLoads();
    _listener = object->Add<Listener>();
    Log::Info("GameSound: listener made");
}

void GameSound::Update() {
    static int id = -1;
    const Perf::Sample sample(id, "GameSound", Profiler::UpdateSuffix);
    if (_isSongDue) NextSong();
    // Must come before the test below, which needs to know whether the song that has just stopped
    // was ever heard.
    _wasSongHeard |= _music->Position() > 0;
    if (_group && _music->Clip && !_music->IsPlaying() && App::HasFocus) {
        // A song that ends without a sound must not be tried again: its file is damaged, or was deleted after
        // it was loaded.
        if (!_wasSongHeard) _clips[_music->Clip->Name] = nullptr;
        // Without a clip the condition above stays false, so the frames in which the next song
        // loads do not count as another end.
        _music->Clip = nullptr;
        NextSong();
    }
    _music->Volume = MusicVolume;
    _ambience->Volume = AmbienceVolume;
}

void GameSound::LateUpdate() {
    static int id = -1;
    const Perf::Sample sample(id, "GameSound", Profiler::LateSuffix);
    EnsureListener();
    const auto object = _listener->Object();
    // Only our own listener follows the camera. One that belongs to the scene keeps its place.
    if (const auto camera = Camera::Main(); camera && object->Name == listenerName) {
        object->SetPosition(camera->Object()->Position());
        object->SetRotation(camera->Object()->Rotation());
    }
}

// ---- Clips

void GameSound::StartLoading(const std::string& rel, bool isStreamed) {
    // The insertion succeeds only for the first request, so callers may repeat this every frame.
    // The path stays in _loading after the load, until LoadAgainLater removes it.
    if (!IsMissing(rel) && _loading.insert(rel).second) {
        const std::string path = GameData::Path(rel);
        RunCoroutine(StoreWhenLoaded(rel, LoadSound(path, isStreamed), path));
    }
}

bool GameSound::IsMissing(const std::string& rel) {
    if (const auto known = _clips.find(rel); known != _clips.end()) return !known->second;
    // A requested file counts as present until its result is stored, which also saves a look at
    // the disk.
    if (_loading.contains(rel) || Files::Exists(GameData::Path(rel))) return false;
    _clips[rel] = nullptr;
    return true;
}

Coroutine GameSound::StoreWhenLoaded(std::string rel, Request<SoundClip> request, std::string path) {
    while (!request.IsDone()) co_await NextFrame();
    const Clip clip = request.Result();
    const bool hasSound = clip && clip->Seconds() > 0;
    // The clip gets its path as its name because Update uses the name as the key to mark a silent
    // song as missing. A clip with a length of 0 is treated like a damaged one.
    if (hasSound)
        clip->Name = rel;
    else
        Log::Warning(fmt::format("sound: {}: {} ({})", rel, clip ? "no sound in it" : request.Error(), path));
    _clips[rel] = hasSound ? clip : nullptr;
    if (request.IsUnread()) RunCoroutine(LoadAgainLater(rel));
}

// During the second, IsMissing and IsPending are both true for the file: WithClip passes on an
// empty clip at once, while PlayStages and PlayAmbience keep waiting. Both _clips and _loading
// must lose the path afterwards, since either entry alone would stop StartLoading from requesting
// it again.
Coroutine GameSound::LoadAgainLater(std::string rel) {
    _clips[rel] = nullptr;
    _unread.insert(rel);
    co_await Seconds(1);
    _clips.erase(rel);
    _loading.erase(rel);
    _unread.erase(rel);
    // If the music has stopped because no song could be read, this file may be one of them.
    if (_group && _song < 0) _isSongDue = true;
}

// The action runs before this returns if the result is already stored, and otherwise in a later
// frame. It must therefore check for itself whether it is still wanted.
void GameSound::WithClip(const std::string& rel, ClipAction action, bool isStreamed) {
    StartLoading(rel, isStreamed);
    if (const auto clip = _clips.find(rel); clip != _clips.end())
        action(Clip(clip->second));
    else
        RunCoroutine(CallWhenLoaded(rel, std::move(action)));
}

// Waits for the entry, not for a clip: a failed load stores null, and so ends the wait too.
Coroutine GameSound::CallWhenLoaded(std::string rel, ClipAction action) {
    while (!_clips.contains(rel)) co_await NextFrame();
    action(Clip(_clips[rel]));
}

// ---- Music

const std::vector<GameSound::Song>* GameSound::SongsOfGroup() const {
    return _group ? FindIn(_tables->Music(), *_group) : nullptr;
}

void GameSound::Music(const std::string& group) {
    const auto self = Ensure();
    // Asking again for the group that is playing does not restart its song.
    if (self->_group == group && self->_music->IsPlaying()) return;
    self->_group = group;
    self->_song = -1;
    self->_repeatedSong = -1;
    self->_played.clear();
    self->NextSong();
}

void GameSound::PlayOne(const std::string& group, const std::string& file) {
    const auto self = Ensure();
    const auto* songs = FindIn(self->_tables->Music(), group);
    const auto song =
        songs ? std::ranges::find(*songs, file, &Song::File) : std::vector<Song>::const_iterator{};
    // The index of the song is needed below, so an unknown group or file is left to Music, which
    // also clears the repetition.
    if (!songs || song == songs->end()) return Music(group);
    const int index = static_cast<int>(song - songs->begin());
    if (self->_group == group && self->_repeatedSong == index && self->_music->IsPlaying()) return;
    self->_group = group;
    self->_repeatedSong = index;
    self->_played.clear();
    self->NextSong();
}

void GameSound::StopMusic() {
    if (!Instance) return;
    // Without a group, Update starts no further song, and the callback of a song that is still
    // loading finds that the group has changed and plays nothing.
    Instance->_group.reset();
    Instance->_music->Stop();
}

void GameSound::SkipNext() {
    if (Instance && Instance->_group) Instance->NextSong();
}

void GameSound::SkipBack() {
    // The last entry is the current song, so a step back needs two. With 4, 7, 2 the 2 is removed
    // and 7 plays; 7 stays as the last entry for the next step. The saved deck does not change.
    if (!Instance || !Instance->_group || Instance->_played.size() < 2) return;
    Instance->_played.pop_back();
    Instance->PlaySong(static_cast<std::size_t>(Instance->_played.back()));
}

bool GameSound::CanSkip() {
    const auto* songs = Instance ? Instance->SongsOfGroup() : nullptr;
    return songs && songs->size() > 1;
}

std::string GameSound::PathOf(const Song& song) const { return "sound/bgm/" + *_group + "/" + song.File; }

void GameSound::NextSong() {
    constexpr std::size_t mostRemembered = 64;
    // AreRead is tested first, so that the main thread does not read the table itself. While the
    // song is due, Update calls this again every frame.
    _isSongDue = !_tables->AreRead() || !_tables->Music();
    if (_isSongDue) return;
    const auto* songs = SongsOfGroup();
    if (!songs || songs->empty()) return;
    std::vector<int> available;
    for (std::size_t i = 0; i < songs->size(); ++i)
        if (!IsMissing(PathOf((*songs)[i]))) available.push_back(static_cast<int>(i));
    // With _song at -1, LoadAgainLater knows that the music stopped for lack of a readable file,
    // and makes a song due again.
    if (available.empty()) {
        _song = -1;
        _music->Stop();
        _music->Clip = nullptr;
        return;
    }
    int next = available[0];
    // The song of PlayOne comes before the deck and leaves it untouched. If its file is missing,
    // the group plays in shuffled order instead.
    if (std::ranges::find(available, _repeatedSong) != available.end())
        next = _repeatedSong;
    else if (available.size() > 1)
        next = NextFromDeck(std::move(available));
    _played.push_back(next);
    if (_played.size() > mostRemembered) _played.erase(_played.begin());
    PlaySong(static_cast<std::size_t>(next));
}

// The preferences contain a shuffled deck: the songs of the group that are still to be played, in their
// order. If it is empty, a new one is shuffled.
int GameSound::NextFromDeck(std::vector<int> songs) {
    const std::string key = "bgmdeck_" + *_group;
    const std::string lastKey = key + "_last";
    std::vector<int> deck;
    const std::string savedDeck = Preferences::Text(key, "");
    // The group or its files may have changed since the deck was saved, so unknown and repeated
    // indices are dropped: "3,7,1,3" with the songs 0, 1 and 3 becomes 3, 1.
    for (const std::string_view piece : Split(savedDeck, ','))
        if (const auto song = ToNumber<int>(piece); song && std::ranges::find(songs, *song) != songs.end() &&
                                                    std::ranges::find(deck, *song) == deck.end())
            deck.push_back(*song);
    if (deck.empty()) {
        deck = std::move(songs);
        // Fills the deck from the back: each step swaps the last open place with a random one up
        // to and including itself.
        for (std::size_t left = deck.size(); left >= 2; --left)
            std::swap(deck[left - 1], deck[static_cast<std::size_t>(Random::Below(static_cast<int>(left)))]);
        // Keeps the last song of the old deck from playing twice in a row. If that was 0, then 0,
        // 2, 1 becomes 2, 1, 0. NextSong calls this only with two or more songs, so the rotation
        // does bring another one to the front.
        if (deck[0] == Preferences::Int(lastKey, -1)) std::ranges::rotate(deck, deck.begin() + 1);
    }
    const int pick = deck[0];
    deck.erase(deck.begin());
    // Saved without the pick and before the song plays, so a restart goes on with the rest of the
    // deck.
    Preferences::SetText(key, fmt::format("{}", fmt::join(deck, ",")));
    Preferences::SetInt(lastKey, pick);
    Preferences::Save();
    return pick;
}

void GameSound::PlaySong(std::size_t index) {
    const auto* songs = SongsOfGroup();
    if (!songs || index >= songs->size()) return;
    const Song& song = (*songs)[index];
    // Set before the load begins, because the callback compares it with its own index.
    _song = static_cast<int>(index);
    _music->Stop();
    _music->Clip = nullptr;
    WithClip(
        PathOf(song),
        [this, group = *_group, index, song](const Clip& clip) {
            // Another song or group may have been chosen during the load; its own callback then
            // starts the music.
            const bool hasSongChanged = _group != group || _song != static_cast<int>(index);
            if (hasSongChanged) return;
            if (!clip) return NextSong();  // a missing song is not chosen again
            _music->Clip = clip;
            _music->Loops = false;
            _music->Volume = MusicVolume;
            _music->Play();
            _wasSongHeard = false;
            NowTitle = song.Title;
            NowSinger = song.Singer;
            Log::Warning(
                fmt::format("sound: music '{}' playing={} len={}s listener={} vol={} paused={} fx={}",
                            song.Title, _music->IsPlaying() ? "True" : "False", Fixed(clip->Seconds(), 0),
                            _listener ? _listener->Object()->Name : "none", Listener::Volume(),
                            Listener::IsPaused() ? "True" : "False",
                            _tables->Effects() ? static_cast<int>(_tables->Effects()->size()) : -1));
        },
        true);
}

void GameSound::Ambience(const std::optional<std::string>& group) {
    const auto self = Ensure();
    const auto* files = group ? FindIn(self->_tables->Ambience(), *group) : nullptr;
    // Counted even when the ambience is only stopped, so that a file still loading for an earlier
    // call does not start afterwards.
    const int request = ++self->_ambienceRequest;
    // Only a table that is not available is tried again. An unknown group in a table that was read
    // just stops the ambience.
    if (group && !self->_tables->Ambience()) self->RunCoroutine(self->TryAmbienceAgain(*group, request));
    if (!files || files->empty()) return self->_ambience->Stop();
    self->RunCoroutine(self->PlayAmbience("sound/bgn/" + RandomElement(*files), request));
}

Coroutine GameSound::TryAmbienceAgain(std::string group, int request) {
    co_await Seconds(1);
    // Reading on the worker keeps the main thread from waiting for the disk. If the file exists
    // but still gives no table, Ambience runs again and starts another try, about one second
    // apart.
    auto hasTable = WorkerPool::Shared().Run(
        [tables = _tables] { return tables->Ambience() || GameData::Exists("sound/bgn.json"); });
    while (!IsReady(hasTable)) co_await NextFrame();
    if (_ambienceRequest == request && hasTable.get()) Ambience(group);
}

Coroutine GameSound::PlayAmbience(std::string rel, int request) {
    // The request is repeated in each frame because LoadAgainLater forgets an unreadable file
    // after its second, and only a new request loads it again.
    while (_ambienceRequest == request && IsPending(rel)) {
        StartLoading(rel, true);
        co_await NextFrame();
    }
    if (_ambienceRequest != request || !_clips[rel]) co_return;
    _ambience->Clip = _clips[rel];
    _ambience->Volume = AmbienceVolume;
    _ambience->Play();
}

// ---- Effects

const GameSound::Effect* GameSound::FindEffect(const std::string& name) const {
    // The name is put in lower case but the keys of the table are not, so a key with capitals is
    // never found.
    return FindIn(_tables->Effects(), ToLower(name));
}

std::optional<std::string> GameSound::RandomFile(const Effect& effect, const SoundTables::Stage& stage) {
    if (stage.Files.empty()) return {};
    return "sound/fx/" + effect.Group + "/" + RandomElement(stage.Files);
}

bool GameSound::Has(const std::string& name) { return Ensure()->FindEffect(name) != nullptr; }

void GameSound::Fx(const std::string& name, const std::optional<Vec3>& at, float volume) {
    if (name.empty()) return;
    const auto self = Ensure();
    const Effect* effect = self->FindEffect(name);
    const auto file =
        effect && !effect->Stages.empty() ? RandomFile(*effect, effect->Stages[0]) : std::nullopt;
    if (!file) return;
    self->WithClip(
        *file,
        [=](const Clip& clip) {
            // FxVolume is read when the clip is ready, not at the call. A volume of 0.5 with an
            // FxVolume of 0.8 gives 0.4.
            const float loudness = volume * FxVolume;
            if (name.starts_with("ef_mi_"))
                Log::Info(fmt::format(
                    "sound: {} -> {}: {}", name, *file,
                    clip ? Fixed(clip->Seconds(), 2) + " s, volume " + Fixed(loudness, 2) : "NOT LOADED"));
            if (!clip) return;
            if (at)
                SoundSource::PlayOnceAt(*at, clip, loudness);
            else
                self->PlayEverywhere(clip, loudness);
        },
        false);
}

void GameSound::PlayEverywhere(const Clip& clip, float volume) {
    if (!_everywhere) _everywhere = Object()->Add<SoundSource>();
    _everywhere->PlayOnce(clip, volume);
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
    const Effect* effect = self->FindEffect(name);
    if (!on || !effect || effect->Stages.empty()) return nullptr;
    // The loop keeps a copy of the effect, from which PlayStages and End read the stages later.
    const auto loop = std::make_shared<Loop>(Loop{on->Add<SoundSource>(), *effect});
    loop->SetVolume(volume);
    loop->Run = self->RunCoroutine(self->PlayStages(loop));
    return loop;
}

Coroutine GameSound::PlayStages(std::shared_ptr<Loop> loop) {
    // Load all files now, because each one must be ready when the stage before it ends.
    std::vector<std::pair<std::string, bool>> stages;  // the files, and whether they repeat
    for (const auto& stage : loop->E.Stages) {
        // The first stage with an index or a fadeout ends the list, and everything from there on
        // is not played. End still reads the Fadeout of such a stage.
        const bool isAfterLoop = stage.Idx >= 0 || stage.Fadeout > 0;
        if (isAfterLoop) break;
        const auto file = RandomFile(loop->E, stage);
        if (!file) continue;
        stages.emplace_back(*file, stage.Loop || stage.Repeat);
        StartLoading(*file, false);
    }
    for (const auto& [file, repeats] : stages) {
        // Ends early if the loop was ended or its object destroyed, which can happen in any frame
        // of the wait.
        while (loop->Playing() && IsPending(file)) {
            StartLoading(file, false);
            co_await NextFrame();
        }
        if (!loop->Playing()) co_return;
        const Clip clip = _clips[file];
        if (!clip) continue;
        loop->Src->Clip = clip;
        loop->Src->Loops = repeats;
        loop->Src->PlayNext();
        // A repeating stage goes on until End, so later stages are not reached.
        if (repeats) co_return;
    }
}

void GameSound::End(const std::shared_ptr<Loop>& loop) {
    if (!loop || loop->Ended || !Instance) return;
    // Makes a second End do nothing, and stops PlayStages from starting another stage during the
    // fade.
    loop->Ended = true;
    float seconds = 0;
    // If several stages have a fadeout, the last one counts; without any, the time stays 0.
    for (const auto& stage : loop->E.Stages)
        if (stage.Fadeout > 0) seconds = stage.Fadeout;
    Instance->RunCoroutine(Instance->FadeOut(loop->Src, seconds));
}

// Lowers the volume in a straight line from its value at the start: from 0.8 over 2 seconds, it is
// 0.6 after half a second. With 0 seconds the loop is skipped, so nothing is divided by 0 and the
// source goes at once. The source is tested every frame because its object may be destroyed during
// the fade.
Coroutine GameSound::FadeOut(Ref<SoundSource> source, float seconds) {
    const float volume = source ? source->Volume : 0;
    for (float elapsed = 0; elapsed < seconds && source; elapsed += Time::Delta()) {
        source->Volume = volume * (1 - elapsed / seconds);
        co_await NextFrame();
    }
    Destroy(source);
}

}  // namespace Velmora::World

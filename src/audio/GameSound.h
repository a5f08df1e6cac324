// Plays the game's music, ambience and effects, as the sound tables of the game data describe them
// (SoundTables). Main thread only.
//
//     GameSound::Music("town");                                   // plays the songs of a group
//     GameSound::Fx("horn", car->Position(), 1);                  // plays an effect once
//     const auto engine = GameSound::Begin("engine", car, 0.4f);  // plays an effect ...
//     GameSound::End(engine);                                     // ... until here
#pragma once

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "audio/SoundTables.h"
#include "base/ReadOnce.h"
#include "platform/Request.h"
#include "platform/scene/SceneObject.h"
#include "platform/sound/Sound.h"

namespace Velmora::World {

class GameSound final : public Platform::Component {
  public:
    using Effect = SoundTables::Effect;
    using Song = SoundTables::Song;

    static Platform::Ref<GameSound> Instance;
    // Creates Instance if necessary. Most functions below do the same. Creating it sets the volume of the
    // listener to 1, so set your own only after that.
    static Platform::Ref<GameSound> Ensure();

    // Factors from 0 to 1. Changes of MusicVolume and AmbienceVolume are heard at once. FxVolume counts for
    // effects that start later, and for a running Loop from its next SetVolume on. EngineVolume is only
    // stored here, for the game logic.
    static float MusicVolume, FxVolume, EngineVolume, AmbienceVolume;
    static std::string NowTitle, NowSinger;  // the title and the singer of the song that was started last

    // ---- Music

    // Plays the songs of a group in shuffled order. Every song is played before any is repeated, even if the
    // app is restarted in between. The music of the start keeps playing at the same time until you call
    // BootMusic::End, which stops it, or create a scene object named "Bgm", which fades it out.
    static void Music(const std::string& group);
    // Repeats one song. If the group does not contain it, plays the whole group.
    static void PlayOne(const std::string& group, const std::string& file);
    static void StopMusic();
    static void SkipNext();  // plays the next song; after PlayOne, that is the same song again
    static void SkipBack();  // plays the previous song again
    static bool CanSkip();   // whether the group has several songs

    // Repeats a random file of an ambience group. Without a group, or with an unknown one, stops the
    // ambience.
    static void Ambience(const std::optional<std::string>& group);

    // ---- Effects

    static bool Has(const std::string& name);  // whether there is an effect with this name
    // Plays the first stage of an effect once: at a position in engine space, or equally loud everywhere.
    static void Fx(const std::string& name, const std::optional<Platform::Vec3>& at, float volume);

    // An effect that plays its stages one after the other, such as the start of an engine and then its
    // idling. A stage can repeat until GameSound::End.
    struct Loop {
        Platform::Ref<Platform::SoundSource> Src;
        Effect E;
        bool Ended = false;
        Platform::Ref<Platform::RunningCoroutine> Run;

        // True until GameSound::End is called or the object is destroyed, even if the last stage is over.
        bool Playing() const { return Src && !Ended; }
        void SetVolume(float value);  // a factor for FxVolume
        void SetPitch(float value);   // 2 plays twice as fast and one octave higher
    };
    // Starts an effect on an object. Returns null for an unknown name.
    static std::shared_ptr<Loop> Begin(const std::string& name,
                                       const Platform::Ref<Platform::SceneObject>& on, float volume);
    // Fades the effect out, if one of its stages has a Fadeout, and removes its sound source.
    static void End(const std::shared_ptr<Loop>& loop);

    // The number of sound files that were loaded, including missing and damaged ones.
    std::size_t ClipCount() const { return _clips.size(); }

    void Update() override;
    void LateUpdate() override;

  private:
    using Clip = Platform::Asset<Platform::SoundClip>;
    using ClipAction = std::function<void(const Clip&)>;

    // The sound tables. A worker thread reads them at the start. If the main thread needs one earlier, it
    // reads that table itself.
    class Tables {
      public:
        void ReadAll();
        bool AreRead() const { return _areRead; }
        const auto& Effects() { return _effects.Get("sound/fx.json", SoundTables::Effects); }
        const auto& Music() { return _music.Get("sound/bgm.json", SoundTables::Music); }
        const auto& Ambience() { return _ambience.Get("sound/bgn.json", SoundTables::Ambience); }

      private:
        std::atomic<bool> _areRead = false;
        ReadOnce<SoundTables::Table<Effect>> _effects{"sound: "};
        ReadOnce<SoundTables::Table<std::vector<Song>>> _music{"sound: "};
        ReadOnce<SoundTables::Table<std::vector<std::string>>> _ambience{"sound: "};
    };

    // Creates the sound sources, and lets a worker thread read the tables.
    void SetUp();
    // Creates a listener if the scene has none. It survives scene changes.
    void EnsureListener();

    // ---- Clips. `rel` is the path of a file in the game data

    void StartLoading(const std::string& rel, bool isStreamed);
    // Whether the file does not exist, or was damaged when it was loaded. Remembers missing files, and does
    // not look for them again.
    bool IsMissing(const std::string& rel);
    // Waits for the request, and stores its result in _clips.
    Platform::Coroutine StoreWhenLoaded(std::string rel, Platform::Request<Platform::SoundClip> request,
                                        std::string path);
    // For a file that the disk could not read, but may be able to read later: it counts as missing for one
    // second. After that, the next use loads it again.
    Platform::Coroutine LoadAgainLater(std::string rel);
    // Whether it is not known yet if the file can be played.
    bool IsPending(const std::string& rel) const { return !_clips.contains(rel) || _unread.contains(rel); }
    // Loads a file if necessary, and calls action(clip) when that is done. The clip is empty if the file is
    // missing or damaged.
    void WithClip(const std::string& rel, ClipAction action, bool isStreamed);
    Platform::Coroutine CallWhenLoaded(std::string rel, ClipAction action);

    // ---- Music

    const std::vector<Song>* SongsOfGroup() const;  // null if the music is off or the group is unknown
    std::string PathOf(const Song& song) const;
    void NextSong();
    // Chooses one of these songs, which are indices into the group, and remembers the choice in the
    // preferences.
    int NextFromDeck(std::vector<int> songs);
    void PlaySong(std::size_t index);

    // For an ambience whose table could not be read: lets a worker thread read the table after a second, and
    // then calls Ambience again. Does nothing if the table does not exist.
    Platform::Coroutine TryAmbienceAgain(std::string group, int request);
    Platform::Coroutine PlayAmbience(std::string rel, int request);

    // ---- Effects

    const Effect* FindEffect(const std::string& name) const;
    // Returns the path of a random file of the stage, or no value if the stage has none.
    static std::optional<std::string> RandomFile(const Effect& effect, const SoundTables::Stage& stage);
    void PlayEverywhere(const Clip& clip, float volume);
    Platform::Coroutine PlayStages(std::shared_ptr<Loop> loop);
    Platform::Coroutine FadeOut(Platform::Ref<Platform::SoundSource> source, float seconds);

    std::map<std::string, Clip> _clips;  // by path; empty for files that are missing or damaged
    std::set<std::string> _loading;      // the paths of all files that were requested
    std::set<std::string> _unread;       // files in _clips that only count as missing for the moment
    const std::shared_ptr<Tables> _tables = std::make_shared<Tables>();
    Platform::Ref<Platform::SoundSource> _music, _ambience, _everywhere;
    std::optional<std::string> _group;  // the chosen music group; no value if the music is off
    int _song = -1;                     // the index of the current song in its group, or -1
    int _repeatedSong = -1;             // the index of the song that PlayOne repeats, or -1
    bool _isSongDue = false;            // whether a song must start as soon as the tables are read
    bool _wasSongHeard = false;         // whether the current song has played at all
    int _ambienceRequest = 0;           // counts calls of Ambience; clips for an earlier call are not played
    std::vector<int> _played;           // the last songs, for SkipBack
    Platform::Ref<Platform::Listener> _listener;
};

}  // namespace Velmora::World

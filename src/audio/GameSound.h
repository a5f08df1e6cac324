// The game's sound: music by groups, each in an order of its own that goes on after a restart; ambience;
// effects by name, once or in stages on an object. For the main thread.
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

    // Made by the first call of anything that plays, which sets the listener's volume back to 1: a player's
    // own volume is to be set after it.
    static Platform::Ref<GameSound> Instance;
    static Platform::Ref<GameSound> Ensure();

    static float MusicVolume, FxVolume, EngineVolume, AmbienceVolume;
    static std::string NowTitle, NowSinger;  // of the song that was started last

    // ---- Music

    // Plays the songs of a group in shuffled order. The music of the start keeps playing at the same time
    // until you call BootMusic::End, which stops it, or create a scene object named "Bgm", which fades it
    // out.
    static void Music(const std::string& group);
    // One song over and over; one that the group lacks plays the group.
    static void PlayOne(const std::string& group, const std::string& file);
    static void StopMusic();
    static void SkipNext();
    static void SkipBack();
    static bool CanSkip();

    // A file of the group, over and over; none, or an unknown group, ends it.
    static void Ambience(const std::optional<std::string>& group);

    // ---- Effects

    static bool Has(const std::string& name);
    // Once, from a place in the world or from everywhere.
    static void Fx(const std::string& name, const std::optional<Platform::Vec3>& at, float volume);

    // Its stages one after the other, up to one that loops until the end.
    struct Loop {
        Platform::Ref<Platform::SoundSource> Src;
        Effect E;
        bool Ended = false;
        Platform::Ref<Platform::RunningCoroutine> Run;

        bool Playing() const { return Src && !Ended; }
        void SetVolume(float value);
        void SetPitch(float value);
    };
    // Starts an effect on an object. Returns null for an unknown name.
    static std::shared_ptr<Loop> Begin(const std::string& name,
                                       const Platform::Ref<Platform::SceneObject>& on, float volume);
    static void End(const std::shared_ptr<Loop>& loop);

    std::size_t ClipCount() const { return _clips.size(); }

    void Update() override;
    void LateUpdate() override;

  private:
    using Clip = Platform::Asset<Platform::SoundClip>;
    using WithClipAction = std::function<void(const Clip&)>;

    // Each read beside the first frames, or by the first that cannot wait.
    class Tables {
      public:
        void Read();  // all
        bool AreRead() const { return _areRead; }
        const auto& Fx() { return _fx.Get("sound/fx.json", SoundTables::Effects); }
        const auto& Bgm() { return _bgm.Get("sound/bgm.json", SoundTables::Music); }
        const auto& Bgn() { return _bgn.Get("sound/bgn.json", SoundTables::Ambience); }

      private:
        std::atomic<bool> _areRead = false;
        ReadOnce<SoundTables::Table<Effect>> _fx{"sound: "};
        ReadOnce<SoundTables::Table<std::vector<Song>>> _bgm{"sound: "};
        ReadOnce<SoundTables::Table<std::vector<std::string>>> _bgn{"sound: "};
    };

    void Load();
    void EnsureEar();

    // ---- Clips: none for a file that is missing or damaged, which is not tried again

    void StartLoading(const std::string& rel, bool stream);
    bool IsMissing(const std::string& rel);
    Platform::Coroutine LoadClip(std::string rel, Platform::Request<Platform::SoundClip> request,
                                 std::string path);
    void WithClip(const std::string& rel, WithClipAction then, bool stream);
    Platform::Coroutine Wait(std::string rel, WithClipAction then);

    const std::vector<Song>* Songs() const;  // of the chosen group
    std::string PathOf(const Song& song) const;
    void NextSong();
    int Shuffled(std::vector<int> songs);  // of these
    void PlaySong(std::size_t pick);

    const Effect* Find(const std::string& name) const;
    static std::optional<std::string> File(const Effect& effect, const SoundTables::Stage& stage);
    void OneShot(const Clip& clip, float volume);
    Platform::Coroutine Stages(std::shared_ptr<Loop> loop);
    Platform::Coroutine Fade(Platform::Ref<Platform::SoundSource> source, float time);

    std::map<std::string, Clip> _clips;
    std::set<std::string> _loading;
    const std::shared_ptr<Tables> _tables = std::make_shared<Tables>();
    Platform::Ref<Platform::SoundSource> _music, _ambience, _oneShot;
    std::optional<std::string> _group;  // none: the music has stopped
    int _song = -1, _fixed = -1;
    bool _isSongDue = false;  // as soon as its table is there
    bool _isHeard = false;    // the song, so far
    int _ambienceWish = 0;    // the last one; clips that come for an older one stay silent
    std::vector<int> _played;
    Platform::Ref<Platform::Listener> _ear;
};

}  // namespace Velmora::World

// The music during the start of the app. It is packaged with the app, because there may be no game data yet.
// The game can continue the song without a gap (Take), stop it (End), or make it fade out by creating a scene
// object named "Bgm". For the main thread.
#pragma once

#include <optional>
#include <string_view>

#include "platform/sound/Sound.h"

namespace Velmora::World {

class BootMusic : public Platform::Component {
  public:
    // The path of the boot music's song in the game data.
    static constexpr std::string_view Rel = "sound/bgm/main/mu_bgm_org_boot.ogg";

    // Starts the music, unless it has already ended in this process or the start word "-nobootmusic" is
    // given.
    static void Begin();

    struct Song {
        Platform::Asset<Platform::SoundClip> Clip;
        double Seconds;  // the position at which playback has to continue
    };
    // Hands the song over to the game: ends this music and returns what the game needs to continue it.
    // Nobody hears the change if the game immediately calls Play and SetPosition of a SoundSource.
    // Returns nothing if `rel` is the path of another song, or if this music has ended or is fading out.
    static std::optional<Song> Take(std::string_view rel);
    // Stops the music immediately. It does not start again in this process.
    static void End();

    void Update() override;

  private:
    Platform::Ref<Platform::SoundSource> _source;
    float _volume = 0;        // of the music
    float _masterVolume = 0;  // the last known value of its preference
    double _nextCheck = 0;    // when to look for the game's music again, as Time::Real()
    float _fadeSeconds = -1;  // how long the music has been fading out, or -1 if it is not fading
};

}  // namespace Velmora::World

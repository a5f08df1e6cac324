// Music from the first moment on, before the game has any data. The game takes the song over where it stands,
// or starts its own, and this one fades. For the main thread.
#pragma once

#include <optional>
#include <string_view>

#include "platform/sound/Sound.h"

namespace Velmora::World {

class BootMusic : public Platform::Component {
  public:
    // The song in the game data that the packaged clip is a copy of.
    static constexpr std::string_view Rel = "sound/bgm/main/mu_bgm_org_boot.ogg";

    static void Begin();

    struct Song {
        Platform::Asset<Platform::SoundClip> Clip;
        double Seconds;  // where it stands
    };
    // For whoever plays that song from now on; nothing when it is another one, or already fading.
    static std::optional<Song> Take(std::string_view rel);
    // For good.
    static void End();

    void Update() override;

  private:
    Platform::Ref<Platform::SoundSource> _source;
    float _volume = 0;
    double _check = 0;  // when to look for the game's music again
    float _fade = -1;   // seconds of it, below 0 before
};

}  // namespace Velmora::World

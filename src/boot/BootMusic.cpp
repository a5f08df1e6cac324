#include "boot/BootMusic.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Text.h"
#include "data/StartWords.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/device/Preferences.h"

namespace Velmora::World {

using namespace Platform;

static Ref<BootMusic> playing;
static bool isOver = false;

// The volume that the player has chosen for all sounds.
static float ChosenMasterVolume() {
    return std::clamp(Preferences::Float("set_master", 8) * 0.125f, 0.0f, 1.25f);
}

// The volume that the player has chosen for music, or 0 if music is off.
static float ChosenVolume() {
    return Preferences::Float("set_musOn", 1) > 0.5f ? Preferences::Float("set_mus", 7) / 10 : 0;
}

void BootMusic::Begin() {
    if (playing || isOver) return;
    isOver = StartWords::Has("-nobootmusic");
    if (isOver) return;
    const auto clip = Resources::Load<SoundClip>("bootmusic");
    if (!clip) {
        Log::Warning("boot music: the app has no bootmusic clip");
        isOver = true;
        return;
    }
    Listener::SetVolume(ChosenMasterVolume());
    if (!Listener::Find()) {
        const auto ear = SceneObject::Create("Ear");
        ear->SurviveLoads();
        ear->Add<Listener>();
    }
    const auto object = SceneObject::Create("BootMusic");
    object->SurviveLoads();
    const auto source = object->Add<SoundSource>();
    playing = object->Add<BootMusic>();
    playing->_source = source;
    playing->_volume = ChosenVolume();
    playing->_masterVolume = Listener::Volume();
    source->Clip = clip;
    source->Loops = true;
    source->Volume = playing->_volume;
    source->Play();
    Log::Info(fmt::format("boot music: '{}' {} s, volume {}, master {}", clip->Name,
                          Fixed(clip->Seconds(), 0), Fixed(playing->_volume, 2),
                          Fixed(Listener::Volume(), 2)));
}

std::optional<BootMusic::Song> BootMusic::Take(std::string_view rel) {
    if (!playing || playing->_fadeSeconds >= 0 || !EqualsIgnoreCase(rel, Rel)) return std::nullopt;
    const Song song{playing->_source->Clip, playing->_source->HandOver()};
    Log::Info(fmt::format("boot music: taken over by the game at {} s", Fixed(song.Seconds, 1)));
    End();
    return song;
}

void BootMusic::End() {
    isOver = true;
    if (!playing) return;
    playing->_source->Stop();  // Destroy alone would let it play until the end of the frame
    Destroy(playing->Object());
}

void BootMusic::Update() {
    if (_fadeSeconds >= 0) {
        _fadeSeconds += Time::UnscaledDelta();
        _source->Volume = std::clamp(1 - _fadeSeconds, 0.0f, 1.0f) * _volume;
        if (_fadeSeconds >= 1) End();
        return;
    }
    if (Time::Real() < _nextCheck) return;
    _nextCheck = Time::Real() + 0.5;
    // If the disk could not read the preferences at first, their values are only known now. Only set the
    // master volume if its preference has changed, because the game may have set another one in the meantime.
    _source->Volume = _volume = ChosenVolume();
    const float masterVolume = ChosenMasterVolume();
    if (masterVolume != _masterVolume) Listener::SetVolume(masterVolume);
    _masterVolume = masterVolume;
    if (!SceneObject::Find("Bgm")) return;
    _fadeSeconds = 0;
    Log::Info("boot music: the game's music is on - fading out");
}

}  // namespace Velmora::World

// Sound: clips, sources that play them, the listener, and the mixer. Speaker.h plays the result on the
// loudspeaker.
//
//     auto horn = car->Add<SoundSource>();
//     horn->Clip = Resources::Load<SoundClip>("horn");
//     horn->Play();
//
// Main thread only, except Sound::Render.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/scene/SceneObject.h"
#include "platform/sound/SoundFile.h"

namespace Velmora::Platform {

// A sound or a piece of music.
class SoundClip : public AssetThing {
  public:
    SoundClip(std::string name, std::shared_ptr<const SoundData> data)
        : Name(std::move(name)), _data(std::move(data)) {}
    static Asset<SoundClip> FromPackage(const std::string& name, std::span<const std::uint8_t> file);

    std::string Name;
    double Seconds() const;
    const std::shared_ptr<const SoundData>& Data() const { return _data; }

  private:
    void FreeData() override { _data.reset(); }
    std::shared_ptr<const SoundData> _data;
};

// Plays clips. All of them stop when the component is disabled or its object becomes inactive; call Play()
// again after that. Changes of the fields are heard from this frame on, but a new Clip only after the next
// Play() or PlayNext().
class SoundSource final : public Component {
  public:
    Asset<SoundClip> Clip;
    bool Loops = false;
    float Volume = 1;
    float Pitch = 1;               // 2 plays twice as fast and one octave higher
    bool IsInSpace = false;        // distance and direction from the listener change the volume
    bool IgnoresListener = false;  // Listener::SetVolume does not change the volume

    SoundSource() = default;
    SoundSource(const SoundSource& other);

    void Play();  // starts at the beginning of the clip
    // Lets the clip that is playing end, and continues with Clip without a gap. If none is playing, starts
    // immediately. Several clips can wait for their turn. Loops then counts only for the last one.
    void PlayNext();
    void Stop();
    bool IsPlaying() const;
    // The position in the clip that is playing, in seconds. If none is playing, it is 0 and cannot be
    // changed.
    double Position() const;
    void SetPosition(double seconds);
    // Stops, and returns the position, where another source can continue the clip with Play and SetPosition.
    // If it does that immediately, nobody hears the change, because the sound thread waits a few milliseconds
    // for it.
    double HandOver();

    // Plays a clip in addition to Clip. Stop, IsPlaying and Position ignore it.
    void PlayOnce(const Asset<SoundClip>& clip, float volume = 1);
    // Plays a clip at a position in space, with an object that is created for it and destroyed at the end.
    static void PlayOnceAt(const Vec3& position, const Asset<SoundClip>& clip, float volume = 1);

    // A function that can change the sound of Clip before it is mixed. It runs on the sound thread, and gets
    // the samples of both channels alternately. After Stop has returned, it is not running and will not be
    // called until the next Play; after another SetFilter has returned, it will never be called again. A
    // filter that remembers samples should hand them over to its successor. Otherwise, each change is heard.
    using Filter = std::function<void(std::span<float> samples, int channels)>;
    void SetFilter(Filter filter);

    void OnDisabled() override;
    void LateUpdate() override;
    static constexpr int LateOrder = 1'000'000;  // after all components that may still move the object

  private:
    struct Voice;
    struct Mixer;
    friend class Sound;
    friend class Listener;
    void StartVoice(std::shared_ptr<Voice> voice);  // replaces the one that is playing
    void UpdateVoices();  // hands volume, pitch and so on to the mixer, and removes voices that have ended

    std::shared_ptr<Voice> _voice;                    // plays Clip
    std::vector<std::shared_ptr<Voice>> _onceVoices;  // play the clips given to PlayOnce
    std::shared_ptr<const Filter> _filter;
    bool _destroysObjectAtEnd = false;
};

// The ear of the player, for sources with IsInSpace. If there are several, the one that was enabled first
// counts.
class Listener final : public Component {
  public:
    static Ref<Listener> Find();  // the listener that counts, or an empty reference
    // These functions set the volume of all sounds and pause them. They work without a listener in the scene,
    // too.
    static float Volume();
    static void SetVolume(float volume);
    static bool IsPaused();
    static void SetPaused(bool paused);

    void OnEnabled() override;
    void OnDisabled() override;
};

class Sound {
  public:
    // The format in which sounds are mixed: that of the loudspeaker with which the app has started, or these
    // values if it had none. The code that opens the loudspeaker sets it before any sound plays.
    struct Device {
        int Rate = 48000;         // sample frames (one sample for each channel) in a second
        int BufferLength = 1024;  // sample frames
        int Buffers = 2;
    };
    static Device Output;

    // Mixes the next samples of all sounds, for the left and the right channel alternately. All sounds pause
    // while the app is in the background. One thread at a time may call this, usually the sound thread.
    static void Render(std::span<float> samples);
};

}  // namespace Velmora::Platform

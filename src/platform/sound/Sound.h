// Sound: clips, the sources that play them, and the listener. All is mixed here; whoever has a loudspeaker
// fetches the mix (Speaker.h), and so does a test.
//
//     auto horn = car->Add<SoundSource>();
//     horn->Clip = Resources::Load<SoundClip>("horn");
//     horn->Play();
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/scene/SceneObject.h"
#include "platform/sound/SoundFile.h"

namespace Velmora::Platform {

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

// Plays a clip while it is on; one that is off, or whose object is inactive, keeps silent. What is set here
// is heard from this frame on, the clip with the next Play.
class SoundSource final : public Component {
  public:
    Asset<SoundClip> Clip;
    bool Loops = false;
    float Volume = 1;
    float Pitch = 1;               // 2 is an octave higher, and twice as fast
    bool IsInSpace = false;        // heard from where its object is
    bool IgnoresListener = false;  // and the volume set there

    SoundSource() = default;
    SoundSource(const SoundSource& other);

    void Play();  // from the start
    void Stop();
    bool IsPlaying() const;  // until the end of a clip that does not loop
    // In seconds, of what is playing.
    double Position() const;
    void SetPosition(double seconds);

    // Once and beside all else that it plays; IsPlaying does not tell about it.
    void PlayOnce(const Asset<SoundClip>& clip, float volume = 1);
    static void PlayOnceAt(const Vec3& place, const Asset<SoundClip>& clip, float volume = 1);

    // Gets the sound of the clip, on the sound thread, and may overwrite it: the samples of all channels side
    // by side. It no longer runs when Stop or a new SetFilter has returned, nor once its object is released.
    using Filter = std::function<void(std::span<float> samples, int channels)>;
    void SetFilter(Filter filter);

    void OnDisabled() override;
    void LateUpdate() override;
    static constexpr int LateOrder = 1'000'000;  // after all that may still move it

  private:
    struct Voice;
    struct Mixer;
    friend class Sound;
    friend class Listener;
    void Begin(std::shared_ptr<const SoundData> data, std::int64_t frame);
    void Refresh();

    std::shared_ptr<Voice> _voice;  // plays Clip
    std::vector<std::shared_ptr<Voice>> _once;
    std::shared_ptr<const Filter> _filter;
    bool _goesWithSound = false;  // with its object
};

// Where sound in space is heard from: at the first one that is on.
class Listener final : public Component {
  public:
    static Ref<Listener> Find();
    static float Volume();  // 0 to 1.25
    static void SetVolume(float volume);
    static bool IsPaused();
    static void SetPaused(bool paused);

    void OnEnabled() override;
    void OnDisabled() override;
};

class Sound {
  public:
    // What plays the mix; whoever opens it says so here, before anything plays.
    struct Device {
        int Rate = 48000;
        int BufferLength = 1024;  // frames
        int Buffers = 2;
    };
    static Device Output;

    // The next stretch of the mix, left and right side by side. From any one thread.
    static void Render(std::span<float> samples);
};

}  // namespace Velmora::Platform

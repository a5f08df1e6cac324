// Plays the mix of all sounds (Sound::Render) on the device's loudspeaker, as long as this object exists. A
// phone can take the loudspeaker away at any time, or stop it without a report, for example for a call. Until
// it plays again, the sounds are still mixed at the same speed, because the game waits for the end of some of
// them, and the others must not all be heard at once after the call.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>
#include <span>
#include <thread>

#include "platform/sound/JumpHider.h"

struct SDL_AudioDeviceEvent;

namespace Velmora::Platform {

class Speaker {
  public:
    // Opens the loudspeaker. If that fails, tries again later, on another thread: when the player returns to
    // the app, when a device is connected, and after pauses that get longer and longer. In the background, it
    // opens nothing.
    Speaker();
    ~Speaker();
    Speaker(const Speaker&) = delete;
    Speaker& operator=(const Speaker&) = delete;

    // Replaces the loudspeaker if it was taken away, and looks for one if a device was connected. Returns
    // immediately. The window calls this function for SDL's events.
    void HandleEvent(const SDL_AudioDeviceEvent& event);

  private:
    std::uint32_t Open(bool isFirst);  // returns SDL's number of the device, or 0 if none can be opened
    void PlayOn(std::uint32_t device);
    void MixHeard(std::span<float> samples);           // mixes what the loudspeaker plays next
    void MixUnheard(const std::stop_token& stop);      // runs on _unheard
    void ReplaceDevices(const std::stop_token& stop);  // runs on _replacing

    std::atomic<std::uint32_t> _device = 0;  // SDL's number, or 0 if there is none
    bool _hasSdl = false;                    // whether SDL's sound system has been started

    using Clock = std::chrono::steady_clock;
    // Locked by the thread that mixes sounds. Protects the next three fields.
    std::mutex _mixing;
    // When the loudspeaker last got samples or was opened, or when the player last returned to the app.
    Clock::time_point _lastHeard;
    StereoFrame _lastFrame{};  // the last sample frame that it got
    // Whether the next samples do not continue _lastFrame, so that the sound must change to them gradually.
    bool _mustFade = false;

    std::mutex _mutex;      // protects the next two fields
    bool _isLost = false;   // the device was taken away
    bool _mustTry = false;  // there may be a device again
    std::condition_variable_any _changed;

    int _returnHandler = 0;
    std::jthread _unheard;    // mixes the sounds while no loudspeaker plays them
    std::jthread _replacing;  // both threads must be the last fields, because they use the others
};

}  // namespace Velmora::Platform

#include "platform/sound/Speaker.h"

#include <SDL.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

#include "base/Log.h"
#include "base/WorkerPool.h"
#include "platform/device/App.h"
#include "platform/sound/Sound.h"

namespace Velmora::Platform {

Speaker::Speaker() {
    const auto device = Open(true);
    if (device)
        PlayOn(device);
    else
        Log::Warning(std::string("no sound: ") + SDL_GetError());
    _returnHandler = App::BackgroundChanged.Add([this](bool isInBackground) {
        if (isInBackground) return;
        {
            // Give the phone a moment to start the loudspeaker again, before the sounds go on unheard.
            const std::scoped_lock lock(_mixing);
            _lastHeard = Clock::now();
        }
        const std::scoped_lock lock(_mutex);
        _mustTry = true;
        _changed.notify_all();
    });
    _unheard = StartThread("Unheard sound", [this](const std::stop_token& stop) { MixUnheard(stop); });
    _replacing = StartThread("Speaker", [this](const std::stop_token& stop) { ReplaceDevices(stop); });
}

Speaker::~Speaker() {
    App::BackgroundChanged.Remove(_returnHandler);
    _replacing = {};
    _unheard = {};
    if (_device) SDL_CloseAudioDevice(_device);
    if (_hasSdl) SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

std::uint32_t Speaker::Open(bool isFirst) {
    _hasSdl = _hasSdl || SDL_InitSubSystem(SDL_INIT_AUDIO) == 0;
    if (!_hasSdl) return 0;
    SDL_AudioSpec wanted{};
    wanted.freq = Sound::Output.Rate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = 2;
    wanted.samples = static_cast<Uint16>(Sound::Output.BufferLength);
    wanted.userdata = this;
    wanted.callback = [](void* speaker, Uint8* bytes, int count) {
        static_cast<Speaker*>(speaker)->MixHeard(
            {reinterpret_cast<float*>(bytes), static_cast<std::size_t>(count) / sizeof(float)});
    };
    // The first device chooses the format. After that, sounds rely on it, so SDL converts it for later
    // devices.
    SDL_AudioSpec given{};
    // Otherwise, an iPhone would play the sounds even if it is muted, and lower the player's own music. The
    // hint must be gone when a game logic opens the microphone, because it would forbid that.
    SDL_SetHint(SDL_HINT_AUDIO_CATEGORY, "AVAudioSessionCategoryAmbient");
    const auto device =
        SDL_OpenAudioDevice(nullptr, 0, &wanted, &given,
                            isFirst ? SDL_AUDIO_ALLOW_FREQUENCY_CHANGE | SDL_AUDIO_ALLOW_SAMPLES_CHANGE : 0);
    SDL_ResetHint(SDL_HINT_AUDIO_CATEGORY);
    if (device && isFirst) Sound::Output = {given.freq, given.samples, 2};
    return device;
}

void Speaker::PlayOn(std::uint32_t device) {
    {
        const std::scoped_lock lock(_mixing);
        _lastHeard = Clock::now();
        _lastFrame = {};
        _mustFade = true;
    }
    _device = device;
    SDL_PauseAudioDevice(device, 0);
}

void Speaker::MixHeard(std::span<float> samples) {
    const std::scoped_lock lock(_mixing);
    Sound::Render(samples);
    if (std::exchange(_mustFade, false))
        for (std::size_t i = 0; i < samples.size(); ++i) {
            const float part = static_cast<float>(i) / static_cast<float>(samples.size());
            samples[i] = std::lerp(_lastFrame[i % 2], samples[i], part);
        }
    std::ranges::copy(samples.last(2), _lastFrame.begin());
    _lastHeard = Clock::now();
}

void Speaker::MixUnheard(const std::stop_token& stop) {
    // A loudspeaker that has not asked for samples for so long is not playing.
    constexpr std::chrono::milliseconds longestPause(500);
    std::vector<float> samples(2 * static_cast<std::size_t>(Sound::Output.BufferLength));
    const auto duration = std::chrono::duration_cast<Clock::duration>(
        std::chrono::duration<double>(static_cast<double>(Sound::Output.BufferLength) / Sound::Output.Rate));
    auto next = Clock::now();
    const auto timeLeft = [&next] {
        return std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now());
    };
    while (SleepUnlessStopped(stop, timeLeft())) {
        {
            // All sounds pause in the background, so let the phone rest.
            std::unique_lock lock(_mutex);
            if (!_changed.wait(lock, stop, [] { return !App::IsInBackground; })) return;
        }
        const std::scoped_lock lock(_mixing);
        const auto now = Clock::now();
        if (now < _lastHeard + longestPause) {
            next = _lastHeard + longestPause;
            continue;
        }
        Sound::Render(samples);
        _mustFade = true;
        next = std::max(next + duration, now);
    }
}

void Speaker::HandleEvent(const SDL_AudioDeviceEvent& event) {
    if (event.iscapture) return;
    // SDL reports the number 0 for a removed device that was not opened by its name. If our sound was playing
    // on it, and SDL cannot continue on another one, an event with our number follows.
    const std::uint32_t ours = _device;
    const bool mayBeOurs = event.which != 0 && (!ours || event.which == ours);
    const std::scoped_lock lock(_mutex);
    if (event.type == SDL_AUDIODEVICEREMOVED && mayBeOurs)
        _isLost = true;
    else
        _mustTry = true;
    _changed.notify_all();
}

void Speaker::ReplaceDevices(const std::stop_token& stop) {
    constexpr std::chrono::seconds shortestPause(4);
    auto pause = shortestPause;
    const auto hasReason = [this] { return !App::IsInBackground && (_isLost || (!_device && _mustTry)); };
    for (;;) {
        std::unique_lock lock(_mutex);
        const bool wasAsked = _device || App::IsInBackground
                                  ? _changed.wait(lock, stop, hasReason)
                                  : _changed.wait_for(lock, stop, pause, hasReason);
        lock.unlock();
        if (stop.stop_requested()) return;
        if (!wasAsked) pause *= 2;
        // Without any device, each attempt would only print errors on the terminal.
        if (!wasAsked && _hasSdl && SDL_GetNumAudioDevices(0) == 0) continue;

        const bool hadDevice = _device != 0;
        if (hadDevice) {
            SDL_CloseAudioDevice(_device);
            _device = 0;
        }
        // Wait a moment, because several events may report the same change.
        if (!SleepUnlessStopped(stop, std::chrono::milliseconds(100))) return;
        if (App::IsInBackground) continue;  // the return to the app starts a new attempt
        lock.lock();
        _isLost = _mustTry = false;
        lock.unlock();
        if (const auto device = Open(false)) {
            PlayOn(device);
            pause = shortestPause;
        } else if (hadDevice) {
            Log::Warning(std::string("no sound: ") + SDL_GetError());
        }
    }
}

}  // namespace Velmora::Platform

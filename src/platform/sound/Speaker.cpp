#include "platform/sound/Speaker.h"

#include <SDL.h>

#include "base/Log.h"
#include "platform/sound/Sound.h"

namespace Velmora::Platform {

namespace {

std::uint32_t Open() {
    SDL_AudioSpec wanted{};
    wanted.freq = Sound::Output.Rate;
    wanted.format = AUDIO_F32SYS;
    wanted.channels = 2;
    wanted.samples = static_cast<Uint16>(Sound::Output.BufferLength);
    wanted.callback = [](void*, Uint8* bytes, int count) {
        Sound::Render({reinterpret_cast<float*>(bytes), static_cast<std::size_t>(count) / sizeof(float)});
    };
    SDL_AudioSpec given{};
    const auto device = SDL_OpenAudioDevice(
        nullptr, 0, &wanted, &given, SDL_AUDIO_ALLOW_FREQUENCY_CHANGE | SDL_AUDIO_ALLOW_SAMPLES_CHANGE);
    if (device) Sound::Output = {given.freq, given.samples, 2};
    return device;
}

}  // namespace

Speaker::Speaker() {
    if (SDL_InitSubSystem(SDL_INIT_AUDIO) == 0) _device = Open();
    if (!_device) {
        Log::Warning(std::string("no sound: ") + SDL_GetError());
        SDL_AudioQuit();
        if (SDL_AudioInit("dummy") == 0) _device = Open();
    }
    SDL_PauseAudioDevice(_device, 0);
}

Speaker::~Speaker() {
    SDL_CloseAudioDevice(_device);
    SDL_QuitSubSystem(SDL_INIT_AUDIO);
}

}  // namespace Velmora::Platform

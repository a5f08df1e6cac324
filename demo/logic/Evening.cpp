/*
 * Writes the game's progress and failures to the log, and works out from the start words, the
 * clock and the input whether a person is playing.
 */
#include "Evening.h"

#include <cstdlib>

#include "base/Files.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "data/GameData.h"
#include "data/StartWords.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "platform/device/Screen.h"

namespace Velmora::Main {

using World::StartWords;

// Set when the module's statics are initialised, so the time limit also covers the login and
// loading.
static const double loadedAt = Platform::Time::Real();

void Tell(std::string_view step) { Log::Info("game: " + std::string(step)); }
void Report(std::string_view line) { Log::Info("drive: " + std::string(line)); }

void Fail(std::string_view why) {
    Log::Error("game: " + std::string(why));
    // This only sets a flag, so the caller runs on and has to return by itself.
    Platform::App::IsQuitting = true;
}

void TakePicture(const std::string& name) {
    if (const char* folder = std::getenv("VELMORA_PICTURES"))
        Platform::Screen::Capture(Files::Join(folder, name + ".png"));
}

bool IsUnattended() {
    static const bool is = StartWords::Has("-unattended");
    return is;
}

bool IsPlayedOut() {
    // Without a readable number there is no time limit, and the result stays false.
    const auto seconds = ToNumber<double>(StartWords::After("-unattended").value_or(""));
    return seconds && Platform::Time::Real() - loadedAt >= *seconds;
}

static bool IsTouched() {
    using Platform::Input;
    for (int key = 0; key < 256; ++key)
        if (Input::IsDown(key)) return true;
    return Input::IsTapped() || !Input::Touches().empty();
}

bool PlaysByItself() {
    constexpr double patience = 10;
    // The ten seconds begin at the first call. Input counts only if a call sees it, so call this
    // often.
    static double lastTouch = Platform::Time::Unscaled();
    if (IsTouched()) lastTouch = Platform::Time::Unscaled();
    return IsUnattended() || Platform::Time::Unscaled() - lastTouch > patience;
}

}  // namespace Velmora::Main

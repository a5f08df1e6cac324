#include "Unattended.h"

#include "base/Numbers.h"
#include "data/StartWords.h"
#include "platform/core/Time.h"
#include "platform/device/Input.h"

namespace Velmora::Main {

using namespace Platform;
using World::StartWords;

// The app counts the seconds of "-unattended" from the moment at which it loads this module.
static const double loadedAt = Time::Real();

bool IsUnattended() { return StartWords::Has("-unattended"); }

bool IsUnattendedTimeOver() {
    const auto seconds = ToNumber<double>(StartWords::After("-unattended").value_or(""));
    return seconds && Time::Real() - loadedAt >= *seconds;
}

static bool HasInput() {
    constexpr int keyCount = 256;
    for (int key = 0; key < keyCount; ++key)
        if (Input::IsDown(key)) return true;
    return Input::IsTapped() || !Input::Touches().empty();
}

bool IsPlayerAway() {
    constexpr float longestPause = 10;  // seconds without input
    static float pause = 0;
    pause = HasInput() ? 0 : pause + Time::UnscaledDelta();
    return IsUnattended() || pause > longestPause;
}

}  // namespace Velmora::Main

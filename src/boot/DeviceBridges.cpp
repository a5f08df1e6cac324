/*
 * Simulates a keyboard in static arrays: TestSet records key changes, IsDown reads them, and Poll
 * refreshes State. Poll and IsDown both ask Available, whose answer is fixed at its first call.
 */
#include "boot/DeviceBridges.h"

#include "base/Log.h"
#include "data/StartWords.h"
#include "platform/core/Time.h"

namespace Velmora::World {

// Reads the start words only at the first call.
bool IosKeys::Available() {
    static const bool hasTestKeyboard = [] {
        if (!StartWords::Has("-ioskbtest")) return false;
        State[0] = State[2] = 1;
        Log::Info("IosKeys: test keyboard (-ioskbtest)");
        return true;
    }();
    return hasTestKeyboard;
}

bool IosKeys::Connected() {
    Poll();
    return State[1] == 1;
}

void IosKeys::Poll() {
    // The largest possible value stands for "not polled yet", so that a first call in frame 0
    // still polls.
    static std::uint64_t lastPoll = ~std::uint64_t{0};
    if (lastPoll == Platform::Time::FrameNumber()) return;
    lastPoll = Platform::Time::FrameNumber();
    State[3] = static_cast<std::int32_t>(lastPoll);
    State[1] = Available();
    State[4] += Available();
}

bool IosKeys::IsDown(int hid) {
    return hid > 0 && hid < Size && Available() && Held[static_cast<std::size_t>(hid)] == 1;
}

void IosKeys::TestSet(int hid, bool down) {
    if (hid <= 0 || hid >= Size) return;
    const auto key = static_cast<std::size_t>(hid);
    // Repeating a key's current state counts nothing: two presses in a row add 1 to Downs.
    if (Held[key] == down) return;
    Held[key] = down;
    ++(down ? Downs : Ups)[key];
}

}  // namespace Velmora::World

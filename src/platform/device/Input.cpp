#include "platform/device/Input.h"

#include <algorithm>
#include <bitset>
#include <utility>

#include "platform/device/Screen.h"

namespace Velmora::Platform {

namespace {

struct State {
    Input::Pointer Pointer;
    std::vector<Input::Touch> Touches;
    std::bitset<256> Keys, KeysWentDown;
    std::string Typed;
    bool IsTapped = false;
    bool IsTyping = false;  // hides the keys that write a character
};

State current;  // the state that the game sees in this frame
State next;     // the state for the next frame, with the events that were reported so far

bool IsKey(int key) { return key >= 0 && key < 256; }

// Whether the key writes a character on some keyboard, erases one, or changes what other keys write.
bool IsForWriting(int key) {
    constexpr std::pair<int, int> ranges[] = {
        {4, 39},     // letters and digits
        {42, 42},    // backspace
        {44, 57},    // space, punctuation and caps lock
        {84, 87},    // the numeric keypad, up to its enter key
        {89, 100},   // the rest of it, and the key beside the left shift key on European keyboards
        {103, 103},  // = on the numeric keypad
        {133, 152},  // keys of Brazilian and Asian keyboards
        {224, 231},  // Ctrl, Shift, Alt and AltGr
    };
    return std::ranges::any_of(
        ranges, [key](const auto& range) { return key >= range.first && key <= range.second; });
}

// Returns whether the game may see the key, and it is in the set.
bool Has(const std::bitset<256>& keys, int key) {
    return IsKey(key) && keys[static_cast<std::size_t>(key)] && !(current.IsTyping && IsForWriting(key));
}

// ---- Fingers

struct FingerEvent {
    enum class Kind { Press, Move, Release } What;
    int Finger;
    Vec2 Position;
};
// Events that belong to a later frame than `next`, because their finger has already been lifted in that one,
// and all presses that were reported after them.
std::vector<FingerEvent> waiting;

// If the frames are slow, the player can tap faster than the game handles the taps. So only the last few taps
// of a finger wait. By the time of the older ones, the screen would show something else.
void ForgetOldTaps(int finger) {
    constexpr std::ptrdiff_t mostWaiting = 4;
    const auto isPress = [finger](const FingerEvent& event) {
        return event.Finger == finger && event.What == FingerEvent::Kind::Press;
    };
    if (std::ranges::count_if(waiting, isPress) <= mostWaiting) return;
    const auto oldest = std::ranges::find_if(waiting, isPress);
    const auto second = std::find_if(oldest + 1, waiting.end(), isPress);
    const auto isOfFinger = [finger](const FingerEvent& event) { return event.Finger == finger; };
    waiting.erase(std::remove_if(oldest, second, isOfFinger), second);
}

Input::Touch* Find(int finger) {
    const auto found = std::ranges::find(next.Touches, finger, &Input::Touch::Finger);
    return found == next.Touches.end() ? nullptr : &*found;
}

void Cancel(Input::Touch& touch) {
    if (!touch.IsDown && !touch.WentUp) return;
    touch.WentUp = touch.IsCancelled = true;
    touch.IsDown = false;
}

void Apply(const FingerEvent& event, Input::Touch& touch) {
    if (event.What == FingerEvent::Kind::Press) {
        touch = {.Finger = event.Finger,
                 .Position = event.Position,
                 .IsDown = true,
                 .WentDown = true,
                 .DownPosition = event.Position};
        return;
    }
    touch.Movement = touch.Movement + event.Position - touch.Position;
    touch.Position = event.Position;
    if (event.What == FingerEvent::Kind::Move) return;
    touch.WentUp |= touch.IsDown;
    touch.IsDown = false;
}

// If the size of the screen has changed, converts all positions to the new size. Each finger then stays on
// the same part of the image.
void FollowScreenSize() {
    static PixelSize last = Screen::Size();
    const PixelSize size = Screen::Size();
    if (size == last) return;
    const Vec2 scale{static_cast<float>(size.Width) / static_cast<float>(last.Width),
                     static_cast<float>(size.Height) / static_cast<float>(last.Height)};
    last = size;
    const auto convert = [scale](Input::Touch& touch) {
        for (Vec2* position : {&touch.Position, &touch.DownPosition, &touch.Movement})
            *position = *position * scale;
    };
    std::ranges::for_each(next.Touches, convert);
    convert(next.Pointer);
    for (FingerEvent& event : waiting) event.Position = event.Position * scale;
}

void Report(const FingerEvent& event) {
    const bool isPress = event.What == FingerEvent::Kind::Press;
    Input::Touch* touch = Find(event.Finger);
    // A press also waits for those of other fingers, so that all presses keep their order.
    bool mustWait =
        isPress ? !waiting.empty() : std::ranges::count(waiting, event.Finger, &FingerEvent::Finger) > 0;
    if (isPress && !mustWait && touch && touch->IsDown) {
        // The end of the finger's last touch was never reported.
        Cancel(*touch);
        if (event.Finger == 0) Cancel(next.Pointer);
    }
    mustWait |= touch && touch->WentUp;
    if (mustWait) {
        waiting.push_back(event);
        ForgetOldTaps(event.Finger);
        return;
    }
    if (isPress && !touch) touch = &next.Touches.emplace_back();
    if (touch) Apply(event, *touch);
    if (event.Finger == 0) Apply(event, next.Pointer);
    next.IsTapped |= isPress;
}

}  // namespace

bool Input::IsTapped() { return current.IsTapped; }
bool Input::IsDown(int key) { return Has(current.Keys, key); }
bool Input::WentDown(int key) { return Has(current.KeysWentDown, key); }
const std::vector<Input::Touch>& Input::Touches() { return current.Touches; }
const Input::Pointer& Input::CurrentPointer() { return current.Pointer; }
const std::string& Input::Typed() { return current.Typed; }

void Input::Press(Vec2 position, int finger) {
    FollowScreenSize();
    Report({FingerEvent::Kind::Press, finger, position});
}

void Input::Move(Vec2 position, int finger) {
    FollowScreenSize();
    Report({FingerEvent::Kind::Move, finger, position});
}

void Input::Release(Vec2 position, int finger) {
    FollowScreenSize();
    Report({FingerEvent::Kind::Release, finger, position});
}

void Input::CancelTouches() {
    // Also cancels touches that have ended since the last frame, because some phones report the end of a
    // touch when they take the screen away from the app.
    std::ranges::for_each(next.Touches, Cancel);
    Cancel(next.Pointer);
    waiting.clear();
}

void Input::Scroll(float steps) { next.Pointer.Scroll += steps; }

void Input::Type(std::string_view text) {
    next.IsTapped = true;
    next.Typed += text;
}

void Input::PressKey(int key) {
    next.IsTapped = true;
    if (!IsKey(key)) return;
    const auto index = static_cast<std::size_t>(key);
    next.KeysWentDown[index] = next.KeysWentDown[index] || !next.Keys[index];
    next.Keys[index] = true;
}

void Input::ReleaseKey(int key) {
    if (IsKey(key)) next.Keys[static_cast<std::size_t>(key)] = false;
}

void Input::ReleaseKeys() { next.Keys.reset(); }

void Input::SetTyping(bool isTyping) {
    // If the player has stopped typing in this frame, it still contains the keys of the last letters.
    current.IsTyping |= isTyping;
    next.IsTyping = isTyping;
}

void Input::NextFrame() {
    FollowScreenSize();
    current = next;
    next.IsTapped = false;
    next.KeysWentDown.reset();
    next.Typed.clear();
    next.Pointer.Scroll = 0;
    std::erase_if(next.Touches, [](const Touch& touch) { return !touch.IsDown; });
    const auto beginFrame = [](Touch& touch) {
        touch.WentDown = touch.WentUp = touch.IsCancelled = false;
        touch.Movement = {};
    };
    std::ranges::for_each(next.Touches, beginFrame);
    beginFrame(next.Pointer);
    for (const FingerEvent& event : std::exchange(waiting, {})) Report(event);
}

}  // namespace Velmora::Platform

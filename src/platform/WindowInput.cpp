#include "platform/WindowInput.h"

#include <SDL.h>

#include <algorithm>
#include <string_view>

#include "platform/device/Input.h"
#include "platform/device/Screen.h"

namespace Velmora::Platform {

// Converts a position in the window, whose y points down, to pixels of the image that the app draws.
static Vec2 MousePosition(SDL_Window* window, int x, int y) {
    int width = 1, height = 1;
    SDL_GetWindowSize(window, &width, &height);
    const PixelSize size = Screen::Size();
    return {(static_cast<float>(x) + 0.5f) * static_cast<float>(size.Width) / static_cast<float>(width),
            static_cast<float>(size.Height) - (static_cast<float>(y) + 0.5f) *
                                                  static_cast<float>(size.Height) /
                                                  static_cast<float>(height)};
}

// Returns the position of a finger in pixels of the image that the app draws. SDL reports 0 for a finger on
// the first column or row of pixels, and 1 for one on the last.
static Vec2 FingerPosition(const SDL_TouchFingerEvent& finger) {
    const PixelSize size = Screen::Size();
    return {finger.x * static_cast<float>(size.Width - 1) + 0.5f,
            (1 - finger.y) * static_cast<float>(size.Height - 1) + 0.5f};
}

// Returns the code that Input uses for a key.
static int KeyOf(const SDL_KeyboardEvent& event) {
    switch (const SDL_Scancode code = event.keysym.scancode) {
        case SDL_SCANCODE_AC_BACK: return Key::Escape;
        case SDL_SCANCODE_KP_ENTER: return Key::Return;
        default: return code;
    }
}

std::optional<int> WindowInput::FingerNumber(std::int64_t id) const {
    const auto entry = std::ranges::find(_fingers, std::optional(id));
    if (entry == _fingers.end()) return {};
    return static_cast<int>(entry - _fingers.begin());
}

int WindowInput::AddFinger(std::int64_t id) {
    if (const auto number = FingerNumber(id)) return *number;
    auto entry = std::ranges::find(_fingers, std::optional<std::int64_t>());
    if (entry == _fingers.end()) entry = _fingers.emplace(entry);
    *entry = id;
    return static_cast<int>(entry - _fingers.begin());
}

void WindowInput::ReleaseFinger(std::int64_t id, Vec2 position) {
    const auto number = FingerNumber(id);
    if (!number) return;
    Input::Release(position, *number);
    _fingers[static_cast<std::size_t>(*number)].reset();
}

void WindowInput::HandleEvent(const SDL_Event& event, SDL_Window* window) {
    switch (event.type) {
        case SDL_MOUSEMOTION: {
            // Without a button, the mouse moves the pointer, unless a finger on the screen does.
            const bool isFree = _fingers.empty() || !_fingers.front();
            const auto number = FingerNumber(MouseId);
            if (number || isFree)
                Input::Move(MousePosition(window, event.motion.x, event.motion.y), number.value_or(0));
            break;
        }
        case SDL_MOUSEBUTTONDOWN:
            if (event.button.button == SDL_BUTTON_LEFT)
                Input::Press(MousePosition(window, event.button.x, event.button.y), AddFinger(MouseId));
            break;
        case SDL_MOUSEBUTTONUP:
            if (event.button.button == SDL_BUTTON_LEFT)
                ReleaseFinger(MouseId, MousePosition(window, event.button.x, event.button.y));
            break;
        case SDL_MOUSEWHEEL: Input::Scroll(event.wheel.preciseY); break;
        case SDL_FINGERDOWN:
            Input::Press(FingerPosition(event.tfinger), AddFinger(event.tfinger.fingerId));
            break;
        case SDL_FINGERMOTION:
            if (const auto number = FingerNumber(event.tfinger.fingerId))
                Input::Move(FingerPosition(event.tfinger), *number);
            break;
        case SDL_FINGERUP: ReleaseFinger(event.tfinger.fingerId, FingerPosition(event.tfinger)); break;
        case SDL_TEXTINPUT: Input::Type(event.text.text); break;
        case SDL_KEYDOWN: {
            const SDL_Keycode key = event.key.keysym.sym;
            const bool isReturn = key == SDLK_RETURN || key == SDLK_KP_ENTER;
            const std::string_view typed = key == SDLK_BACKSPACE ? "\b" : isReturn ? "\n" : "";
            if (!event.key.repeat) Input::PressKey(KeyOf(event.key));
            if (!typed.empty()) Input::Type(typed);
            break;
        }
        case SDL_KEYUP: Input::ReleaseKey(KeyOf(event.key)); break;
        case SDL_WINDOWEVENT:
            if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) Input::ReleaseKeys();
            break;
        case SDL_APP_WILLENTERBACKGROUND:
            _fingers.clear();  // the phone may never report that they were lifted
            break;
        default: break;
    }
}

}  // namespace Velmora::Platform

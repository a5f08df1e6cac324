// Translates SDL's events about fingers, the mouse and the keyboard for Input.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "platform/core/Math.h"

struct SDL_Window;
union SDL_Event;

namespace Velmora::Platform {

class WindowInput {
  public:
    // Reports to Input what the player does in the window. Call this for all of SDL's events, not only for
    // input: WindowInput forgets the fingers when the player leaves the app, and releases the keys when the
    // window loses the focus.
    void HandleEvent(const SDL_Event& event, SDL_Window* window);

  private:
    // Converts SDL's id of a finger to the number that Input uses. Returns no value if the finger is not on
    // the screen, or was there already before the app went to the background.
    std::optional<int> FingerNumber(std::int64_t id) const;
    int AddFinger(std::int64_t id);  // gives a new finger the lowest free number, and returns it
    void ReleaseFinger(std::int64_t id, Vec2 position);

    // The mouse has this id among the fingers while its button is down.
    static constexpr std::int64_t MouseId = -1;
    // For each number that Input uses: SDL's id of the finger, or MouseId if it is the mouse. There is no
    // value if the number is free.
    std::vector<std::optional<std::int64_t>> _fingers;
};

}  // namespace Velmora::Platform

// The box that stops the start of the app until the player has chosen: the app must or should be updated, or
// the server cannot be reached. For the main thread.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "ui/UiKit.h"

namespace Velmora::UI {

class GateScreen {
  public:
    // Why the box is shown: the app must be updated, it should be updated, or the server cannot be reached.
    enum class Kind { Forced = 1, Optional = 2, NoServer = 3 };

    static constexpr Platform::Colour Panel = Rgba(30, 30, 32, 230), Header = Rgba(24, 24, 25, 235),
                                      Cream = Rgba(233, 227, 214), Gold = Rgba(246, 182, 3);

    // A button of the box.
    struct Choice {
        std::string Text;
        std::function<void()> Action;
    };
    // Shows a box with one or two buttons, and `version` at the bottom of the screen. Replaces the box that
    // is shown, if any.
    static void Show(Kind kind, std::string title, std::string body, Choice primary,
                     std::optional<Choice> secondary, std::string version);
    static void Hide();
    static bool IsShown();
};

}  // namespace Velmora::UI

// The one box of the start-up: the app must be or can be updated, or the server cannot be reached. For the
// main thread.
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "ui/UiKit.h"

namespace Velmora::UI {

class GateScreen {
  public:
    enum class Kind { Forced = 1, Optional = 2, NoServer = 3 };

    static constexpr Platform::Colour Panel = Rgba(30, 30, 32, 230), Header = Rgba(24, 24, 25, 235),
                                      Cream = Rgba(233, 227, 214), Gold = Rgba(246, 182, 3);

    struct Choice {
        std::string Text;
        std::function<void()> Action;
    };
    // In place of any box that is there.
    static void Show(Kind kind, std::string title, std::string body, Choice primary,
                     std::optional<Choice> secondary, std::string version);
    static void Hide();
    static bool IsShown();
};

}  // namespace Velmora::UI

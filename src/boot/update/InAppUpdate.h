// Updates the app through the Android app store, whose screens appear over the game. These functions never
// throw.
#pragma once

#include <string>

namespace Velmora::Boot {

class InAppUpdate {
  public:
    // Asks the store to update the app. If `immediate` is set, the player has to wait for the update;
    // otherwise the store downloads it in the background. Returns false if the store cannot be asked.
    static bool PlayUpdateStart(bool immediate);
    // How the request went: "" while nothing is known, "started", "none" if there is no update, a text that
    // begins with "fail", or any other text if the player has declined.
    static std::string PlayUpdateState();
};

}  // namespace Velmora::Boot

// The one loading screen. Whoever is busy draws it every frame; it builds itself the first time, and hides
// soon after the last. For the main thread.
#pragma once

#include <string_view>

namespace Velmora::UI {

class LoadingScreen {
  public:
    // The progress goes from 0 to 1, and is below 0 when nobody knows it. A stage says what is being loaded;
    // its title and tips are in the packaged table.
    static void Draw(std::string_view title, float progress, std::string_view detail,
                     std::string_view stage = {});
    // Keeps it as it is until somebody draws it again.
    static void StayUntilNextDraw();
    // Empty when the table has none.
    static std::string_view StageTitle(std::string_view stage);

  private:
    class Keeper;
};

}  // namespace Velmora::UI

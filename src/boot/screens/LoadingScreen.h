// The loading screen. The code that is loading something calls Draw in every frame; the screen disappears by
// itself when the calls stop. For the main thread.
#pragma once

#include <string_view>

namespace Velmora::UI {

class LoadingScreen {
  public:
    // Shows the screen for this frame and the next 0.35 seconds. `progress` is between 0 and 1, or negative
    // if it is unknown. `title` appears at the left and `detail` at the right. But if `detail` contains
    // "  ·  ", everything before the last one appears at the left, too. `stage` names what is being loaded,
    // such as "FieldGameStage"; the packaged table "loadingstage/loading" contains its title and its tips.
    static void Draw(std::string_view title, float progress, std::string_view detail,
                     std::string_view stage = {});
    // Keeps the screen up until the next Draw.
    static void StayUntilNextDraw();
    // Returns the stage's title from the table, or an empty text if it has none.
    static std::string_view StageTitle(std::string_view stage);

  private:
    class Keeper;  // moves the bar, and hides the screen
};

}  // namespace Velmora::UI

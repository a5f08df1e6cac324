// Shows the steps of the app's start on the terminal and takes screenshots of them. Quits the app if an error
// occurs before the game has started.
#pragma once

#include <array>
#include <string>

#include "platform/scene/SceneObject.h"

namespace Velmora::App {

class StartReport final : public Platform::Component {
  public:
    // Saves the screenshots in this folder. An empty text means that none are taken.
    explicit StartReport(std::string screenshotFolder) : _screenshotFolder(std::move(screenshotFolder)) {}
    void Update() override;

  private:
    const std::string _screenshotFolder;
    std::array<double, 3> _startTimes{};  // when each step began; 0 while it does not run
};

}  // namespace Velmora::App

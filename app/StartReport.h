// Tells how the start of the app goes, takes pictures of it, and ends an app that does not get to its game.
#pragma once

#include <array>
#include <string>

#include "platform/scene/SceneObject.h"

namespace Velmora::App {

class StartReport final : public Platform::Component {
  public:
    // Into that folder; none for an empty one.
    explicit StartReport(std::string pictures) : _pictures(std::move(pictures)) {}
    void Update() override;

  private:
    const std::string _pictures;
    std::array<double, 3> _begun{};  // when each step began; 0 while it does not run
};

}  // namespace Velmora::App

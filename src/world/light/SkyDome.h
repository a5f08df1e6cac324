// The sky of a time of day, which goes wherever its camera goes.
#pragma once

#include <string>

#include "platform/drawing/Camera.h"

namespace Velmora::World {

class SkyDome final : public Platform::Component {
  public:
    // Does nothing when the game data has no such sky.
    static void Attach(const Platform::Ref<Platform::Camera>& camera, const std::string& time);
    // In place of the one that the camera has, unless it is the same.
    static void Change(const Platform::Ref<Platform::Camera>& camera, const std::string& time);

    void LateUpdate() override;

  private:
    Platform::Ref<Platform::SceneObject> _dome;
    std::string _time;
};

}  // namespace Velmora::World

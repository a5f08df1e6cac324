// The sky of a time of day, which goes wherever its camera goes and reaches as far as it sees.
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

    static void Fetch(const std::string& time);  // on a worker, ahead of both

    void LateUpdate() override;
    void OnDestroyed() override { Destroy(_dome); }

  private:
    void Follow();

    Platform::Ref<Platform::SceneObject> _dome;
    Platform::Ref<Platform::Camera> _camera;
    float _radius = 1;  // unscaled
    std::string _time;
};

}  // namespace Velmora::World

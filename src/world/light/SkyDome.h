// Shows the sky of a time of day, as a dome around the camera. The dome follows the camera and its view
// distance. This component belongs on the camera's object; Attach adds it there.
#pragma once

#include <string>

#include "platform/drawing/Camera.h"

namespace Velmora::World {

class SkyDome final : public Platform::Component {
  public:
    // Gives a sky to a camera that has none. `time` is the name of a folder in "skydome/", such as "day".
    // Does nothing if the game data has no such sky.
    static void Attach(const Platform::Ref<Platform::Camera>& camera, const std::string& time);
    // Replaces the sky of a camera. Does nothing if the camera already has this one. If the game data has no
    // such sky, the camera has none afterwards.
    static void Change(const Platform::Ref<Platform::Camera>& camera, const std::string& time);
    // Reads the files of a sky, so that Attach and Change need not wait for the disk. Call it on a worker
    // thread.
    static void Fetch(const std::string& time);

    void LateUpdate() override;
    void OnDestroyed() override { Destroy(_dome); }

  private:
    void Follow();  // moves the dome to the camera, and adapts its size to the view distance

    Platform::Ref<Platform::SceneObject> _dome;
    Platform::Ref<Platform::Camera> _camera;
    float _radius = 1;  // radius of the dome before it is scaled to the view distance
    std::string _time;
};

}  // namespace Velmora::World

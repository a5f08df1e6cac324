// Marks an exhaust pipe of a car's model. Flames and black smoke come out along the z axis of its scene
// object, which points backwards on a car.
#pragma once

#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class PortPoint : public Platform::Component {
  public:
    float Scale = 1;  // the size of the pipe: speeds up black smoke, and enlarges the flames of boost type 0
};

}  // namespace Velmora::World

// Marks an exhaust pipe of a car model. Flames and black smoke come out along its z axis, as cars look along
// -z.
#pragma once

#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class PortPoint : public Platform::Component {
  public:
    float Scale = 1;  // the pipe's size
};

}  // namespace Velmora::World

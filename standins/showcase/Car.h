// A made-up car to look at.
#pragma once

#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::Demo {

struct CarModel {
    Platform::Ref<Platform::SceneObject> Body;                 // stands on its origin and looks forward
    std::vector<Platform::Ref<Platform::SceneObject>> Wheels;  // front left, front right, and those behind
};
// The sun shines in the direction given.
CarModel MakeCar(const Platform::Ref<Platform::SceneObject>& parent, const Platform::Vec3& sunlight);

}  // namespace Velmora::Demo

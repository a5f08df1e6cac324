// Creates a simple car whose shapes are computed, so that it needs no files.
#pragma once

#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::Demo {

struct CarModel {
    // The origin is on the ground below the middle of the car, which looks along +z.
    Platform::Ref<Platform::SceneObject> Body;
    // The front left, front right, rear left and rear right wheel.
    std::vector<Platform::Ref<Platform::SceneObject>> Wheels;
};
// Creates the car below `parent`. `sunlight` is the direction in which the sun shines.
CarModel MakeCar(const Platform::Ref<Platform::SceneObject>& parent, const Platform::Vec3& sunlight);

}  // namespace Velmora::Demo

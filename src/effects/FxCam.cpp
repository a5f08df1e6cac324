/*
 * Converts a scene camera to game space and derives the view matrix from its axes.
 */
#include "effects/FxCam.h"

namespace Velmora::World::FxPcSys {

void FxCam::CopyFrom(const Platform::Camera& camera) {
    const auto object = camera.Object();
    Eye = ToGame(object->Position());
    Right = ToGame(object->Right());
    Up = ToGame(object->Up());
    Forward = ToGame(object->Forward());
    std::size_t i = 0;
    // The fourth value moves the eye to the origin: if Eye.X is 5 and Right is (1, 0, 0), the
    // first row is -1, 0, 0, 5.
    for (const Platform::Vec3& axis : {-Right, -Forward, Up}) {
        for (const float value :
             {axis.X, axis.Y, axis.Z, -((axis.X * Eye.X + axis.Y * Eye.Y) + axis.Z * Eye.Z)})
            View[i++] = value;
    }
}

}  // namespace Velmora::World::FxPcSys

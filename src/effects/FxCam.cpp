#include "effects/FxCam.h"

namespace Velmora::World::FxPcSys {

void FxCam::Set(const Platform::Camera& camera) {
    const auto object = camera.Object();
    Eye = G(object->Position());
    Right = G(object->Right());
    Up = G(object->Up());
    Fwd = G(object->Forward());
    std::size_t i = 0;
    for (const Platform::Vec3& axis : {-Right, -Fwd, Up}) {
        for (const float value :
             {axis.X, axis.Y, axis.Z, -((axis.X * Eye.X + axis.Y * Eye.Y) + axis.Z * Eye.Z)})
            View[i++] = value;
    }
}

}  // namespace Velmora::World::FxPcSys

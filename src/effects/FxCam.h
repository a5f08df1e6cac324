// The camera as the newer effects see it: in game space.
#pragma once

#include "effects/FxMath.h"
#include "platform/drawing/Camera.h"

namespace Velmora::World::FxPcSys {

class FxCam {
  public:
    Platform::Vec3 Eye, Right, Up, Fwd;
    Mat34 View{};  // to (left, backward, up) of it

    void Set(const Platform::Camera& camera);

    // Between game and engine space.
    static Platform::Vec3 G(const Platform::Vec3& u) { return {u.X, u.Z, u.Y}; }
    static Platform::Vec3 U(const Platform::Vec3& g) { return {g.X, g.Z, g.Y}; }
};

}  // namespace Velmora::World::FxPcSys

// The camera of the newer effects, in game space.
#pragma once

#include "effects/FxMath.h"
#include "platform/drawing/Camera.h"

namespace Velmora::World::FxPcSys {

class FxCam {
  public:
    Platform::Vec3 Eye, Right, Up, Forward;
    Mat34 View{};  // transforms points to (left, backward, up), as seen from the eye

    // Copies position and axes from a camera of the scene.
    void CopyFrom(const Platform::Camera& camera);

    // Convert vectors between engine space and game space.
    static Platform::Vec3 ToGame(const Platform::Vec3& inEngine) {
        return {inEngine.X, inEngine.Z, inEngine.Y};
    }
    static Platform::Vec3 ToEngine(const Platform::Vec3& inGame) { return {inGame.X, inGame.Z, inGame.Y}; }
};

}  // namespace Velmora::World::FxPcSys

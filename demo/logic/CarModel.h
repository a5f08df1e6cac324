// The model that all cars of this game have.
#pragma once

#include "platform/scene/SceneObject.h"

namespace Velmora::Main {

struct CarModel {
    // The folder of the model below "cars/" in the game data.
    static constexpr const char* Folder = "roadster";
    // Moves the model of a car of the traffic or of another player, and rolls its wheels. The position and
    // the direction of its nose are in game space.
    static void Move(const Platform::Ref<Platform::SceneObject>& model, const Platform::Vec3& position,
                     const Platform::Vec3& direction);
};

}  // namespace Velmora::Main

// The car that the physics drives, as the player sees it: puts a model where the car world has its bodies,
// and moves, steers and rolls its wheels. For the main thread.
#pragma once

#include <vector>

#include "physics/car/CarPhysics.h"
#include "platform/scene/SceneObject.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {

class DrivenCar {
  public:
    using Object = Platform::Ref<Platform::SceneObject>;

    enum class Nose { AtPlusZ, AtMinusZ };  // of the model; the game's own look along -z

    // The wheels lie directly below the body, in any order, where the model has them at rest. Made after the
    // physics got its spec and mounts; physics and field must outlive it.
    DrivenCar(Exact::CarPhysics& physics, const FieldTriangles& field, const Object& body,
              const std::vector<Object>& wheels, Nose nose);

    // Once a frame, after its ticks.
    void Show();

  private:
    struct Wheel {
        Object Shown;
        std::size_t Number;  // in the physics
        float Radius;
        Platform::Vec3 Last;  // place in the physics frame
        float Rolled = 0;     // degrees
    };

    struct Placing {
        Platform::Vec3 Place, Forward, Up;  // in the physics frame
    };
    Placing PlacingOf(Exact::CarPhysics::Address body) const;
    void ShowWheel(Wheel& wheel, const Placing& car) const;

    Exact::CarPhysics& _physics;
    const FieldTriangles& _field;
    Object _body;
    std::vector<Wheel> _wheels;
    float _ahead;     // z of a step forwards in the model
    float _lift = 0;  // of the model's origin above the physics'
};

}  // namespace Velmora::World

// Shows the car that the player drives: moves its model to where the physics has the car, steers and
// rolls its wheels, and moves them with their suspension. Main thread only.
#pragma once

#include <vector>

#include "physics/car/CarPhysics.h"
#include "platform/scene/SceneObject.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {

class DrivenCar {
  public:
    using Object = Platform::Ref<Platform::SceneObject>;

    // Where the model's nose points in its own space. The game's own car models have it at -z.
    enum class Nose { AtPlusZ, AtMinusZ };

    // `wheels` are children of `body`, in any order, at their positions in the parked car. Create a DrivenCar
    // after CarPhysics::Apply has set up the car. `physics` and `field` must exist as long as this object.
    DrivenCar(Exact::CarPhysics& physics, const FieldTriangles& field, const Object& body,
              const std::vector<Object>& wheels, Nose nose);

    // Moves the model. Call it once a frame, after the frame's physics ticks. The model follows the game time
    // (Time::Delta): it moves evenly, even if the number of ticks differs from frame to frame.
    void FollowPhysics();

  private:
    struct Wheel {
        Object Model;
        std::size_t Index;  // in CarPhysics::Wheels
        float Radius;
        Platform::Vec3 LastPosition;  // in physics space
        float RolledDegrees = 0;
    };

    struct Pose {
        Platform::Vec3 Position, Forward, Up;  // in physics space
    };
    float AdvanceShownTick();
    Pose PoseOf(Exact::CarPhysics::Address body) const;  // the shown pose of the car or a wheel
    void MoveWheel(Wheel& wheel, const Pose& car) const;

    Exact::CarPhysics& _physics;
    const FieldTriangles& _field;
    Object _body;
    std::vector<Wheel> _wheels;
    float _noseZ;             // 1 or -1: the direction of the nose along the model's z axis
    float _originHeight = 0;  // height of the model's origin above the origin of the physics' car

    // The model is between two ticks: 6.5 is halfway between the poses after tick 6 and after tick 7.
    double _shownTick;
    float _steeredLeft = 0;  // the shown angle of the front wheels in radians
};

}  // namespace Velmora::World

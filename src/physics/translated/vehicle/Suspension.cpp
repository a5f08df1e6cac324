// Makes the constraint rows that connect the wheels with the car.
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/translated/vehicle/CarAccess.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/ContactResponse.h"

namespace Velmora::Exact::X86 {

namespace {

// Ties the four wheels to the car by appending three constraint rows for each wheel to the world.
// The constructor works out the car's up axis and two directions across it once, and AddWheel uses
// them for each wheel. The row along the up axis acts as spring and damper, and its id is stored
// in the car.
constexpr Ptr<F32> CrossCorrection{0x1088944}, CrossSoftness{0x107F940};

class Suspension : CarAccess {
  public:
    Suspension(Cpu& cpu, Ptr<SimCar> car)
        : CarAccess{cpu, car},
          _world(Get(SimBody::World)),
          _up(Rotate(Get(SimBody::Rotation), {F32(), F32(), F32(1)})),
          _across(Perpendicular(cpu, _up)) {}

    // Connects a wheel with its mount: by a spring and a damper along the car's up axis, and almost rigidly
    // across it.
    void AddWheel(i32 i) const {
        const F32 dt = Get(_world->*SimWorld::Dt), stiffness = Get(SimCar::SpringStiffness);
        // Turns spring and damper into one soft row. With dt 0.01, stiffness 20000 and damping
        // 800, softness is 1 / (200 + 800) = 0.001 and the factor is 20, so a displacement of 0.1
        // gives a target of 2. The sum must not be 0.
        const F32 softness = F32(1 / (dt * stiffness + Get(SimCar::SpringDamping)));
        const F32 correction = F32(Get(CrossCorrection) / dt);
        const Ptr<SimWheel> wheel = Wheel(i);
        const Vec3 arm = Rotate(Get(SimBody::Rotation), Get(wheel->*SimWheel::Mount));
        const Vec3 mount = PositionOf(Machine, Car) + arm;
        const Vec3 displacement = PositionOf(Machine, wheel) - mount;
        // The car is held at the mount and so gets a torque; the wheel is held at its centre and
        // gets none.
        auto hold = [&](const Vec3& axis, F32 soft, F32 factor) {
            return AppendRow(Machine, _world,
                             {.A = {Car, axis, Cross(arm, axis)},
                              .B = {wheel, -axis, Get(Constant::ZeroVector)},
                              .Softness = soft,
                              .Target = F32(F32(Dot(axis, displacement)) * factor),
                              .Lo = Get(Constant::NoLowerBound),
                              .Hi = Get(Constant::NoUpperBound)});
        };
        const i32 spring = hold(_up, softness, F32(stiffness * softness));
        hold(_across.First, Get(CrossSoftness), correction);
        hold(_across.Second, Get(CrossSoftness), correction);
        Set(SimCar::WheelContactId, i, spring);
    }

  private:
    const Ptr<SimWorld> _world;
    // Must stay declared before _across, because members are initialised in this order and _across
    // is made from _up.
    const Vec3 _up;
    const Directions _across;
};

}  // namespace

static void AddSuspension(Cpu& cpu, Ptr<SimCar> car) {
    const Suspension suspension(cpu, car);
    for (i32 i = 0; i < 4; ++i) suspension.AddWheel(i);
}
ROUTINE(00E7DA1C, Thiscall, AddSuspension)

}  // namespace Velmora::Exact::X86

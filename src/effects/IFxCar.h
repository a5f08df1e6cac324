// What a car offers to the effects. The game logic implements it on its cars.
#pragma once

#include <memory>
#include <string>

#include "base/Event.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Drive {

// Effects know a car by this object and ask it anew in every frame, on the main thread. They don't keep it
// alive: once it has been freed, the car is gone. Right is x, up y, forward z; engine units and seconds.
class IFxCar {
  public:
    using Place = Platform::Ref<Platform::SceneObject>;

    virtual ~IFxCar() = default;

    virtual Place Transform() const = 0;
    // The visible model, in whose frame all effects stand. None, or a destroyed one, means that the car is
    // gone.
    virtual Place Model() const = 0;

    // ---- Wheels 0 to 3; the odd ones are on the other side

    virtual Place Wheel(int i) const = 0;  // or none
    virtual bool IsFront(int i) const = 0;
    virtual float WheelRadius(int i) const = 0;

    virtual bool Ready() const = 0;
    virtual bool OnGround() const = 0;
    virtual float SpeedKmh() const = 0;
    virtual Platform::Vec3 Velocity() const = 0;
    virtual bool Boosting() const = 0;
    virtual int BoostLevel() const = 0;
    virtual bool Drifting() const = 0;

    // ---- For others: the effects listen to none of these, and they may stay silent

    virtual Event<const std::string&>& MovePerformed() = 0;  // with the move's name
    virtual Event<float>& Landed() = 0;
    virtual Event<>& TookOff() = 0;
};

// A car as effects hold it, so that it may keep its effects itself.
using KnownCar = std::weak_ptr<const IFxCar>;
// None for a car that is gone.
inline IFxCar::Place ModelOf(const KnownCar& car) {
    const auto known = car.lock();
    return known ? known->Model() : IFxCar::Place();
}

}  // namespace Velmora::Drive

// A car as the effects see it. The game logic implements this interface for its cars.
#pragma once

#include <memory>
#include <string>

#include "base/Event.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Drive {

// The effects call these functions in every frame, on the main thread. They do not keep the object alive:
// when the game logic destroys it, its effects end.
class IFxCar {
  public:
    using Place = Platform::Ref<Platform::SceneObject>;

    virtual ~IFxCar() = default;

    virtual Place Transform() const = 0;  // the root object; the effects do not use it
    // The visible model, in whose space all effects of the car are placed. Null or a destroyed object means
    // that the car is gone.
    virtual Place Model() const = 0;

    // ---- Wheels 0 to 3. Wheels 0 and 2 are on one side of the car. 1 and 3 are on the other side, where
    // effects are mirrored

    virtual Place Wheel(int i) const = 0;  // null if there is no such wheel
    virtual bool IsFront(int i) const = 0;
    virtual float WheelRadius(int i) const = 0;

    // ---- State

    virtual bool Ready() const = 0;     // while false, the exhaust flames (PortFire) do not change
    virtual bool OnGround() const = 0;  // not used by the effects
    virtual float SpeedKmh() const = 0;
    virtual Platform::Vec3 Velocity() const = 0;  // in engine space, in units per second
    virtual bool Boosting() const = 0;            // not used by the effects
    virtual int BoostLevel() const = 0;           // not used by the effects
    virtual bool Drifting() const = 0;            // not used by the effects

    // ---- Events. The effects do not use them, so they need not be raised

    virtual Event<const std::string&>& MovePerformed() = 0;  // the argument is the name of the move
    virtual Event<float>& Landed() = 0;
    virtual Event<>& TookOff() = 0;
};

// How effects refer to a car without keeping it alive. Otherwise a car that owns its effects would never be
// destroyed.
using KnownCar = std::weak_ptr<const IFxCar>;
// Returns null if the car is gone.
inline IFxCar::Place ModelOf(const KnownCar& car) {
    const auto known = car.lock();
    return known ? known->Model() : IFxCar::Place();
}

}  // namespace Velmora::Drive

// A car for tests and demos of the effects. Its functions return the values of its fields, or constants.
#pragma once

#include <array>

#include "effects/IFxCar.h"

namespace Velmora::Testing {

struct FakeCar : Drive::IFxCar {
    Place Body;
    std::array<Place, 4> Wheels;
    Platform::Vec3 MetresPerSecond;  // the velocity, in engine space
    float Kmh = 0;
    bool IsReady = true;

    Place Transform() const override { return Body; }
    Place Model() const override { return Body; }
    Place Wheel(int i) const override { return Wheels.at(static_cast<std::size_t>(i)); }
    bool IsFront(int i) const override { return i < 2; }
    float WheelRadius(int) const override { return 0.5f; }
    bool Ready() const override { return IsReady; }
    bool OnGround() const override { return true; }
    float SpeedKmh() const override { return Kmh; }
    Platform::Vec3 Velocity() const override { return MetresPerSecond; }
    bool Boosting() const override { return false; }
    int BoostLevel() const override { return 0; }
    bool Drifting() const override { return false; }
    Event<const std::string&>& MovePerformed() override { return _moved; }
    Event<float>& Landed() override { return _landed; }
    Event<>& TookOff() override { return _tookOff; }

  private:
    Event<const std::string&> _moved;
    Event<float> _landed;
    Event<> _tookOff;
};

}  // namespace Velmora::Testing

// Starts and ends the boost of a car's engine.
#include "physics/translated/vehicle/VehicleStep.h"

namespace Velmora::Exact::X86 {

// Starts a boost. The values have the same meanings as BoostPower, BoostOver and BoostDuration of the car.
static void StartBoost(Cpu& cpu, Ptr<SimCar> car, F32 power, F32 over, F32 duration) {
    cpu.Put(car->*SimCar::Boosting, 1);
    cpu.Put(car->*SimCar::BoostPowerActive, power);
    cpu.Put(car->*SimCar::BoostOverActive, over);
    cpu.Put(car->*SimCar::BoostTimer, duration);
}
ROUTINE(00E7673B, Thiscall, StartBoost)

// Starts a boost with the car's own parameters.
static void StartDefaultBoost(Cpu& cpu, Ptr<SimCar> car) {
    const F32 duration = cpu.Get(car->*SimCar::BoostDuration);
    const F32 bonus = cpu.Get(car->*SimCar::BoostDurationBonus);
    StartBoost(cpu, car, cpu.Get(car->*SimCar::BoostPower), cpu.Get(car->*SimCar::BoostOver),
               F32(duration + bonus));
}
ROUTINE(00E7669D, Thiscall, StartDefaultBoost)

// Ends the boost when its time is over or the throttle is released.
void CountDownBoost(const VehicleStep& step) {
    if (!step.Get(SimCar::Boosting)) return;
    const F32 zero = step.Get(Constant::Zero);
    const F32 time = F32(step.Get(SimCar::BoostTimer) - step.Dt);
    const bool ends = time <= zero || step.Get(SimCar::Throttle) <= zero;
    step.Set(SimCar::BoostTimer, ends ? F32() : time);
    if (ends) step.Set(SimCar::Boosting, 0);
}

}  // namespace Velmora::Exact::X86

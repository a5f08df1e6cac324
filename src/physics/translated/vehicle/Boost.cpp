// Starting a boost, and its end.
#include "physics/translated/vehicle/VehicleStep.h"

namespace Velmora::Exact::X86 {

// The values of a boost as the car has them, or as given.
static void StartBoost(Cpu& cpu, Ptr<SimCar> car, F32 power, F32 over, F32 duration) {
    cpu.Put(car->*SimCar::Boosting, 1);
    cpu.Put(car->*SimCar::BoostPowerActive, power);
    cpu.Put(car->*SimCar::BoostOverActive, over);
    cpu.Put(car->*SimCar::BoostTimer, duration);
}
ROUTINE(00E7673B, Thiscall, StartBoost)

static void StartTunedBoost(Cpu& cpu, Ptr<SimCar> car) {
    const F32 duration = cpu.Get(car->*SimCar::BoostDuration),
              bonus = cpu.Get(car->*SimCar::BoostDurationBonus);
    StartBoost(cpu, car, cpu.Get(car->*SimCar::BoostPower), cpu.Get(car->*SimCar::BoostOver),
               F32(duration + bonus));
}
ROUTINE(00E7669D, Thiscall, StartTunedBoost)

// A boost ends with its time, or when the throttle is let go.
void CountDownBoost(const VehicleStep& step) {
    if (!step.Get(SimCar::Boosting)) return;
    const F32 zero = step.Get(Constant::Zero), time = F32(step.Get(SimCar::BoostTimer) - step.Dt);
    const bool ends = time <= zero || step.Get(SimCar::Throttle) <= zero;
    step.Set(SimCar::BoostTimer, ends ? F32() : time);
    if (ends) step.Set(SimCar::Boosting, 0);
}

}  // namespace Velmora::Exact::X86

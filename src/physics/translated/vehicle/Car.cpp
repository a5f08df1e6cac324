/*
 * Builds a car in emulated memory on top of a body, and takes it apart again. ConstructCar first
 * lets ConstructBody set up the base, then clears the car's own fields and writes the few start
 * values that are not 0, and finally creates the wheels. The car holds one counted reference to
 * each wheel, which DestroyCar gives up before it destroys the body.
 */
#include "physics/translated/vehicle/Car.h"

#include "physics/translated/engine/RawFields.h"
#include "physics/translated/lib/Handles.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/vehicle/Wheel.h"
#include "physics/translated/world/Body.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> Restitution{0x1088944}, MaxAngularSpeed{0x1081458};

// Sets the values of all entries (Param) of the car to 0. The entries form several runs, with other fields in
// between.
void ClearEntries(Cpu& cpu, Ptr<SimCar> car) {
    // First is an offset in bytes from the start of the car, and Count is a number of entries, not
    // bytes.
    struct {
        u32 First, Count;
    } constexpr runs[] = {{616, 3},
                          {676, 8},
                          {776, 31},
                          {SimCar::ContactSpeed.Offset, SimCar::MaxContacts},
                          {SimCar::ContactOther.Offset, SimCar::MaxContacts},
                          {18028, 315},
                          {21812, 1}};
    // An integer 0 also clears entries that hold an F32, since 0.0 has the same bits.
    for (const auto& run : runs)
        for (u32 i = 0; i < run.Count; ++i) cpu.Put(ValueAt(Ptr<IntParam>(car.Address + run.First), i), 0);
    for (u32 i = 0; i < SimCar::MaxContacts; ++i) {
        const auto key = car->*SimCar::ContactKeys + i;
        cpu.Put(key->*ContactKey::First, 0);
        cpu.Put(key->*ContactKey::Second, 0);
    }
}

}  // namespace

Ptr<SimCar> ConstructCar(Cpu& cpu, Ptr<SimCar> car) {
    ConstructBody(cpu, car);
    // Must follow ConstructBody, so that the car's vtable is the one that stays.
    cpu.Put(car->*SimBody::VtablePointer, SimCar::Vtable);
    ClearEntries(cpu, car);
    for (const auto flag : {SimCar::DriveCut, SimCar::Restricted, SimCar::Boosting, SimCar::Jumping,
                            SimCar::Drifting, SimCar::DriftEnding, SimCar::SuperStarting,
                            SimCar::SuperStopping, SimCar::Sliding, SimCar::AirSliding, SimCar::RollPushing,
                            SimCar::TurnPushing, SimCar::UTurning, SimCar::KeepsGearUnderThrottle})
        cpu.Put(car->*flag, 0);
    for (const auto timer :
         {SimCar::SlidePhaseTimer, SimCar::SlideTimer, SimCar::AirSlidePhaseTimer, SimCar::AirSlideTimer})
        cpu.Put(car->*timer, F32());
    // Start values other than 0 are written after ClearEntries, so that it cannot overwrite them.
    cpu.Put(car->*SimCar::GripFactor, F32(1));
    cpu.Put(car->*SimCar::RpmScale, F32(1));
    cpu.Put(car->*SimBody::HasJoints, 1);
    cpu.Put(car->*SimBody::Bounces, 0);
    cpu.Put(car->*SimBody::Restitution, cpu.Get(Restitution));
    cpu.Put(car->*SimBody::MaxAngularSpeed, cpu.Get(MaxAngularSpeed));

    for (u32 i = 0; i < 4; ++i) {
        const auto wheel = ConstructWheel(cpu, Ptr<SimWheel>(cpu.Alloc(SimWheel::Size)));
        // The plain store into Wheels counts nothing, so the reference is added by hand. The
        // wheel's pointer back to the car is not counted here.
        AddReference(cpu, wheel.As<RefCounted>());
        cpu.Put(wheel->*SimWheel::Car, car);
        cpu.Put(car->*SimCar::Wheels + i, wheel);
        cpu.Put(ValueAt(car->*SimCar::WheelContactId, i), -1);
    }
    return car;
}
ROUTINE(00E738ED, Thiscall, ConstructCar)

void DestroyCar(Cpu& cpu, Ptr<SimCar> car) {
    cpu.Put(car->*SimBody::VtablePointer, SimCar::Vtable);
    // Empties the wheel handles while the body still exists.
    for (u32 i = 0; i < 4; ++i) SetHandle(cpu, (car->*SimCar::Wheels + i).As<Handle>(), {});
    DestroyBody(cpu, car);
}
ROUTINE(00E7463B, Thiscall, DestroyCar)
ROUTINE(00E7EFDF, Thiscall, DeleteObject<DestroyCar>)

}  // namespace Velmora::Exact::X86

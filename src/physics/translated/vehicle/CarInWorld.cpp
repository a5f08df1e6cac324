// Adds a car and its wheels to the world, removes them, places them, and copies the motion of another car.
#include "physics/translated/lib/Handles.h"
#include "physics/translated/vehicle/CarAccess.h"
#include "physics/translated/vehicle/Wheel.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/World.h"

namespace Velmora::Exact::X86 {

static void ClearTouches(Cpu& cpu, Ptr<SimCar> car) {
    cpu.Put(car->*SimBody::TouchedTerrain, 0);
    cpu.Put(car->*SimBody::TouchedBody, 0);
    cpu.Put(car->*SimCar::ContactCount, 0);
}
ROUTINE(00E74E2E, Thiscall, ClearTouches)

static void ForEachWheel(Cpu& cpu, Ptr<SimCar> car, Ptr<SimWorld> world,
                         bool (*function)(Cpu&, Ptr<SimWorld>, Ptr<SimBody>)) {
    for (u32 i = 0; i < 4; ++i) {
        const Ptr<SimWheel> wheel = cpu.Get(car->*SimCar::Wheels + i);
        AddReference(cpu, wheel.As<RefCounted>());  // The PC program counts the argument as a reference.
        function(cpu, world, wheel);
    }
}

static void EnterWorldWithWheels(Cpu& cpu, Ptr<SimCar> car, Ptr<SimWorld> world) {
    ForEachWheel(cpu, car, world, AddBody);
    EnterWorld(cpu, car, world);
}
ROUTINE(00E74E61, Thiscall, EnterWorldWithWheels)

static void LeaveWorldWithWheels(Cpu& cpu, Ptr<SimCar> car, Ptr<SimWorld> world) {
    ForEachWheel(cpu, car, world, RemoveBody);
    LeaveWorld(cpu, car);
}
ROUTINE(00E74F6D, Thiscall, LeaveWorldWithWheels)

static void PlaceCar(Cpu& cpu, Ptr<SimCar> car, Ptr<Vec3> position, Ptr<Mat3> rotation) {
    PlaceBody(cpu, car, position, rotation);
    for (u32 i = 0; i < 4; ++i)
        PlaceWheel(cpu, cpu.Get(car->*SimCar::Wheels + i), cpu.Get(position), rotation);
}
ROUTINE(00E767A0, Thiscall, PlaceCar)

namespace {

// Copies a vector of a body, which the PC program reads and writes through the vtable.
void CopyVector(Cpu& cpu, Ptr<SimBody> from, SimBody::Slot get, Ptr<SimBody> to, SimBody::Slot set) {
    constexpr From here{0xE76037};
    StackFrame frame(cpu, here);
    const auto out = frame.Local<Vec3>();
    CallSlot(cpu, here, to, set, CallSlot<Ptr<Vec3>>(cpu, here, from, get, out));
    frame.Leave();
}

void CopyMotion(Cpu& cpu, Ptr<SimBody> from, Ptr<SimBody> to) {
    auto copy = [&](auto field) { cpu.Put(to->*field, cpu.Get(from->*field)); };
    CopyVector(cpu, from, SimBody::GetPosition, to, SimBody::SetPosition);
    copy(SimBody::Rotation);
    CopyVector(cpu, from, SimBody::GetLinearVelocity, to, SimBody::SetLinearVelocity);
    copy(SimBody::AngularVelocity);
    CopyVector(cpu, from, SimBody::GetPrevPosition, to, SimBody::SetPrevPosition);
    copy(SimBody::SavedRotation);
}

}  // namespace

// Continues the motion of another car: copies its position, velocities, wheels, engine and steering, and the
// time left of its boost. The car keeps its own parameters, boost power, brake input, contacts and skill
// moves.
static void TakeOverState(Cpu& cpu, Ptr<SimCar> car, Ptr<SimCar> other) {
    auto copy = [&](auto... fields) { (cpu.Put(car->*fields, cpu.Get(other->*fields)), ...); };
    CopyMotion(cpu, other, car);
    copy(SimCar::EngineRpm, SimCar::RevBlendTimer, SimCar::Throttle, SimCar::Steer, SimCar::RestTimer,
         SimCar::SteerAngle, SimCar::WantedSteerAngle, SimCar::Gear, SimCar::ShiftTimer, SimCar::Boosting,
         SimCar::BoostTimer);
    cpu.Put(car->*SimCar::BrakeFiltered, cpu.Get(other->*SimCar::Brake));

    auto copyValues = [&](Field<SimCar, FloatParam> array, i32 count) {
        for (i32 i = 0; i < count; ++i) cpu.Put(ValueAt(car->*array, i), cpu.Get(ValueAt(other->*array, i)));
    };
    for (u32 i = 0; i < 4; ++i)
        CopyMotion(cpu, cpu.Get(other->*SimCar::Wheels + i), cpu.Get(car->*SimCar::Wheels + i));
    copyValues(SimCar::WheelLoad, 4);
    copyValues(SimCar::WheelLoadHistory, 16);
    copyValues(SimCar::WheelSlip, 4);
}
ROUTINE(00E76037, Thiscall, TakeOverState)

}  // namespace Velmora::Exact::X86

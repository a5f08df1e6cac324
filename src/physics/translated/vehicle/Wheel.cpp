/*
 * Builds, places, moves and destroys wheels, which are bodies with some settings changed. The
 * functions for bodies do the common part, and the code here adds what differs. MoveWheel copies
 * the rotation from the car, so the wheel's Car field must be set before the first move.
 */
#include "physics/translated/vehicle/Wheel.h"

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/BodyQueries.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> CorrectionSpeedMax{0x1081458}, CorrectionRate{0x107A5AC};

}  // namespace

Ptr<SimWheel> ConstructWheel(Cpu& cpu, Ptr<SimWheel> wheel) {
    ConstructBody(cpu, wheel);
    cpu.Put(wheel->*SimBody::VtablePointer, SimWheel::Vtable);
    // ConstructBody turns bouncing on and stores its own correction values, so these lines must
    // come after it.
    cpu.Put(wheel->*SimBody::Bounces, 0);
    cpu.Put(wheel->*SimBody::CorrectionSpeedMax, cpu.Get(CorrectionSpeedMax));
    cpu.Put(wheel->*SimBody::CorrectionRate, cpu.Get(CorrectionRate));
    cpu.Put(wheel->*SimBody::ContactSoftness, F32());
    cpu.Put(wheel->*SimBody::HasFriction, 0);
    return wheel;
}
ROUTINE(00E73025, Thiscall, ConstructWheel)

static void DestroyWheel(Cpu& cpu, Ptr<SimWheel> wheel) {
    cpu.Put(wheel->*SimBody::VtablePointer, SimWheel::Vtable);
    DestroyBody(cpu, wheel);
}
ROUTINE(00E7307F, Thiscall, DestroyWheel)
ROUTINE(00E7EFB8, Thiscall, DeleteObject<DestroyWheel>)

void PlaceWheel(Cpu& cpu, Ptr<SimWheel> wheel, const Vec3& position, Ptr<Mat3> rotation) {
    // The mount is given in the car's own axes. With an identity rotation, position (10, 0, 2) and
    // mount (1, 2, 0) give (11, 2, 2).
    const Vec3 mount = Rotate(cpu.Get(rotation), cpu.Get(wheel->*SimWheel::Mount));
    StackFrame frame(cpu, From{0});
    const auto target = frame.Local<Vec3>();
    cpu.Put(target, position + mount);
    // The slot takes the position by address, so the vector has to stay in the stack frame until
    // the call has returned.
    CallSlot(cpu, From{0}, wheel, SimBody::Place, target, rotation);
    frame.Leave();
}

// Moves the wheel as any other body, but gives it the rotation of the car.
static void MoveWheel(Cpu& cpu, Ptr<SimWheel> wheel) {
    // Both torques are cleared before the integration, so that neither of them can turn the wheel.
    cpu.Put(wheel->*SimBody::TorqueAccum, cpu.Get(Constant::ZeroVector));
    cpu.Put(wheel->*SimBody::ConstraintTorque, cpu.Get(Constant::ZeroVector));
    IntegrateBody(cpu, wheel);
    cpu.Put(wheel->*SimBody::Rotation, cpu.Get(cpu.Get(wheel->*SimWheel::Car)->*SimBody::Rotation));
}
ROUTINE(00E73099, Thiscall, MoveWheel)

static void CollideWheel(Cpu&, Ptr<SimWheel>, u32) {}
ROUTINE(00E738E2, Thiscall, CollideWheel)

}  // namespace Velmora::Exact::X86

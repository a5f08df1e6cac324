// A body that stays at rest until something touches it, and then moves like any other body.
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/world/Body.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/ContactResponse.h"

namespace Velmora::Exact::X86 {

namespace {

// Adds a state of rest to SimBody. The constructor puts the body to sleep, and while Resting is
// set, SetForces and MoveWhenAwake leave it alone. The two contact routines end in
// WakeWhenTouched, which wakes the body if there are contacts and it is not pinned. Sleep and Wake
// change Resting and Kind together, and code that changes one of them must keep the other in step.
struct RestingBody : SimBody {
    static constexpr u32 Vtable = 0x10E8504;

    static constexpr Field<RestingBody, u32> Word{616};   // free for use by the creator of the body
    static constexpr Field<RestingBody, u8> Pinned{620};  // 1 if the body never moves
    static constexpr Field<RestingBody, u8> Resting{621};
};

// SetForces uses the product with the mass as the z force without negating it, so the sign of this
// value decides the direction.
constexpr Ptr<F32> Gravity{0x10E85B0};
constexpr Ptr<F32> FastSpin{0x108E7C0}, SpinLimit{0x1084178};  // FastSpin is the square of an angular speed.

}  // namespace

// Leaves the velocities and accumulators as they are. Wake clears them, so no motion from before
// the rest comes back.
static void Sleep(Cpu& cpu, Ptr<RestingBody> body) {
    cpu.Put(body->*RestingBody::Resting, 1);
    cpu.Put(body->*SimBody::Kind, SimBody::BodyKind::Resting);
}
ROUTINE(00E72F49, Thiscall, Sleep)

static void Wake(Cpu& cpu, Ptr<RestingBody> body) {
    cpu.Put(body->*RestingBody::Resting, 0);
    cpu.Put(body->*SimBody::Kind, SimBody::Dynamic);
    CallSlot(cpu, From{0xE72F69}, body, SimBody::SetLinearVelocity, Constant::ZeroVector);
    for (const auto field : {SimBody::AngularVelocity, SimBody::ForceAccum, SimBody::TorqueAccum})
        cpu.Put(body->*field, cpu.Get(Constant::ZeroVector));
}
ROUTINE(00E72F69, Thiscall, Wake)

static Ptr<RestingBody> ConstructRestingBody(Cpu& cpu, Ptr<RestingBody> body) {
    ConstructBody(cpu, body);
    cpu.Put(body->*SimBody::VtablePointer, RestingBody::Vtable);
    cpu.Put(body->*RestingBody::Pinned, 0);
    // Runs after ConstructBody, so that the finished body has the resting Kind. Pinned starts at
    // 0, and a creator who wants a fixed body must set it afterwards.
    Sleep(cpu, body);
    return body;
}
ROUTINE(00E72D6B, Thiscall, ConstructRestingBody)

static void DestroyRestingBody(Cpu& cpu, Ptr<RestingBody> body) {
    cpu.Put(body->*SimBody::VtablePointer, RestingBody::Vtable);
    DestroyBody(cpu, body);
}
ROUTINE(00E72D9A, Thiscall, DestroyRestingBody)
ROUTINE(00E72FFE, Thiscall, DeleteObject<DestroyRestingBody>)

// Sets the forces of a body that is awake, and limits its angular speed.
static void SetForces(Cpu& cpu, Ptr<RestingBody> body) {
    if (cpu.Get(body->*RestingBody::Resting) || cpu.Get(body->*RestingBody::Pinned)) return;
    const F32 weight = F32(cpu.Get(Gravity) * cpu.Get(body->*SimBody::Mass));
    // Replaces the accumulated force and does not add to it, so forces added before this call are
    // lost. DampBody has to come after these two writes for the same reason.
    cpu.Put(body->*SimBody::ForceAccum, {F32(), F32(), weight});
    cpu.Put(body->*SimBody::TorqueAccum, cpu.Get(Constant::ZeroVector));
    DampBody(cpu, body);
    const Vec3 spin = cpu.Get(body->*SimBody::AngularVelocity);
    // Compares squares, which saves a root. A spin of (0, 6, 8) has the square 100; if that is
    // above FastSpin, the spin becomes (0, 0.6, 0.8) times SpinLimit and keeps its axis.
    if (SquaredLength(spin) > cpu.Get(FastSpin))
        cpu.Put(body->*SimBody::AngularVelocity, Normalised(spin) * cpu.Get(SpinLimit));
}
ROUTINE(00E72DB4, Thiscall, SetForces)

static void MoveWhenAwake(Cpu& cpu, Ptr<RestingBody> body) {
    if (!cpu.Get(body->*RestingBody::Resting)) IntegrateBody(cpu, body);
}
ROUTINE(00E72FDF, Thiscall, MoveWhenAwake)

static void WakeWhenTouched(Cpu& cpu, Ptr<RestingBody> body) {
    // The contact count is shared and not stored in the body, so this test means something only
    // while the buffer still holds the contacts of this body.
    if (cpu.Get(body->*RestingBody::Resting) == 1 && !cpu.Get(body->*RestingBody::Pinned) &&
        cpu.Get(ContactBuffer::Count))
        Wake(cpu, body);
}

static void RespondAndWake(Cpu& cpu, Ptr<RestingBody> body, Ptr<SimBody> other, u8 isSensor) {
    if (isSensor) return;
    RespondToBody(cpu, body, other, isSensor);
    // Waking comes last and clears the velocities and accumulators, so a body that wakes here
    // starts from zero whatever the response has written to them.
    WakeWhenTouched(cpu, body);
}
ROUTINE(00E72EA5, Thiscall, RespondAndWake)

static void WakeAfterResponse(Cpu& cpu, Ptr<RestingBody> body, Ptr<SimBody> /*other*/, u8 isSensor) {
    if (!isSensor) WakeWhenTouched(cpu, body);
}
ROUTINE(00E72EF7, Thiscall, WakeAfterResponse)

static u32 GetWord(Cpu& cpu, Ptr<RestingBody> body) { return cpu.Get(body->*RestingBody::Word); }
ROUTINE(00E72FCD, Thiscall, GetWord)

}  // namespace Velmora::Exact::X86

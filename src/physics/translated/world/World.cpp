/*
 * Builds and runs the rigid-body world. Bodies hang in a circular list, and the world owns row
 * arrays that a step fills with constraints. AdvanceWorld turns elapsed time into fixed steps:
 * each runs UpdateWorld, which collects contacts and joints, and then SolveWorld, which solves the
 * rows. The time that is left over only moves the bodies provisionally, and the next call takes
 * that back before it steps again. ConstructWorld must run before everything else, because it
 * closes the list and allocates the arrays.
 */
#include "physics/translated/world/World.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/lib/Lists.h"
#include "physics/translated/lib/Quaternions.h"
#include "physics/translated/lib/Vectors.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> FixedStep{0x107F940};

constexpr u32 DynamicCast = 0xD5BACC, NodeType = 0x1163A98, BodyType = 0x1163A7C;

// The same anchor seen as a generic list node, so that the list helpers can work on it.
Ptr<ListNode> BodyList(Ptr<SimWorld> world) { return (world->*SimWorld::Bodies).As<ListNode>(); }

}  // namespace

Ptr<SimWorld> ConstructWorld(Cpu& cpu, Ptr<SimWorld> world) {
    const Ptr<BodyNode> anchor = world->*SimWorld::Bodies;
    cpu.Put(world->*SimWorld::VtablePointer, SimWorld::Vtable);
    // An empty list is an anchor linked to itself. Every walk ends when it comes back to the
    // anchor, so both links must be set before the first walk.
    cpu.Put(anchor->*BodyNode::Next, anchor);
    cpu.Put(anchor->*BodyNode::Prev, anchor);
    // The world steps by this copy, so a later change of the constant does not affect it.
    cpu.Put(world->*SimWorld::FixedStep, cpu.Get(FixedStep));
    cpu.Put(world->*SimWorld::RowCapacity, SimWorld::MaxRows);
    cpu.Put(world->*SimWorld::RowsUsed, 0);
    // Treats the fields from IslandRows to LcpFrictionIndex as consecutive 4-byte pointers and
    // gives each its own array. A field of another type or size placed in this range would be
    // overwritten.
    for (u32 offset = SimWorld::IslandRows.Offset; offset <= SimWorld::LcpFrictionIndex.Offset; offset += 4) {
        const bool vectors = offset >= SimWorld::RowLinearA.Offset && offset <= SimWorld::RowAngularB.Offset;
        // The matrix needs MaxRows times MaxRows elements, because a single island may hold all
        // rows; the other arrays need one element per row.
        const u32 elements =
            SimWorld::MaxRows * (offset == SimWorld::LcpMatrix.Offset ? SimWorld::MaxRows : 1);
        cpu.W32(world.Address + offset, cpu.Alloc(elements * (vectors ? sizeof(Vec3) : sizeof(F32))));
    }
    cpu.Put(world->*SimWorld::StepRemainder, F32());
    return world;
}
ROUTINE(00E652C9, Thiscall, ConstructWorld)

void DestroyWorld(Cpu& cpu, Ptr<SimWorld> world) {
    cpu.Put(world->*SimWorld::VtablePointer, SimWorld::Vtable);
    // Unlike RemoveBody, this does not itself call LeaveWorld on the bodies.
    ClearHandleList(cpu, BodyList(world));
}
ROUTINE(00E65974, Thiscall, DestroyWorld)

// Does not free the world's memory, whatever the flags say: emulated memory is never freed.
Ptr<SimWorld> DeleteWorld(Cpu& cpu, Ptr<SimWorld> world, u32 /*flags*/) {
    DestroyWorld(cpu, world);
    return world;
}
ROUTINE(00E68118, Thiscall, DeleteWorld)

bool AddBody(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body) {
    StackFrame frame(cpu, From{0xE65B33});
    const auto handle = frame.Local<Handle>();
    cpu.Put(handle, body.As<RefCounted>());
    AppendHandleToList(cpu, BodyList(world), handle);
    frame.Leave();
    // The body is already in the list when EnterWorld runs, and the stack space of the handle has
    // been given back.
    CallSlot(cpu, From{0xE65B33}, body, SimBody::EnterWorld, world);
    return true;
}
ROUTINE(00E65B33, Thiscall, AddBody)

bool RemoveBody(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body) {
    const auto anchor = BodyList(world);
    auto node = cpu.Get(anchor->*ListNode::Next);
    // Stops at the first match, so a body that was added twice stays in the list once.
    while (node != anchor && cpu.Get(node->*ListNode::Value) != body.Address)
        node = cpu.Get(node->*ListNode::Next);
    if (node == anchor) return false;
    EraseHandleNode(cpu, node);
    // LeaveWorld runs after the body has left the list, so a walk over the bodies no longer meets
    // it.
    CallSlot(cpu, From{0xE65B7E}, body, SimBody::LeaveWorld, world);
    return true;
}
ROUTINE(00E65B7E, Thiscall, RemoveBody)

// Stores the body that an element of a Pairs vector refers to, and adds a reference to it. Stores null if the
// object is not a body.
Ptr<Ptr<SimBody>> CastPair(Cpu& cpu, Ptr<Ptr<SimBody>> out, Ptr<Ptr<SimBody>> entry) {
    const auto body = CallAddress<Ptr<SimBody>>(cpu, From{0xE6813F}, DynamicCast, Ptr<void>(), cpu.Get(entry),
                                                u32{0}, NodeType, BodyType, u32{0});
    cpu.Put(out, body);
    AddReference(cpu, body.As<RefCounted>());
    return out;
}
ROUTINE(00E6813F, Cdecl, CastPair)

namespace {

// Adds constraint rows for the contacts between two bodies, which are in ContactBuffer. A traffic body counts
// as terrain: it pushes the other body, but is not pushed itself.
void RespondToPair(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other) {
    const From here{0xE65C62};
    const i32 kind = cpu.Get(body->*SimBody::Kind);
    const i32 otherKind = cpu.Get(other->*SimBody::Kind);
    if (kind == SimBody::Traffic) {
        // Collide ran on `body`, but now `other` responds, so the normals must point the opposite
        // way: (0, 1, 0) becomes (0, -1, 0).
        for (u32 i = 0; i < cpu.Get(ContactBuffer::Count); ++i)
            cpu.Put(ContactBuffer::Normal + i, -cpu.Get(ContactBuffer::Normal + i));
        CallSlot(cpu, here, other, SimBody::RespondToTerrain);
    } else if (otherKind == SimBody::Traffic) {
        CallSlot(cpu, here, body, SimBody::RespondToTerrain);
    } else {
        const u32 flag = kind == SimBody::Sensor || otherKind == SimBody::Sensor;
        CallSlot(cpu, here, body, SimBody::RespondToBody, other, flag);
        CallSlot(cpu, here, other, SimBody::AfterResponse, body, flag);
    }
}

// Tests the body against each entry of its Pairs. The count is read once but Begin again for each
// entry, so the calls in the loop must not shrink the vector.
void CollideWithPairs(Cpu& cpu, Ptr<SimBody> body) {
    const auto pairs = body->*SimBody::Pairs;
    const u32 count = cpu.Get(pairs).Count();
    if (count == 0) return;
    StackFrame frame(cpu, From{0xE65C62});
    const Ptr<Ptr<SimBody>> out = frame.Local<Ptr<SimBody>>();
    for (u32 i = 0; i < count; ++i) {
        const Ptr<SimBody> other = cpu.Get(CastPair(cpu, out, cpu.Get(pairs).Begin + i));
        if (!other || !cpu.Get(other->*SimBody::Active)) continue;
        CallSlot(cpu, From{0xE65C62}, body, SimBody::Collide, other);
        // All pairs share ContactBuffer, so the response has to come before the next Collide.
        // NoResponse on either body drops the response, not the test.
        if (cpu.Get(ContactBuffer::Count) && !cpu.Get(body->*SimBody::NoResponse) &&
            !cpu.Get(other->*SimBody::NoResponse))
            RespondToPair(cpu, body, other);
    }
    frame.Leave();
}

}  // namespace

void UpdateWorld(Cpu& cpu, Ptr<SimWorld> world) {
    const From here{0xE65C62};
    // Rows are collected anew in each step; SolveWorld later reads how many there are.
    cpu.Put(world->*SimWorld::RowsUsed, 0);
    // A separate pass, so that every BeginStep is done before any body looks for contacts.
    ForEachBody(cpu, world, [&](Ptr<SimBody> body) {
        const i32 kind = cpu.Get(body->*SimBody::Kind);
        const bool paired = kind >= 1 && kind <= 5 && cpu.Get(body->*SimBody::Paired);
        if (kind == SimBody::Dynamic || paired) CallSlot(cpu, here, body, SimBody::BeginStep);
    });
    ForEachBody(cpu, world, [&](Ptr<SimBody> body) {
        // Inactive bodies may have had their BeginStep above, but they add no rows.
        if (!body || !cpu.Get(body->*SimBody::Active)) return;
        if (cpu.Get(body->*SimBody::Kind) == SimBody::Dynamic) {
            CallSlot(cpu, here, body, SimBody::FindContacts);
            CallSlot(cpu, here, body, SimBody::RespondToTerrain);
        }
        if (cpu.Get(body->*SimBody::HasJoints)) CallSlot(cpu, here, body, SimBody::AddJoints);
        // A body of kind 0 does not go through its own pairs, but it can still be the other body
        // in someone else's.
        if (cpu.Get(body->*SimBody::Kind)) CollideWithPairs(cpu, body);
    });
}
ROUTINE(00E65C62, Thiscall, UpdateWorld)

// Removes all pairs of bodies that were to be tested against each other.
void ResetPairs(Cpu& cpu, Ptr<SimWorld> world) {
    ForEachBody(cpu, world, [&](Ptr<SimBody> body) {
        ClearVector(cpu, body->*SimBody::Pairs);
        // Without this flag, UpdateWorld calls BeginStep only for Dynamic bodies.
        cpu.Put(body->*SimBody::Paired, 0);
    });
}
ROUTINE(00E67CA2, Thiscall, ResetPairs)

// Clears the flags with which the bodies mark their contacts.
void ClearTouchFlags(Cpu& cpu, Ptr<SimWorld> world) {
    ForEachBody(cpu, world,
                [&](Ptr<SimBody> body) { CallSlot(cpu, From{0xE67D46}, body, SimBody::ClearTouched); });
}
ROUTINE(00E67D46, Thiscall, ClearTouchFlags)

namespace {

void SetStep(Cpu& cpu, Ptr<SimWorld> world, F32 step) {
    cpu.Put(world->*SimWorld::Dt, step);
    cpu.Put(world->*SimWorld::InvDt, F32(1 / step));
}

// Moves the body ahead by the time that is left after the last whole step. Its position and rotation are
// saved first, and AdvanceWorld restores them before the next step.
void Extrapolate(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body, F32 time) {
    const From here{0xE67DD7};
    CallSlot(cpu, here, body, SimBody::SavePosition);
    const Mat3 rotation = cpu.Get(body->*SimBody::Rotation);
    cpu.Put(body->*SimBody::SavedRotation, rotation);
    // Dt and InvDt keep this partial step afterwards, until AdvanceWorld sets the fixed step
    // again.
    SetStep(cpu, world, time);
    CallSlot(cpu, here, body, SimBody::Advance, time);
    // Turns the rotation that was read before Advance, and replaces whatever Advance left there.
    cpu.Put(body->*SimBody::Rotation,
            RotationAfter(cpu, QuatOf(cpu, rotation), cpu.Get(body->*SimBody::AngularVelocity), time));
}

}  // namespace

// Advances the world by as many fixed steps as fit into the elapsed time, and keeps the rest for the next
// call.
void AdvanceWorld(Cpu& cpu, Ptr<SimWorld> world, F32 elapsed) {
    ClearTouchFlags(cpu, world);
    // A remainder of zero means that there is nothing to take back. This also covers the first
    // call, when no position has been saved yet.
    if (cpu.Get(world->*SimWorld::StepRemainder) > 0)
        ForEachBody(cpu, world, [&](Ptr<SimBody> body) {
            CallSlot(cpu, From{0xE67DD7}, body, SimBody::RestorePosition);
            cpu.Put(body->*SimBody::Rotation, cpu.Get(body->*SimBody::SavedRotation));
        });
    F32 time = F32(elapsed + cpu.Get(world->*SimWorld::StepRemainder));
    // The comparison is strict, so a time of exactly one step is kept. With a step of 0.25 and a
    // time of 1.0, three steps run and 0.25 remains. The step must be above zero, or the loop
    // would not end.
    while (cpu.Get(world->*SimWorld::FixedStep) < time) {
        // Needed because Extrapolate left the partial step in Dt and InvDt, and SolveWorld reads
        // InvDt.
        SetStep(cpu, world, cpu.Get(world->*SimWorld::FixedStep));
        UpdateWorld(cpu, world);
        SolveWorld(cpu, world);
        time = F32(time - cpu.Get(world->*SimWorld::FixedStep));
    }
    cpu.Put(world->*SimWorld::StepRemainder, time);
    // Runs even if no whole step fitted, so the bodies also move in calls shorter than a step.
    ForEachBody(cpu, world, [&](Ptr<SimBody> body) { Extrapolate(cpu, world, body, time); });
}
ROUTINE(00E67DD7, Thiscall, AdvanceWorld)

}  // namespace Velmora::Exact::X86

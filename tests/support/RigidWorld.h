// A made-up world with plain bodies, for tests of single steps.
#pragma once

#include <string>
#include <vector>

#include "physics/runtime/layout/SimWorld.h"
#include "physics/translated/world/World.h"
#include "tests/support/ContactProblem.h"

namespace Velmora::Exact::X86 {

// Builds a world in the memory of `Model`, where all bodies share one class table at BodyClass.
// Some slots of the table run real routines, and calls of the others end in OnMissingCall, which
// notes them in Calls. That handler keeps a pointer to this object, so the object must stay where
// it was made.
class RigidWorld {
  public:
    static constexpr u32 Stack = 0x0FF00000, BodyClass = 0x5000;

    Cpu Model;
    Ptr<SimWorld> World;

    RigidWorld() {
        PutSolverConstants(Model);
        Model.Put(Image::Two, F32(2));
        Model.Put(Image::NextAxis, 1);
        Model.Put(Image::NextAxis + 1, 2);
        // Set before Invoke, because the called routine needs a stack.
        Model.esp = Stack;
        Model.Invoke(0xE652C9, Model.Alloc(140));
        World = Ptr<SimWorld>(Model.eax);
        // These two must stay reciprocal. They are set after the routine has run, so that it
        // cannot overwrite them.
        Model.Put(World->*SimWorld::Dt, F32(0.01));
        Model.Put(World->*SimWorld::InvDt, F32(100));

        // Slots that act are recorded; the accessors are those of the PC program.
        for (u32 slot = 0; slot < 43; ++slot) Model.W32(BodyClass + 4 * slot, 0x100 + slot);
        // Must follow the loop above, whose entries it replaces. An entry that stays, such as slot
        // 5 at 0x5014, holds 0x105, and this number leads the handler below back to the slot.
        for (auto [slot, routine] :
             std::initializer_list<std::pair<u32, u32>>{{SimBody::GetPosition, 0xE64606},
                                                        {SimBody::GetLinearVelocity, 0xE6467E},
                                                        {SimBody::PositionPlus, 0xE64794},
                                                        {SimBody::PositionMinus, 0xE64840},
                                                        {SimBody::MinusPosition, 0xE648A2},
                                                        {SimBody::SpeedAlong, 0xE649D4},
                                                        {SimBody::VelocityTimes, 0xE64A11}})
            Model.W32(BodyClass + 4 * slot, routine);
        Model.OnMissingCall = [this](Cpu& cpu, u32 target) {
            // A target below 0x100 wraps around to a huge number, so the one comparison turns away
            // addresses on both sides of the range.
            const u32 slot = target - 0x100;
            if (slot >= 43) return false;
            const bool pair = slot == SimBody::RespondToBody || slot == SimBody::AfterResponse;
            // ecx holds the body whose slot is called. If the second body responds to the first
            // with the flag set, the entry is B, the number of the slot, then A! and a space.
            Calls += Name(cpu.ecx) + std::to_string(slot);
            if (pair || slot == SimBody::Collide) Calls += Name(cpu.Arg(0));
            // Only the low byte of the argument holds the flag.
            if (pair && cpu.Arg(1) & 0xFF) Calls += '!';
            Calls += ' ';
            if (OnSlot) OnSlot(slot);
            // The called side removes its arguments: 8 bytes for two, 4 for one. A wrong number
            // would shift the caller's stack. The arguments have to be read before this.
            cpu.Ret(pair ? 8 : slot == SimBody::Collide ? 4 : 0);
            return true;
        };
    }

    // A body of unit inertia, at rest, last in the world's list.
    Ptr<SimBody> Add(i32 kind, double mass) {
        const Ptr<SimBody> body(Model.Alloc(616));
        Model.Put(body->*SimBody::Class, BodyClass);
        Model.Put(body->*SimBody::Kind, kind);
        Model.Put(body->*SimBody::Active, 1);
        Model.Put(body->*SimBody::Mass, F32(mass));
        // The mass must not be 0, as its inverse is stored too.
        Model.Put(body->*SimBody::InvMass, F32(1 / mass));
        const Mat3 identity{{{F32(1), F32(), F32()}, {F32(), F32(1), F32()}, {F32(), F32(), F32(1)}}};
        Model.Put(body->*SimBody::Rotation, identity);
        Model.Put(body->*SimBody::WorldInvInertia, identity);
        const Ptr<BodyNode> node(Model.Alloc(12)), anchor = World->*SimWorld::Bodies;
        // The list is a ring that is closed by the anchor. The old last node has to be read before
        // the anchor's Prev changes. In an empty ring it is the anchor itself, which then gets
        // both of its links to the new node.
        const Ptr<BodyNode> last = Model.Get(anchor->*BodyNode::Prev);
        Model.Put(node->*BodyNode::Body, body);
        Model.Put(node->*BodyNode::Next, anchor);
        Model.Put(node->*BodyNode::Prev, last);
        Model.Put(last->*BodyNode::Next, node);
        Model.Put(anchor->*BodyNode::Prev, node);
        _bodies.push_back(body);
        return body;
    }

    // The calls of class-table slots so far: body, slot, other body, and ! for a set flag.
    std::string Calls;
    // If set, runs during each recorded call, after its entry in Calls and before the return, so
    // that a test can change the world in the middle of a step.
    std::function<void(u32 slot)> OnSlot;

  private:
    // Names bodies by the order of Add: A for the first, B for the second. An address that did not
    // come from Add gives a question mark.
    std::string Name(u32 body) const {
        for (std::size_t i = 0; i < _bodies.size(); ++i)
            if (_bodies[i].Address == body) return std::string(1, static_cast<char>('A' + i));
        return "?";
    }

    std::vector<Ptr<SimBody>> _bodies;
};

}  // namespace Velmora::Exact::X86

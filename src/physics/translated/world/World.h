// The rigid-body world of the PC program: the list of its bodies, and the two halves of a step.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimWorld.h"

namespace Velmora::Exact::X86 {

// Calls f for each body, in the order in which they were added.
template <class F> void ForEachBody(Cpu& cpu, Ptr<SimWorld> world, F f) {
    const Ptr<BodyNode> anchor = world->*SimWorld::Bodies;
    for (Ptr<BodyNode> node = cpu.Get(anchor->*BodyNode::Next); node != anchor;
         node = cpu.Get(node->*BodyNode::Next))
        f(cpu.Get(node->*BodyNode::Body));
}

// The first half of a step: the bodies collect their forces, find their contacts and add constraint rows.
void UpdateWorld(Cpu& cpu, Ptr<SimWorld> world);

// The second half of a step: solves the constraint rows and moves the bodies. Returns 0.
u32 SolveWorld(Cpu& cpu, Ptr<SimWorld> world);

// Adds a body to the end of the list, and calls its EnterWorld. Returns true.
bool AddBody(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body);
// Removes a body, and calls its LeaveWorld. Returns false if the body is not in this world.
bool RemoveBody(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body);

}  // namespace Velmora::Exact::X86

// The rigid-body world: its bodies, and the two halves of every step.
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

// The first half of a step: the bodies collect forces, find contacts and add constraint rows.
void UpdateWorld(Cpu& cpu, Ptr<SimWorld> world);

// The second half: solves the constraint rows and lets the bodies move. Answers 0.
u32 SolveWorld(Cpu& cpu, Ptr<SimWorld> world);

bool AddBody(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body);
bool RemoveBody(Cpu& cpu, Ptr<SimWorld> world, Ptr<SimBody> body);

}  // namespace Velmora::Exact::X86

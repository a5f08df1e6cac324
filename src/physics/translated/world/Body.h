// The rigid body's own routines.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

Ptr<SimBody> ConstructBody(Cpu& cpu, Ptr<SimBody> body);
Ptr<SimBody> DestroyBody(Cpu& cpu, Ptr<SimBody> body);
Ptr<SimBody> EnterWorld(Cpu& cpu, Ptr<SimBody> body, Ptr<SimWorld> world);
Ptr<SimBody> LeaveWorld(Cpu& cpu, Ptr<SimBody> body, u32 unused = 0);

Ptr<BodyDescription> ConstructDescription(Cpu& cpu, Ptr<BodyDescription> description);
// Takes over mass and shapes, and computes what follows from them.
void SetUpBody(Cpu& cpu, Ptr<SimBody> body, Ptr<BodyDescription> description);
// At rest.
void PlaceBody(Cpu& cpu, Ptr<SimBody> body, Ptr<Vec3> position, Ptr<Mat3> rotation);
// What follows from the body's rotation. A body that is out of this world is switched off instead.
u32 UpdateDerivedState(Cpu& cpu, Ptr<SimBody> body);

// One step of the body, from the forces of the solve.
void IntegrateBody(Cpu& cpu, Ptr<SimBody> body);
void DampBody(Cpu& cpu, Ptr<SimBody> body);

// Volume, and inertia tensor for a mass.
F32 VolumeOf(Cpu& cpu, Ptr<SimShape> shape);
Mat3 InertiaOf(Cpu& cpu, Ptr<SimShape> shape, F32 mass);
// Normals and bounds from vertices and triangles; gives the number of vertices.
u32 FinishHull(Cpu& cpu, Ptr<SimHull> hull);

}  // namespace Velmora::Exact::X86

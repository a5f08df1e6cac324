// The routines that every rigid body of the PC program has, and the mass properties of collision shapes.
#pragma once

#include "physics/runtime/cpu/Routine.h"
#include "physics/runtime/layout/SimBody.h"

namespace Velmora::Exact::X86 {

// ---- Body.cpp: construction, set-up and placing

Ptr<SimBody> ConstructBody(Cpu& cpu, Ptr<SimBody> body);
Ptr<SimBody> DestroyBody(Cpu& cpu, Ptr<SimBody> body);

// Stores in the body to which world it belongs. Only AddBody changes the world's list of bodies.
Ptr<SimBody> EnterWorld(Cpu& cpu, Ptr<SimBody> body, Ptr<SimWorld> world);
// Stores in the body that it belongs to no world. Only RemoveBody changes the world's list of bodies.
Ptr<SimBody> LeaveWorld(Cpu& cpu, Ptr<SimBody> body, u32 unused = 0);

Ptr<BodyDescription> ConstructDescription(Cpu& cpu, Ptr<BodyDescription> description);

// Gives the body the mass and the shapes of a description, and computes its bounds and its inertia. Releases
// the caller's reference to the description.
void SetUpBody(Cpu& cpu, Ptr<SimBody> body, Ptr<BodyDescription> description);

// Moves the body to a position and rotation, where it is at rest.
void PlaceBody(Cpu& cpu, Ptr<SimBody> body, Ptr<Vec3> position, Ptr<Mat3> rotation);

// ---- BodyStep.cpp: motion

// Computes the inverse mass and inertia, and the vertices of the hulls, in physics space from the position
// and the rotation. Resets the position and the rotation of a body with a hull if they are invalid, for
// example because it fell out of the world; it is then inactive until the next call. The result has no
// meaning.
u32 UpdateDerivedState(Cpu& cpu, Ptr<SimBody> body);

// Moves the body by one step, from its accumulated forces, the solver's constraint forces and, if
// TouchedTerrain is 0, gravity.
void IntegrateBody(Cpu& cpu, Ptr<SimBody> body);

// Adds damping forces, which grow with the linear and the angular velocity, to the accumulated force and
// torque.
void DampBody(Cpu& cpu, Ptr<SimBody> body);

// ---- Shapes.cpp: collision shapes

// The volume that decides the shape's share of the body's mass. For a hull, it is the volume of the bounding
// box.
F32 VolumeOf(Cpu& cpu, Ptr<SimShape> shape);

// The inertia tensor of the shape with this mass, in body axes. A hull counts as its bounding box.
Mat3 InertiaOf(Cpu& cpu, Ptr<SimShape> shape, F32 mass);

// Computes the normals and the bounds of a hull from its vertices and triangles. Returns the number of
// vertices.
u32 FinishHull(Cpu& cpu, Ptr<SimHull> hull);

}  // namespace Velmora::Exact::X86

// The contacts between one body and the terrain, or between two bodies.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

inline void AddContact(Cpu& cpu, const Vec3& point, const Vec3& normal, F32 depth) {
    const u8 i = cpu.Get(ContactBuffer::Count);
    cpu.Put(ContactBuffer::Point + i, point);
    cpu.Put(ContactBuffer::Normal + i, normal);
    cpu.Put(ContactBuffer::Depth + i, depth);
    cpu.Put(ContactBuffer::Count, static_cast<u8>(i + 1));
}

// What lies in the way of a hull's triangle.
struct Obstacle {
    Triangle Corners;
    Vec3 Normal;
};

// Adds the one contact of a hull's triangle that cuts an obstacle in the segment from `a` to `b`: at the
// corners that went through it in this step, else in the middle of the segment. `before` is the triangle
// where it was at the start of the step.
void AddCut(Cpu& cpu, Ptr<SimBody> body, const Vec3& a, const Vec3& b, const Triangle& triangle,
            const Triangle& before, const Obstacle& obstacle);

// Drop contacts from number `first` on that nearly repeat an earlier one. With the terrain, of two that face
// each other the one stays that pushes towards the body's own position; bodies have no materials.
void MergeTerrainContacts(Cpu& cpu, u8 first, Ptr<SimBody> body);
void MergeBodyContacts(Cpu& cpu, u8 first);

// The body against the terrain: all its shapes, or one. Sets the body's touch byte.
void FindTerrainContacts(Cpu& cpu, Ptr<SimBody> body);
void CollideHullWithTerrain(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> hull);
void CollideSphereWithTerrain(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> sphere);

// The body against another. Sets the touch bytes of both.
void FindBodyContacts(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other);

}  // namespace Velmora::Exact::X86

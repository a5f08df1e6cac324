// Finds the contacts of a body with the terrain or with another body, and stores them in ContactBuffer.
#pragma once

#include "physics/runtime/layout/SimBody.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

// Appends a contact to ContactBuffer. The caller sets its material.
inline void AddContact(Cpu& cpu, const Vec3& point, const Vec3& normal, F32 depth) {
    const u8 i = cpu.Get(ContactBuffer::Count);
    cpu.Put(ContactBuffer::Point + i, point);
    cpu.Put(ContactBuffer::Normal + i, normal);
    cpu.Put(ContactBuffer::Depth + i, depth);
    cpu.Put(ContactBuffer::Count, static_cast<u8>(i + 1));
}

// A triangle of the terrain, or of another body's hull, that a triangle of the moving hull may cut.
struct Obstacle {
    Triangle Corners;
    Vec3 Normal;
};

// Adds the contact of a hull's triangle that cuts an obstacle along the segment from `a` to `b`. The contact
// lies at the corner of the triangle that passed through the obstacle in this step, or between the corners if
// several did. If none did, it lies in the middle of the segment. `before` is the triangle in its previous
// position.
void AddCutContact(Cpu& cpu, Ptr<SimBody> body, const Vec3& a, const Vec3& b, const Triangle& triangle,
                   const Triangle& before, const Obstacle& obstacle);

// Removes terrain contacts that are nearly equal to an earlier one, among those from index `first` on. If the
// normals of two contacts are opposed, and only one of them points towards the body's position, the other
// contact is removed, too.
void MergeTerrainContacts(Cpu& cpu, u8 first, Ptr<SimBody> body);

// Among the contacts between two bodies from index `first` on, removes those that nearly equal an earlier
// one. The others get the material 0.
void MergeBodyContacts(Cpu& cpu, u8 first);

// Replaces ContactBuffer by the contacts of all the body's shapes with the terrain. Sets TouchedTerrain if
// there are any.
void FindTerrainContacts(Cpu& cpu, Ptr<SimBody> body);

// Appends the contacts of a hull with the terrain to ContactBuffer.
void CollideHullWithTerrain(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> hull);

// Appends the contacts of a sphere with the terrain to ContactBuffer.
void CollideSphereWithTerrain(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> sphere);

// Replaces ContactBuffer by the contacts between two bodies. Sets TouchedBody of both if there are any.
void FindBodyContacts(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other);

}  // namespace Velmora::Exact::X86

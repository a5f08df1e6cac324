// Finds the contacts of a body's shapes with the terrain.
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/Contacts.h"
#include "physics/translated/world/HullMesh.h"
#include "physics/translated/world/SphereContact.h"

namespace Velmora::Exact::X86 {

namespace {

// The material class of a terrain triangle: 2 is ground, and 1 has a fixed friction (see
// ContactResponse.cpp).
u8 MaterialClass(Cpu& cpu, Ptr<TerrainTriangle> triangle) {
    const Ptr<u32> material = cpu.Get(triangle->*TerrainTriangle::Material);
    if (!material) return 0;
    const u32 word = cpu.Get(material);
    return word & 0x100 ? 2 : word >> 4 & 1;
}

Ptr<TerrainTriangle> ListedTriangle(Cpu& cpu, u32 i) { return cpu.Get(TerrainList::Triangles + i); }

Triangle CornersOf(Cpu& cpu, Ptr<TerrainTriangle> triangle) {
    return cpu.Get((triangle->*TerrainTriangle::A).As<Triangle>());
}

void ClearTerrainFlags(Cpu& cpu) {
    const u16 count = cpu.Get(TerrainList::Count);
    for (u16 i = 0; i < count; ++i) cpu.Put(ListedTriangle(cpu, i)->*TerrainTriangle::Flag, 0);
}

// Fills TerrainList with the terrain triangles near the hull's triangles.
void FindTerrainNear(Cpu& cpu, Ptr<SimHull> hull, const HullMesh& mesh) {
    cpu.Put(TerrainList::Count, 0);
    const Ptr<Vec4> vertices = cpu.Get(hull->*SimHull::WorldVertices);
    for (u32 t = 0; t < mesh.TriangleCount(); ++t) {
        const auto& v = mesh.Indices(t).Vertices;
        if (const auto terrain = cpu.Get(TheCollisionWorld))
            CallSlot(cpu, From{0xE60602}, terrain, CollisionWorld::FindNearTriangle, vertices + v[0],
                     vertices + v[1], vertices + v[2], u32{0});
    }
    ClearTerrainFlags(cpu);
}

}  // namespace

void CollideHullWithTerrain(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> shape) {
    const Ptr<SimHull> hull = shape->*SimShape::Hull;
    StackFrame frame(cpu, From{0xE60602});
    HullMesh mesh(cpu, frame, hull);
    FindTerrainNear(cpu, hull, mesh);

    const u8 start = cpu.Get(ContactBuffer::Count);
    UninitialisedHostArray<F32> heights(cpu, frame.Local<F32>(mesh.VertexCount()), mesh.VertexCount());
    TriangleIntersection cut;
    for (u32 i = 0; i < cpu.Get(TerrainList::Count); ++i) {
        const Ptr<TerrainTriangle> triangle = ListedTriangle(cpu, i);
        const Obstacle ground{CornersOf(cpu, triangle), cpu.Get(triangle->*TerrainTriangle::Normal)};
        // Skip the triangle early if the whole hull is on one side of it, which is usually the case.
        bool above = true, below = true;
        for (u32 v = 0; v < mesh.VertexCount(); ++v) {
            heights[v] = F32(Dot(ground.Normal, mesh.Vertex(v) - ground.Corners[0]));
            above &= heights[v] > 0;
            below &= heights[v] < 0;
        }
        if (above || below) continue;

        const PlaneTriangle plane(ground.Corners);
        const u8 first = cpu.Get(ContactBuffer::Count);
        for (u32 t = 0; t < mesh.TriangleCount(); ++t) {
            const auto& v = mesh.Indices(t).Vertices;
            const F32 p = heights[v[0]], q = heights[v[1]], r = heights[v[2]];
            if ((p > 0 && q > 0 && r > 0) || (p < 0 && q < 0 && r < 0)) continue;
            cut.Test(mesh[t], plane, cpu.Get(Constant::Zero));
            if (!cut.Hit) continue;
            cut.ChooseEnds();
            AddCutContact(cpu, body, cut.Ends[0], cut.Ends[1], mesh[t],
                          mesh.Posed(t, cpu.Get(body->*SimBody::Pose)), ground);
        }
        const u8 material = MaterialClass(cpu, triangle);
        for (u8 k = first; k < cpu.Get(ContactBuffer::Count); ++k)
            cpu.Put(ContactBuffer::Material + k, material);
    }
    frame.Leave();
    MergeTerrainContacts(cpu, start, body);
}
ROUTINE(00E60602, Thiscall, CollideHullWithTerrain)

void CollideSphereWithTerrain(Cpu& cpu, Ptr<SimBody> body, Ptr<SimShape> sphere) {
    const F32 radius = cpu.Get(sphere->*SimShape::Radius);
    const Vec3 centre = PositionOf(cpu, body);
    cpu.Put(TerrainList::Count, 0);
    const auto terrain = cpu.Get(TheCollisionWorld);
    if (!terrain) return;
    StackFrame frame(cpu, From{0xE61294});
    const Ptr<Vec3> centreAddress = frame.Local<Vec3>();
    cpu.Put(centreAddress, centre);
    CallSlot(cpu, From{0xE61294}, terrain, CollisionWorld::FindNearSphere, centreAddress, radius, u32{0});
    frame.Leave();
    ClearTerrainFlags(cpu);

    SphereHit hit;
    for (u32 i = 0; i < cpu.Get(TerrainList::Count); ++i) {
        const Ptr<TerrainTriangle> triangle = ListedTriangle(cpu, i);
        hit.Test(CornersOf(cpu, triangle), centre, radius, cpu.Get(Constant::Two),
                 cpu.Get(Constant::NoUpperBound));
        if (!hit.Hit) continue;
        cpu.Put(ContactBuffer::Material + cpu.Get(ContactBuffer::Count), MaterialClass(cpu, triangle));
        AddContact(cpu, hit.Point, cpu.Get(triangle->*TerrainTriangle::Normal), hit.Depth);
    }
}
ROUTINE(00E61294, Thiscall, CollideSphereWithTerrain)

void FindTerrainContacts(Cpu& cpu, Ptr<SimBody> body) {
    cpu.Put(ContactBuffer::Count, 0);
    const auto shapes = body->*SimBody::Shapes;
    for (Ptr<Ptr<SimShape>> element = cpu.Get(shapes).Begin; element != cpu.Get(shapes).End; ++element) {
        const Ptr<SimShape> shape = cpu.Get(element);
        switch (cpu.Get(shape->*SimShape::Kind)) {
            case SimShape::ShapeKind::Hull: CollideHullWithTerrain(cpu, body, shape); break;
            case SimShape::ShapeKind::Sphere: CollideSphereWithTerrain(cpu, body, shape); break;
        }
    }
    if (cpu.Get(ContactBuffer::Count)) cpu.Put(body->*SimBody::TouchedTerrain, 1);
}
ROUTINE(00E62F58, Thiscall, FindTerrainContacts)
ROUTINE(005FC396, Cdecl, ClearTerrainFlags)

}  // namespace Velmora::Exact::X86

// Finds the contacts between the shapes of two bodies.
#include "physics/runtime/layout/Constants.h"
#include "physics/translated/world/BodyQueries.h"
#include "physics/translated/world/Contacts.h"
#include "physics/translated/world/HullMesh.h"
#include "physics/translated/world/SphereContact.h"

namespace Velmora::Exact::X86 {

namespace {

// The triangles of one hull that may touch the other hull. The PC program ignores triangles for which it has
// no space.
class Candidates {
  public:
    static constexpr u32 Capacity = 85;

    u32 Count = 0;
    u32 Triangles[Capacity];

    // Finds the triangles of which `reaches(vertex)` holds for at least one vertex.
    template <class Reaches> void Find(const HullMesh& mesh, Reaches reaches) {
        for (u32 t = 0; t < mesh.TriangleCount() && Count < Capacity; ++t) {
            const auto& v = mesh.Indices(t).Vertices;
            if (reaches(v[0]) || reaches(v[1]) || reaches(v[2])) Triangles[Count++] = t;
        }
    }
};

// Calls the position accessors of both bodies and ignores the results. The PC program does this, too, and the
// accessor of a class could have side effects.
void CallPositionAccessors(Cpu& cpu, Ptr<SimBody> a, Ptr<SimBody> b) {
    PositionOf(cpu, a);
    PositionOf(cpu, b);
}

// Only compares triangles that reach into the other hull along the line between the bodies.
void CollideHulls(Cpu& cpu, Ptr<SimBody> a, Ptr<SimShape> shapeA, Ptr<SimBody> b, Ptr<SimShape> shapeB) {
    const Ptr<SimHull> hullA = shapeA->*SimShape::Hull;
    const Ptr<SimHull> hullB = shapeB->*SimShape::Hull;
    StackFrame frame(cpu, From{0xE61442});
    HullMesh meshA(cpu, frame, hullA), meshB(cpu, frame, hullB);
    CallPositionAccessors(cpu, a, b);
    const Vec3 centre = PositionOf(cpu, a);
    const Vec3 axis = PositionMinus(cpu, b, centre);
    auto along = [&](const HullMesh& mesh, u32 vertex) {
        return F32(Dot(axis, mesh.Vertex(vertex) - centre));
    };
    F32 farthestA = cpu.Get(Constant::NoLowerBound);
    F32 nearestB = cpu.Get(Constant::NoUpperBound);
    for (u32 v = 0; v < cpu.Get(hullA->*SimHull::VertexCount); ++v)
        if (const F32 distance = along(meshA, v); distance > farthestA) farthestA = distance;
    for (u32 v = 0; v < cpu.Get(hullB->*SimHull::VertexCount); ++v)
        if (const F32 distance = along(meshB, v); distance < nearestB) nearestB = distance;

    Candidates candidatesA, candidatesB;
    candidatesA.Find(meshA, [&](u32 v) { return nearestB <= along(meshA, v); });
    candidatesB.Find(meshB, [&](u32 v) { return along(meshB, v) <= farthestA; });

    const u8 first = cpu.Get(ContactBuffer::Count);
    const Mat4 pose = cpu.Get(a->*SimBody::Pose);
    TriangleIntersection cut;
    for (u32 i = 0; i < candidatesA.Count; ++i) {
        const PlaneTriangle& triangle = meshA[candidatesA.Triangles[i]];
        for (u32 j = 0; j < candidatesB.Count; ++j) {
            const u32 other = candidatesB.Triangles[j];
            cut.Test(triangle, meshB[other], cpu.Get(Constant::Zero));
            if (!cut.Hit) continue;
            cut.ChooseEnds();
            const Vec3 normal =
                Rotate(cpu.Get(b->*SimBody::Rotation), cpu.Get(cpu.Get(hullB->*SimHull::Normals) + other));
            // Like the PC program, this passes the previous corners of triangle i, although those of
            // candidate i would be correct.
            AddCutContact(cpu, a, cut.Ends[0], cut.Ends[1], triangle, meshA.Posed(i, pose),
                          {meshB[other], normal});
        }
    }
    frame.Leave();
    MergeBodyContacts(cpu, first);
}

// The sphere's centre is the position of the body `centreOf`, which is not always the body with the sphere.
void CollideSphereWithHull(Cpu& cpu, Ptr<SimBody> centreOf, Ptr<SimShape> sphere, Ptr<SimBody> body,
                           Ptr<SimShape> shape) {
    const F32 radius = cpu.Get(sphere->*SimShape::Radius);
    const Vec3 centre = CopyOfPosition(cpu, centreOf);
    const Ptr<SimHull> hull = shape->*SimShape::Hull;
    const Ptr<Vec3> vertices = cpu.Get(hull->*SimHull::Vertices);
    const Ptr<HullTriangle> triangles = cpu.Get(hull->*SimHull::Triangles);
    SphereHit hit;
    for (u32 t = 0; t < cpu.Get(hull->*SimHull::TriangleCount); ++t) {
        Triangle triangle;
        const HullTriangle indices = cpu.Get(triangles + t);
        for (int corner = 0; corner < 3; ++corner)
            triangle.Corners[corner] = PositionPlus(
                cpu, body,
                Rotate(cpu.Get(body->*SimBody::Rotation), cpu.Get(vertices + indices.Vertices[corner])));
        hit.Test(triangle, centre, radius, cpu.Get(Constant::Two), cpu.Get(Constant::NoUpperBound));
        if (!hit.Hit) continue;
        cpu.Put(ContactBuffer::Material + cpu.Get(ContactBuffer::Count), 0);
        AddContact(cpu, hit.Point, cpu.Get(cpu.Get(hull->*SimHull::Normals) + t), hit.Depth);
    }
}

void CollideShapes(Cpu& cpu, Ptr<SimBody> a, Ptr<SimShape> shapeA, Ptr<SimBody> b, Ptr<SimShape> shapeB) {
    using enum SimShape::ShapeKind;
    const auto kindA = cpu.Get(shapeA->*SimShape::Kind);
    const auto kindB = cpu.Get(shapeB->*SimShape::Kind);
    if (kindA == Hull && kindB == Hull) {
        CollideHulls(cpu, a, shapeA, b, shapeB);
    } else if (kindA == Hull && kindB == Sphere) {
        const u8 first = cpu.Get(ContactBuffer::Count);
        CollideSphereWithHull(cpu, a, shapeB, a, shapeA);
        for (u8 k = first; k < cpu.Get(ContactBuffer::Count); ++k)
            cpu.Put(ContactBuffer::Normal + k, -cpu.Get(ContactBuffer::Normal + k));
    } else if (kindA == Sphere && kindB == Hull) {
        CollideSphereWithHull(cpu, a, shapeA, b, shapeB);
    }
}

}  // namespace

void FindBodyContacts(Cpu& cpu, Ptr<SimBody> body, Ptr<SimBody> other) {
    cpu.Put(ContactBuffer::Count, 0);
    CallPositionAccessors(cpu, body, other);
    const auto shapes = cpu.Get(body->*SimBody::Shapes);
    const auto otherShapes = cpu.Get(other->*SimBody::Shapes);
    for (auto a = shapes.Begin; a != shapes.End; ++a)
        for (auto b = otherShapes.Begin; b != otherShapes.End; ++b)
            CollideShapes(cpu, body, cpu.Get(a), other, cpu.Get(b));
    if (!cpu.Get(ContactBuffer::Count)) return;
    cpu.Put(body->*SimBody::TouchedBody, 1);
    cpu.Put(other->*SimBody::TouchedBody, 1);
}
ROUTINE(00E63AC4, Thiscall, FindBodyContacts)

namespace {

void HullAgainstHull(Cpu& cpu, Ptr<SimBody> /*self*/, Ptr<SimBody> a, Ptr<SimShape> shapeA, Ptr<SimBody> b,
                     Ptr<SimShape> shapeB) {
    CollideHulls(cpu, a, shapeA, b, shapeB);
}

void SphereAgainstHull(Cpu& cpu, Ptr<SimBody> self, Ptr<SimBody> /*sphereBody*/, Ptr<SimShape> sphere,
                       Ptr<SimBody> body, Ptr<SimShape> hull) {
    CollideSphereWithHull(cpu, self, sphere, body, hull);
}

// Does nothing, so spheres pass through each other.
void SphereAgainstSphere(Cpu&, Ptr<SimBody>, Ptr<SimBody>, Ptr<SimShape>, Ptr<SimBody>, Ptr<SimShape>) {}

}  // namespace

ROUTINE(00E61442, Thiscall, HullAgainstHull)
ROUTINE(00E62049, Thiscall, SphereAgainstHull)
ROUTINE(00E621E6, Thiscall, SphereAgainstSphere)

}  // namespace Velmora::Exact::X86

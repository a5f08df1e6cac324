// A rigid-body world with simple bodies, for tests and benchmarks of single steps of the physics.
#pragma once

#include <string>
#include <vector>

#include "physics/runtime/layout/Routines.h"
#include "physics/runtime/layout/SimWorld.h"
#include "physics/runtime/layout/Terrain.h"
#include "physics/translated/world/HullMesh.h"
#include "physics/translated/world/World.h"
#include "standins/physics/ContactProblem.h"

namespace Velmora::Exact::X86 {

// Builds a small physics world in the memory of an emulated x86 machine, so that routines of the
// program can run on bodies made from C++. The constructor writes constants, runs the routine that
// constructs the world and fills the vtable; Add then links bodies into the world, SetBox or
// SetSphere gives them a shape, and Place needs the hull that SetBox has made. Calls to addresses
// without a routine end in the handler OnMissingCall, which answers terrain queries and records
// vtable slots. The handler holds a pointer to this object, so the object must stay where it was
// constructed.
class RigidWorld {
  public:
    // Fixed addresses in the memory of the machine. The 43 slots of the body vtable take 4 bytes
    // each and end before 0x50AC, so they stay clear of the terrain vtable.
    static constexpr u32 Stack = 0x0FF00000, BodyVtable = 0x5000, TerrainVtable = 0x5200;

    Cpu Machine;
    Ptr<SimWorld> World;

    RigidWorld() {
        PutSolverConstants(Machine);
        Machine.Put(Constant::Two, F32(2));
        Machine.Put(Constant::NextAxis, 1);
        Machine.Put(Constant::NextAxis + 1, 2);
        Machine.Put(Ptr<F32>(0x107A5AC), F32(0.2));    // correction rate of body contacts
        Machine.Put(Ptr<F32>(0x10888A8), F32(0.001));  // squared distance below which normals are equal
        Machine.Put(Ptr<F32>(0x10E8468), F32(-0.5));   // for merging contacts: cosine of opposed normals
        Machine.Put(Ptr<double>(0x108A018), 1e-6);     // least squared sliding speed
        // Comes before Invoke, because the routine needs a stack for its arguments and return
        // address.
        Machine.esp = Stack;
        Machine.Invoke(Routines::ConstructWorld, Machine.Alloc(140));
        // The routine leaves the address of the constructed world in eax.
        World = Ptr<SimWorld>(Machine.eax);
        // Dt and InvDt must stay reciprocal: 0.01 * 100 = 1. Change both together.
        Machine.Put(World->*SimWorld::Dt, F32(0.01));
        Machine.Put(World->*SimWorld::InvDt, F32(100));

        // The vtable of the bodies: accessors are the routines of the PC program, calls of the other slots
        // are recorded in Calls.
        for (u32 slot = 0; slot < 43; ++slot) Machine.W32(BodyVtable + 4 * slot, 0x100 + slot);
        // Runs after the loop, to replace the placeholders 0x100 + slot of these accessors. Their
        // calls reach a routine and so do not appear in Calls.
        for (auto [slot, routine] : std::initializer_list<std::pair<u32, u32>>{
                 {SimBody::GetPosition, Routines::GetPosition},
                 {SimBody::GetLinearVelocity, Routines::GetLinearVelocity},
                 {SimBody::PositionPlus, Routines::PositionPlus},
                 {SimBody::PositionMinus, Routines::PositionMinus},
                 {SimBody::MinusPosition, Routines::MinusPosition},
                 {SimBody::SpeedAlong, Routines::SpeedAlong},
                 {SimBody::VelocityTimes, Routines::VelocityTimes}})
            Machine.W32(BodyVtable + 4 * slot, routine);
        Machine.OnMissingCall = [this](Cpu& cpu, u32 target) {
            if (target == TriangleQuery || target == SphereQuery) {
                ListTerrain();
                // The called function removes its own arguments from the stack: four words for the
                // triangle query, three for the sphere query. A wrong number would shift the stack
                // of the caller.
                cpu.Ret(target == TriangleQuery ? 16 : 12);
                return true;
            }
            // Target 0x105 gives slot 5. The subtraction is unsigned, so a target below 0x100
            // wraps to a huge number, and the next line rejects it too.
            const u32 slot = target - 0x100;
            if (slot >= 43) return false;
            const bool pair = slot == SimBody::RespondToBody || slot == SimBody::AfterResponse;
            Calls += Name(cpu.ecx) + std::to_string(slot);
            if (pair || slot == SimBody::Collide) Calls += Name(cpu.Arg(0));
            // The flag is a bool in a 32-bit word, so just its low byte counts.
            if (pair && cpu.Arg(1) & 0xFF) Calls += '!';
            Calls += ' ';
            // Runs before Ret, while ecx and the arguments of the call are still in place, and
            // after the call has been added to Calls.
            if (OnSlot) OnSlot(slot);
            // Removes the arguments: the other body and the flag for a pair, the other body alone
            // for Collide, nothing otherwise.
            cpu.Ret(pair ? 8 : slot == SimBody::Collide ? 4 : 0);
            return true;
        };
    }

    // Adds a body at rest to the world, with the identity as its inertia.
    Ptr<SimBody> Add(i32 kind, double mass) {
        const Ptr<SimBody> body(Machine.Alloc(616));
        Machine.Put(body->*SimBody::VtablePointer, BodyVtable);
        Machine.Put(body->*SimBody::Kind, kind);
        Machine.Put(body->*SimBody::Active, 1);
        Machine.Put(body->*SimBody::Mass, F32(mass));
        // A mass of 2 gives 0.5, and an infinite mass gives 0. The mass must not be 0.
        Machine.Put(body->*SimBody::InvMass, F32(1 / mass));
        const Mat3 identity{{{F32(1), F32(), F32()}, {F32(), F32(1), F32()}, {F32(), F32(), F32(1)}}};
        Machine.Put(body->*SimBody::Rotation, identity);
        Machine.Put(body->*SimBody::WorldInvInertia, identity);
        const Ptr<BodyNode> node(Machine.Alloc(12));
        const Ptr<BodyNode> anchor = World->*SimWorld::Bodies;
        // The list is circular, with the anchor before its first and after its last node. The old
        // last node must be read here, because the new node takes its place in the anchor below.
        const Ptr<BodyNode> last = Machine.Get(anchor->*BodyNode::Prev);
        Machine.Put(node->*BodyNode::Body, body);
        Machine.Put(node->*BodyNode::Next, anchor);
        Machine.Put(node->*BodyNode::Prev, last);
        Machine.Put(last->*BodyNode::Next, node);
        Machine.Put(anchor->*BodyNode::Prev, node);
        // The order of this list gives the bodies their letters in Calls.
        _bodies.push_back(body);
        return body;
    }

    // Gives the body a box as its hull. `half` is half the size of the box.
    void SetBox(Ptr<SimBody> body, const Vec3& half) {
        const Ptr<SimShape> shape(Machine.Alloc(SimShape::Size));
        const Ptr<SimHull> hull = shape->*SimShape::Hull;
        // The sizes are 12 bytes for a vertex or normal and 6 for a triangle, which holds three
        // vertex indices.
        const Ptr<Vec3> vertices(Machine.Alloc(8 * 12));
        const Ptr<Vec3> normals(Machine.Alloc(12 * 12));
        const Ptr<HullTriangle> triangles(Machine.Alloc(12 * 6));
        for (u32 i = 0; i < 8; ++i)
            Machine.Put(vertices + i, {F32(i & 1 ? half.x : -half.x), F32(i & 2 ? half.y : -half.y),
                                       F32(i & 4 ? half.z : -half.z)});
        u32 count = 0;
        // Two triangles for each face. Bits 0, 1 and 2 of a vertex index choose the positive side
        // in x, y and z, so vertex 5 is (x, -y, z). The order of the corners makes the normals
        // point outwards: {0, 2, 1} has edges along +y and +x, whose cross product points along
        // -z. Each component of `half` must be positive, or edges vanish and leave no normal.
        for (const HullTriangle& t : std::initializer_list<HullTriangle>{{{0, 2, 1}},
                                                                         {{1, 2, 3}},
                                                                         {{4, 5, 6}},
                                                                         {{5, 7, 6}},
                                                                         {{0, 1, 4}},
                                                                         {{1, 5, 4}},
                                                                         {{2, 6, 3}},
                                                                         {{3, 6, 7}},
                                                                         {{0, 4, 2}},
                                                                         {{2, 4, 6}},
                                                                         {{1, 3, 5}},
                                                                         {{3, 7, 5}}}) {
            auto corner = [&](int i) { return Machine.Get(vertices + t.Vertices[i]); };
            Machine.Put(normals + count, Normalised(Cross(corner(1) - corner(0), corner(2) - corner(0))));
            // A normal has the same index as its triangle, so `count` may advance only after both
            // are stored.
            Machine.Put(triangles + count++, t);
        }
        Machine.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Hull);
        Machine.Put(hull->*SimHull::VertexCount, 8);
        Machine.Put(hull->*SimHull::Vertices, vertices);
        Machine.Put(hull->*SimHull::TriangleCount, 12);
        Machine.Put(hull->*SimHull::Triangles, triangles);
        Machine.Put(hull->*SimHull::Normals, normals);
        // Reserves 16 bytes for each vertex in world space. Place fills them, so call it before a
        // step that reads them.
        Machine.Put(hull->*SimHull::WorldVertices, Ptr<Vec4>(Machine.Alloc(8 * 16)));
        AddShape(body, shape);
    }

    // Gives the body a sphere as its shape. It sets no hull, so Place is not meant for such a
    // body.
    void SetSphere(Ptr<SimBody> body, double radius) {
        const Ptr<SimShape> shape(Machine.Alloc(SimShape::Size));
        Machine.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Sphere);
        Machine.Put(shape->*SimShape::Radius, F32(radius));
        AddShape(body, shape);
    }

    // Places a body with a hull at `position`. `before` is its position in the last step, which Pose keeps.
    void Place(Ptr<SimBody> body, const Vec3& position, const Vec3& before) {
        const Mat3 rotation = Machine.Get(body->*SimBody::Rotation);
        Machine.Put(body->*SimBody::Position, position);
        // Position gets the new place and Pose the old one, so the two differ by the movement of
        // the last step.
        Machine.Put(body->*SimBody::Pose, ToMat4(PoseOf(rotation, before)));
        // Reads the first shape of the body, so SetBox must have run before. With the identity as
        // rotation, vertex (1, 1, 1) of a body at (0, 5, 0) ends up at (1, 6, 1).
        const Ptr<SimHull> hull = Machine.Get(Machine.Get(body->*SimBody::Shapes).Begin)->*SimShape::Hull;
        for (u32 i = 0; i < Machine.Get(hull->*SimHull::VertexCount); ++i)
            Machine.Put(Machine.Get(hull->*SimHull::WorldVertices) + i,
                        Transform(ToMat4(PoseOf(rotation, position)),
                                  Machine.Get(Machine.Get(hull->*SimHull::Vertices) + i)));
    }

    // Adds a terrain triangle, which all queries will find.
    void AddTerrain(const Triangle& corners, u32 material) {
        const Ptr<TerrainTriangle> triangle(Machine.Alloc(TerrainTriangle::Size));
        // Writes the three corners as one block that starts at field A.
        Machine.Put((triangle->*TerrainTriangle::A).As<Triangle>(), corners);
        Machine.Put(triangle->*TerrainTriangle::Normal,
                    Normalised(Cross(corners[1] - corners[0], corners[2] - corners[0])));
        // The triangle stores a pointer to its material, not the number, so the number needs a
        // word of its own.
        const Ptr<u32> word(Machine.Alloc(4));
        Machine.Put(word, material);
        Machine.Put(triangle->*TerrainTriangle::Material, word);
        _terrain.push_back(triangle);
        // Makes a collision world at 0x5300 whose first word points to the vtable. Further
        // triangles write the same values again, which changes nothing.
        Machine.W32(TheCollisionWorld.Address, 0x5300);
        Machine.W32(0x5300, TerrainVtable);
        Machine.W32(TerrainVtable + 4 * CollisionWorld::FindNearTriangle, TriangleQuery);
        Machine.W32(TerrainVtable + 4 * CollisionWorld::FindNearSphere, SphereQuery);
    }

    // The recorded calls of vtable slots, separated by spaces. Each has the letter of the body, the number of
    // the slot, the letter of the other body if there is one, and ! if one of the two is a sensor.
    std::string Calls;
    std::function<void(u32 slot)> OnSlot;  // called for each recorded slot, if it is set

  private:
    // Must lie outside 0x100 to 0x12A, the placeholders of the body slots.
    static constexpr u32 TriangleQuery = 0x200, SphereQuery = 0x201;

    void AddShape(Ptr<SimBody> body, Ptr<SimShape> shape) {
        const Ptr<Ptr<SimShape>> list(Machine.Alloc(4));
        Machine.Put(list, shape);
        // Begin, end and end of capacity of a list with one element. A second call replaces the
        // shape of the body instead of adding one.
        Machine.Put(body->*SimBody::Shapes, {list, list + 1, list + 1});
    }

    void ListTerrain() {
        // A count above 0 means that the list is already filled, so a second query adds no
        // duplicates. The list is written again once the count is back at 0.
        if (Machine.Get(TerrainList::Count)) return;
        // The count has 16 bits, so there may be at most 65535 triangles.
        Machine.Put(TerrainList::Count, static_cast<u16>(_terrain.size()));
        for (u32 i = 0; i < _terrain.size(); ++i) Machine.Put(TerrainList::Triangles + i, _terrain[i]);
    }

    // Returns A for the body that was added first, B for the second and so on, or ? for an address
    // that did not come from Add.
    std::string Name(u32 body) const {
        for (std::size_t i = 0; i < _bodies.size(); ++i)
            if (_bodies[i].Address == body) return std::string(1, static_cast<char>('A' + i));
        return "?";
    }

    std::vector<Ptr<SimBody>> _bodies;
    std::vector<Ptr<TerrainTriangle>> _terrain;
};

}  // namespace Velmora::Exact::X86

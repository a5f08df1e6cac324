// Collision shapes: their volume and inertia, and the construction of hulls from a description.
#include <algorithm>

#include "physics/runtime/layout/Constants.h"
#include "physics/translated/lib/Boxes.h"
#include "physics/translated/lib/NewAndDelete.h"
#include "physics/translated/lib/PropertyValues.h"
#include "physics/translated/world/Body.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> SphereFactor{0x1080CF4}, Pi{0x10E83A4};

// The moment of inertia of a box about one of its axes. a and b are its sizes along the other two axes.
F32 BoxMoment(Cpu& cpu, F32 a, F32 b, F32 mass) {
    const F32 quarter = cpu.Get(Constant::Quarter);
    const F32 three = cpu.Get(Constant::Three);
    return F32(((a * a) * quarter + (b * b) * quarter) * mass / three);
}

// The inertia tensor of a box about the origin of the body's axes.
Mat3 BoxInertia(Cpu& cpu, const Box& box, F32 mass) {
    const Vec3 e = box.high - box.low;
    const Vec3 c = (box.high + box.low) * cpu.Get(Constant::Half);
    auto moment = [&](F32 ea, F32 eb, F32 ca, F32 cb) {
        return F32(BoxMoment(cpu, ea, eb, mass) + F32((ca * ca + cb * cb) * mass));
    };
    auto product = [&](F32 ca, F32 cb) { return Negate(F32(ca * cb * mass)); };
    const F32 xy = product(c.x, c.y);
    const F32 xz = product(c.x, c.z);
    const F32 yz = product(c.y, c.z);
    return {{{moment(e.y, e.z, c.y, c.z), xy, xz},
             {xy, moment(e.x, e.z, c.x, c.z), yz},
             {xz, yz, moment(e.x, e.y, c.x, c.y)}}};
}

}  // namespace

// The PC program's volume of a sphere is proportional to its radius, not to the cube of the radius.
F32 VolumeOf(Cpu& cpu, Ptr<SimShape> shape) {
    switch (cpu.Get(shape->*SimShape::Kind)) {
        case SimShape::ShapeKind::Hull: {
            const Box box = cpu.Get((shape->*SimShape::Hull)->*SimHull::Bounds);
            const Vec3 e = box.high - box.low;
            return F32((e.x * e.y) * e.z);
        }
        case SimShape::ShapeKind::Sphere: {
            const F32 radius = cpu.Get(shape->*SimShape::Radius);
            return F32((cpu.Get(SphereFactor) * radius) * cpu.Get(Pi) / cpu.Get(Constant::Three));
        }
    }
    return F32();
}
ROUTINE(00E5F8FA, Thiscall, VolumeOf)

Mat3 InertiaOf(Cpu& cpu, Ptr<SimShape> shape, F32 mass) {
    switch (cpu.Get(shape->*SimShape::Kind)) {
        case SimShape::ShapeKind::Hull:
            return BoxInertia(cpu, cpu.Get((shape->*SimShape::Hull)->*SimHull::Bounds), mass);
        case SimShape::ShapeKind::Sphere: {
            const F32 radius = cpu.Get(shape->*SimShape::Radius);
            const F32 moment((mass * cpu.Get(Constant::Half)) * F32(radius * radius));
            return {{{moment, F32(), F32()}, {F32(), moment, F32()}, {F32(), F32(), moment}}};
        }
    }
    return cpu.Get(Constant::ZeroMatrix);
}

static Ptr<Mat3> StoreInertiaOf(Cpu& cpu, Ptr<SimShape> shape, Ptr<Mat3> out, F32 mass) {
    cpu.Put(out, InertiaOf(cpu, shape, mass));
    return out;
}
ROUTINE(00E5F969, Thiscall, StoreInertiaOf)

u32 FinishHull(Cpu& cpu, Ptr<SimHull> hull) {
    const auto vertices = cpu.Get(hull->*SimHull::Vertices);
    const auto triangles = cpu.Get(hull->*SimHull::Triangles);
    const auto normals = cpu.Get(hull->*SimHull::Normals);
    for (u32 i = 0; i < cpu.Get(hull->*SimHull::TriangleCount); ++i) {
        const HullTriangle t = cpu.Get(triangles + i);
        auto corner = [&](int k) { return cpu.Get(vertices + t.Vertices[k]); };
        cpu.Put(normals + i, Normalised(Cross(corner(1) - corner(0), corner(2) - corner(0))));
    }
    Box bounds = cpu.Get(Constant::EmptyBox);
    const u32 count = cpu.Get(hull->*SimHull::VertexCount);
    for (u32 i = 0; i < count; ++i) Grow(bounds, cpu.Get(vertices + i));
    cpu.Put(hull->*SimHull::Bounds, bounds);
    return count;
}
ROUTINE(00E64BEC, Thiscall, FinishHull)

namespace {

// The names in the description of a hull, which is a tree of properties: counts of vertices and triangles,
// and a child for each vertex and each triangle.
constexpr Ptr<u16> HullType{0x107F060}, VertexName{0x108B9CC}, TriangleName{0x108B9C0}, NumberName{0x108B9BC},
    PositionName{0x107F958};
constexpr Ptr<u16> CornerNames[] = {Ptr<u16>(0x108B9B4), Ptr<u16>(0x108B9AC), Ptr<u16>(0x108B9A4)};
constexpr From Building{0xE5F1CA};

bool IsNamed(Cpu& cpu, Ptr<PropertyNode> node, Ptr<u16> name) {
    return CompareText(cpu, node->*PropertyNode::Name, name) == 0;
}

// Calls f with the name of a property and the address of its default value, 0.
template <class T, class F> auto ReadProperty(Cpu& cpu, Ptr<u16> name, F f) {
    return WithLiteral(cpu, Building, name, [&](Ptr<WideString> string) {
        StackFrame frame(cpu, Building);
        const auto zero = frame.Local<u32>();
        cpu.Put(zero, 0);
        const auto value = f(string, zero.As<T>());
        frame.Leave();
        return value;
    });
}

u16 ReadU16(Cpu& cpu, Ptr<PropertyNode> node, Ptr<u16> name) {
    return static_cast<u16>(ReadProperty<u16>(cpu, name, [&](Ptr<WideString> string, Ptr<u16> fallback) {
        return PropertyU16(cpu, node, string, fallback);
    }));
}

u32 ReadNumber(Cpu& cpu, Ptr<PropertyNode> node) {
    return ReadProperty<u32>(cpu, NumberName, [&](Ptr<WideString> string, Ptr<u32> fallback) {
        return PropertyU32(cpu, node, string, fallback);
    });
}

Vec3 ReadPosition(Cpu& cpu, Ptr<PropertyNode> node) {
    return WithLiteral(cpu, Building, PositionName, [&](Ptr<WideString> string) {
        StackFrame frame(cpu, Building);
        const auto out = frame.Local<Vec3>();
        const Vec3 position = cpu.Get(PropertyVector(cpu, node, out, string, Constant::ZeroVector));
        frame.Leave();
        return position;
    });
}

template <class T> Ptr<T> MakeArray(Cpu& cpu, u32 count) {
    return NewArray<T>(cpu, Building, count * u32{sizeof(T)});
}

void BuildHull(Cpu& cpu, Ptr<SimHull> hull, Ptr<PropertyNode> definition, const Vec3& offset,
               const Mat3& rotation) {
    const u16 vertexCount = ReadU16(cpu, definition, VertexName);
    cpu.Put(hull->*SimHull::VertexCount, vertexCount);
    const auto vertices = MakeArray<Vec3>(cpu, vertexCount);
    cpu.Put(hull->*SimHull::Vertices, vertices);
    const u16 triangleCount = ReadU16(cpu, definition, TriangleName);
    cpu.Put(hull->*SimHull::TriangleCount, triangleCount);
    const auto triangles = MakeArray<HullTriangle>(cpu, triangleCount);
    cpu.Put(hull->*SimHull::Triangles, triangles);
    cpu.Put(hull->*SimHull::Normals, MakeArray<Vec3>(cpu, triangleCount));
    cpu.Put(hull->*SimHull::WorldVertices, MakeArray<Vec4>(cpu, vertexCount));

    const auto children = definition->*PropertyNode::Children;
    for (auto element = cpu.Get(children).Begin; element != cpu.Get(children).End; ++element) {
        const auto child = cpu.Get(element);
        if (IsNamed(cpu, child, VertexName)) {
            const u32 i = ReadNumber(cpu, child);
            if (i < vertexCount) cpu.Put(vertices + i, ReadPosition(cpu, child) + offset);
        } else if (IsNamed(cpu, child, TriangleName)) {
            const u32 i = ReadNumber(cpu, child);
            if (i >= triangleCount) continue;
            HullTriangle triangle;
            for (int k = 0; k < 3; ++k) triangle.Vertices[k] = ReadU16(cpu, child, CornerNames[k]);
            const bool isValid =
                std::ranges::all_of(triangle.Vertices, [&](u16 v) { return v < vertexCount; });
            if (isValid) cpu.Put(triangles + i, triangle);
        }
    }
    for (u32 i = 0; i < vertexCount; ++i) cpu.Put(vertices + i, Rotate(rotation, cpu.Get(vertices + i)));
    FinishHull(cpu, hull);
}

}  // namespace

// Gives the shape a hull if the definition describes one. Skips vertices and triangles whose number is not
// below their count, and triangles with an invalid corner. Releases the caller's reference to the definition.
static void BuildShape(Cpu& cpu, Ptr<SimShape> shape, Ptr<PropertyNode> definition, Vec3 offset,
                       Ptr<Mat3> rotation) {
    if (IsNamed(cpu, definition, HullType)) {
        cpu.Put(shape->*SimShape::Kind, SimShape::ShapeKind::Hull);
        BuildHull(cpu, shape->*SimShape::Hull, definition, offset, cpu.Get(rotation));
    }
    ReleaseReference(cpu, Building, definition);
}
ROUTINE(00E5F1CA, Thiscall, BuildShape)

}  // namespace Velmora::Exact::X86

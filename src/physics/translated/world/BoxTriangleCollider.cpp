#include "physics/translated/world/BoxTriangleCollider.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> EdgeBias{0x1085444};

F32 Least(F32 a, F32 b) { return a < b ? a : b; }
F32 Most(F32 a, F32 b) { return b < a ? a : b; }

// How far box and triangle overlap along an axis, which turns to the side of the lesser overlap; negative
// where they don't.
F32 Overlap(F32 least, F32 most, F32 reach, Vec3& axis) {
    const F32 low = F32(reach - least), high = F32(most + reach);
    if (low < 0 || high < 0) return F32(-1);
    if (!(high < low)) return low;
    axis = -axis;
    return high;
}

}  // namespace

void BoxTriangleCollider::Run(Cpu& cpu) {
    if (FindBestAxis(cpu) && BestAxis != 0) AddContacts(cpu);
}

// Among equal depths the first axis stays.
void BoxTriangleCollider::KeepIfLess(F32 depth, const Vec3& normal, i32 number) {
    if (!(depth < BestDepth)) return;
    BestNormal = normal;
    BestAxis = number;
    BestDepth = depth;
}

bool BoxTriangleCollider::TestNormal(F32 at, F32 reach, const Vec3& axis, i32 number) {
    const F32 depth = F32(reach + at);
    if (depth < 0) return false;
    if (const F32 length = Length(axis); length > 0) {
        const F32 inverse = F32(1 / length);
        KeepIfLess(F32(depth * inverse), -axis * inverse, number);
    }
    return true;
}

bool BoxTriangleCollider::TestFace(F32 at0, F32 at1, F32 at2, F32 reach, const Vec3& axis, i32 number) {
    Vec3 normal = axis;
    const F32 depth = Overlap(Least(at0, Least(at1, at2)), Most(at0, Most(at1, at2)), reach, normal);
    if (depth < 0) return false;
    KeepIfLess(depth, normal, number);
    return true;
}

// An edge has to be better by the images' factor.
bool BoxTriangleCollider::TestEdge(Cpu& cpu, F32 at0, F32 at1, F32 reach, const Vec3& axis, i32 number) {
    Vec3 normal = axis;
    const bool ordered = at0 < at1;
    F32 depth = Overlap(ordered ? at0 : at1, ordered ? at1 : at0, reach, normal);
    if (depth < 0) return false;
    if (const F32 length = Length(normal); length > 0) {
        const F32 inverse = F32(1 / length);
        depth = F32(depth * inverse);
        if (depth * cpu.Get(EdgeBias) < BestDepth) {
            BestNormal = normal * inverse;
            BestAxis = number;
            BestDepth = depth;
        }
    }
    return true;
}

bool BoxTriangleCollider::FindBestAxis(Cpu& cpu) {
    BestAxis = 0;
    ExitAxis = -1;
    BestDepth = cpu.Get(Constant::NoUpperBound);
    Edge[0] = Vert[1] - Vert[0];
    Edge[1] = Vert[2] - Vert[0];
    Edge[2] = Edge[1] - Edge[0];
    TriNormal = Cross(Edge[0], Edge[1]);

    const Vec3 offset = Vert[0] - BoxPos;
    const Vec3 axes[3] = {Column(BoxRot, 0), Column(BoxRot, 1), Column(BoxRot, 2)};
    auto along = [](const Vec3& a, const Vec3& b) { return Abs(F32(Dot(a, b))); };
    auto separates = [this](bool overlap, i32 number) {
        if (!overlap) ExitAxis = number;
        return !overlap;
    };

    const F32 reach = F32(along(TriNormal, axes[0]) * HalfSize[0] + along(TriNormal, axes[1]) * HalfSize[1] +
                          along(TriNormal, axes[2]) * HalfSize[2]);
    if (separates(TestNormal(F32(Dot(TriNormal, offset)), reach, TriNormal, 1), 1)) return false;

    for (i32 i = 0; i < 3; ++i) {
        const F32 at = F32(Dot(axes[i], offset));
        const F32 at1 = F32(Dot(axes[i], Edge[0]) + at), at2 = F32(Dot(axes[i], Edge[1]) + at);
        if (separates(TestFace(at, at1, at2, HalfSize[i], axes[i], 2 + i), 2 + i)) return false;
    }
    for (i32 i = 0; i < 3; ++i) {
        const int m = i == 0 ? 1 : 0, n = i == 2 ? 1 : 2;
        for (i32 j = 0; j < 3; ++j) {
            const Vec3 axis = Cross(axes[i], Edge[j]);
            const F32 at = F32(Dot(axis, offset));
            const double height = Dot(axes[i], TriNormal);
            const F32 edgeReach =
                F32(along(axes[n], Edge[j]) * HalfSize[m] + HalfSize[n] * along(axes[m], Edge[j]));
            const i32 number = 5 + 3 * i + j;
            const F32 other = F32(j == 0 ? height + at : at - height);
            if (separates(TestEdge(cpu, at, other, edgeReach, axis, number), number)) return false;
        }
    }
    return true;
}

namespace {

// What lies on the inner side: normal . point + w >= 0.
struct Plane {
    Vec3 Normal;
    F32 w;

    F32 Distance(const Vec3& p) const { return F32(Dot(Normal, p) + w); }
};

// Calls keep for each corner of the part of a polygon that lies inside the plane.
template <class Corner, class Keep>
void ClipPolygon(i32 count, Corner corner, const Plane& plane, Keep keep) {
    for (i32 i = 0, last = count - 1; i < count; last = i++) {
        const Vec3 a = corner(last), b = corner(i);
        const F32 da = plane.Distance(a), db = plane.Distance(b);
        if (da >= 0) keep(a);
        if ((da > 0 && db < 0) || (da < 0 && db > 0)) keep(a - (a - b) * da / F32(da - db));
    }
}

// Convex polygons stay far below this.
class Polygon {
  public:
    Polygon(std::initializer_list<Vec3> corners) {
        for (const Vec3& corner : corners) Add(corner);
    }

    void Clip(const Plane& plane) {
        Polygon inside{};
        ClipPolygon(
            _count, [this](i32 i) { return _corners[i]; }, plane, [&](const Vec3& p) { inside.Add(p); });
        *this = inside;
    }

    const Vec3* begin() const { return _corners; }
    const Vec3* end() const { return _corners + _count; }

  private:
    void Add(const Vec3& corner) {
        if (_count < 9) _corners[_count++] = corner;
    }

    Vec3 _corners[9];
    i32 _count = 0;
};

// Where two lines of unit directions are closest, in steps along them; at their starts when parallel.
struct ClosestSteps {
    F32 A, B;
    bool Found = false;

    ClosestSteps(const Vec3& a, const Vec3& alongA, const Vec3& b, const Vec3& alongB) {
        const Vec3 between = b - a;
        const F32 cosine = F32(Dot(alongA, alongB));
        const F32 qa = F32(Dot(alongA, between)), qb = Negate(F32(Dot(alongB, between)));
        const F32 sine = F32(1 - cosine * cosine);
        if (!(sine > 0)) return;
        const F32 inverse = F32(1 / sine);
        A = F32((cosine * qb + qa) * inverse);
        B = F32((cosine * qa + qb) * inverse);
        Found = true;
    }
};

}  // namespace

void BoxTriangleCollider::AddContact(const Vec3& point, F32 depth) {
    if (ContactCount < 0 || ContactCount >= MaxContacts) return;
    ContactPos[ContactCount] = point;
    ContactNormal[ContactCount] = -BestNormal;
    ContactDepth[ContactCount] = depth;
    ++ContactCount;
}

void BoxTriangleCollider::AddContacts(Cpu& cpu) {
    if (BestAxis < 1 || BestAxis > 13) return;
    if (BestAxis == 1)
        AddTriangleFaceContacts();
    else if (BestAxis <= 4)
        AddBoxFaceContacts();
    else
        AddEdgeContact(cpu);
}

// Clips the box's face that looks at the triangle by the prism over the triangle.
void BoxTriangleCollider::AddTriangleFaceContacts() {
    const Vec3 normal = -BestNormal;
    const Vec3 turned = Rotate(Transposed(BoxRot), normal);
    const F32 r[3] = {turned.x, turned.y, turned.z};
    const F32 a0 = Abs(r[0]), a1 = Abs(r[1]), a2 = Abs(r[2]);
    const int face = a1 > a0 ? (a1 > a2 ? 1 : 2) : (a0 > a2 ? 0 : 2);
    const int side0 = face == 0 ? 1 : 0, side1 = face == 2 ? 1 : 2;

    const Vec3 out = Column(BoxRot, face) * HalfSize[face], centre = BoxPos - Vert[0];
    const Vec3 middle = r[face] > 0 ? centre - out : centre + out;
    const Vec3 u = Column(BoxRot, side0) * HalfSize[side0], w = Column(BoxRot, side1) * HalfSize[side1];
    Polygon polygon{(middle + u) - w, (middle - u) - w, (middle - u) + w, (middle + u) + w};

    auto inwards = [this](int from, int to) { return Normalised(Cross(TriNormal, Vert[to] - Vert[from])); };
    polygon.Clip({-Normalised(TriNormal), F32()});
    polygon.Clip({inwards(0, 1), F32()});
    const Vec3 opposite = inwards(1, 2);
    polygon.Clip({opposite, F32(Dot(Vert[0] - Vert[2], opposite))});
    polygon.Clip({inwards(2, 0), F32()});
    for (const Vec3& point : polygon) {
        const F32 depth = F32(Dot(normal, point));
        AddContact(point + Vert[0], Negate(depth > 0 ? F32() : depth));
    }
}

// Clips the triangle by the box.
void BoxTriangleCollider::AddBoxFaceContacts() {
    const int face = BestAxis - 2, side0 = face == 0 ? 1 : 0, side1 = face == 2 ? 1 : 2;
    Polygon polygon{Vert[0] - BoxPos, Vert[1] - BoxPos, Vert[2] - BoxPos};
    polygon.Clip({-BestNormal, HalfSize[face]});
    for (int side : {side0, side1}) {
        const Vec3 axis = Column(BoxRot, side);
        polygon.Clip({axis, HalfSize[side]});
        polygon.Clip({-axis, HalfSize[side]});
    }
    for (const Vec3& point : polygon) {
        const F32 depth = F32(F32(Dot(BestNormal, point)) - HalfSize[face]);
        AddContact(point + BoxPos, Negate(depth > 0 ? F32() : depth));
    }
}

// One contact midway between an edge of each.
void BoxTriangleCollider::AddEdgeContact(Cpu& cpu) {
    Vec3 onBox = BoxPos;
    for (int i = 0; i < 3; ++i) {
        const Vec3 axis = Column(BoxRot, i);
        const F32 side =
            Dot(BestNormal, axis) > cpu.Get(Constant::Zero) ? F32(1) : cpu.Get(Constant::MinusOne);
        onBox = onBox + axis * F32(side * HalfSize[i]);
    }
    const int edge = (BestAxis - 5) % 3;
    Vec3 onTriangle = Vert[edge == 0 ? 0 : 3 - edge];
    const Vec3 alongTriangle = Normalised(Edge[edge]), alongBox = Column(BoxRot, (BestAxis - 5) / 3);
    const ClosestSteps steps(onBox, alongBox, onTriangle, alongTriangle);
    onBox = onBox + alongBox * steps.A;
    onTriangle = onTriangle + alongTriangle * steps.B;
    AddContact((onBox + onTriangle) * cpu.Get(Constant::Half), BestDepth);
}

namespace {

// Runs a step on the collider in emulated memory.
template <class Step> auto On(Cpu& cpu, Ptr<BoxTriangleCollider> self, Step step) {
    BoxTriangleCollider collider = cpu.Get(self);
    if constexpr (std::is_void_v<decltype(step(collider))>) {
        step(collider);
        cpu.Put(self, collider);
    } else {
        const auto result = step(collider);
        cpu.Put(self, collider);
        return result;
    }
}

Ptr<BoxTriangleCollider> CollideBoxWithTriangle(Cpu& cpu, Ptr<BoxTriangleCollider> self, Ptr<Vec3> v0,
                                                Ptr<Vec3> v1, Ptr<Vec3> v2, Ptr<Vec3> half, Ptr<Vec3> centre,
                                                Ptr<Mat3> rotation) {
    On(cpu, self, [&](BoxTriangleCollider& c) {
        const Vec3 h = cpu.Get(half);
        c.ContactCount = c.BestAxis = c.ExitAxis = 0;
        c.Vert = {{cpu.Get(v0), cpu.Get(v1), cpu.Get(v2)}};
        c.HalfSize[0] = h.x, c.HalfSize[1] = h.y, c.HalfSize[2] = h.z;
        c.BoxPos = cpu.Get(centre);
        c.BoxRot = cpu.Get(rotation);
        c.Run(cpu);
    });
    return self;
}

void RunCollider(Cpu& cpu, Ptr<BoxTriangleCollider> self) {
    On(cpu, self, [&](BoxTriangleCollider& c) { c.Run(cpu); });
}

u32 FindBestAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self) {
    return On(cpu, self, [&](BoxTriangleCollider& c) { return c.FindBestAxis(cpu); }) ? 1
                                                                                      : self.Address & ~0xFFu;
}

void AddColliderContacts(Cpu& cpu, Ptr<BoxTriangleCollider> self) {
    On(cpu, self, [&](BoxTriangleCollider& c) { c.AddContacts(cpu); });
}

ByteInAl TestNormalAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self, F32 at, F32 reach, Vec3 axis, i32 number) {
    return {On(cpu, self, [&](BoxTriangleCollider& c) { return c.TestNormal(at, reach, axis, number); })};
}

ByteInAl TestFaceAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self, F32 at0, F32 at1, F32 at2, F32 reach,
                      F32 /*slope*/, Vec3 axis, i32 number) {
    return {On(cpu, self,
               [&](BoxTriangleCollider& c) { return c.TestFace(at0, at1, at2, reach, axis, number); })};
}

ByteInAl TestEdgeAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self, F32 at0, F32 at1, F32 reach, F32 /*slope*/,
                      Vec3 axis, i32 number) {
    return {On(cpu, self,
               [&](BoxTriangleCollider& c) { return c.TestEdge(cpu, at0, at1, reach, axis, number); })};
}

void ClipToPlane(Cpu& cpu, Ptr<void> /*self*/, Ptr<Vec3> in, i32 count, Ptr<Vec3> out, Ptr<i32> outCount,
                 Ptr<Plane> plane) {
    cpu.Put(outCount, 0);
    ClipPolygon(
        count, [&](i32 i) { return cpu.Get(in + static_cast<u32>(i)); }, cpu.Get(plane),
        [&](const Vec3& point) {
            const i32 place = cpu.Get(outCount);
            cpu.Put(out + static_cast<u32>(place), point);
            cpu.Put(outCount, place + 1);
        });
}

ByteInAl FindClosestSteps(Cpu& cpu, Ptr<void> /*self*/, Ptr<Vec3> a, Ptr<Vec3> alongA, Ptr<Vec3> b,
                          Ptr<Vec3> alongB, Ptr<F32> stepA, Ptr<F32> stepB) {
    const ClosestSteps steps(cpu.Get(a), cpu.Get(alongA), cpu.Get(b), cpu.Get(alongB));
    cpu.Put(stepA, steps.A);
    cpu.Put(stepB, steps.B);
    return {steps.Found};
}

double DotOfFour(Cpu& cpu, Ptr<Vec4> a, Ptr<Vec4> b) {
    const Vec4 v = cpu.Get(a), w = cpu.Get(b);
    return ((v.x * w.x + v.y * w.y) + v.z * w.z) + v.w * w.w;
}

double DotOfThree(Cpu& cpu, Ptr<Vec3> a, Ptr<Vec3> b) { return Dot(cpu.Get(a), cpu.Get(b)); }

void DoNothing(Cpu&, Ptr<void>) {}

}  // namespace

ROUTINE(00E6DC90, Thiscall, CollideBoxWithTriangle)
ROUTINE(00E6DD92, Thiscall, DoNothing)
ROUTINE(00E7222D, Thiscall, RunCollider)
ROUTINE(00E6E11D, Thiscall, FindBestAxis)
ROUTINE(00E70022, Thiscall, AddColliderContacts)
ROUTINE(00E6DD9B, Thiscall, TestNormalAxis)
ROUTINE(00E6DE74, Thiscall, TestFaceAxis)
ROUTINE(00E6DFD9, Thiscall, TestEdgeAxis)
ROUTINE(00E6FC0D, Thiscall, ClipToPlane)
ROUTINE(00E6FF05, Thiscall, FindClosestSteps)
ROUTINE(00E7261D, Cdecl, DotOfFour)
ROUTINE(00E725F2, Cdecl, DotOfThree)

}  // namespace Velmora::Exact::X86

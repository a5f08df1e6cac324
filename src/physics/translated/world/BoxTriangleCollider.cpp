/*
 * Works by the separating axis method: up to 13 axes are tested in turn, and the first gap ends
 * the search. A test that finds a smaller overlap replaces BestAxis, BestNormal and BestDepth,
 * which AddContacts later reads together with the edges and the triangle's normal, so the search
 * must succeed first. For a face axis, one shape is clipped by planes of the other; for an edge
 * axis, the closest points of two lines give one contact. The functions at the end run these steps
 * on a collider in emulated memory. The F32 casts decide where results are rounded, so moving one
 * can change the outcome.
 */
#include "physics/translated/world/BoxTriangleCollider.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

namespace {

constexpr Ptr<F32> EdgeBias{0x1085444};

F32 Smaller(F32 a, F32 b) { return a < b ? a : b; }
F32 Greater(F32 a, F32 b) { return b < a ? a : b; }

// Returns how far the box, from -reach to reach, overlaps the triangle, from `first` to `last`, along an
// axis, or -1 if they are apart. Reverses the axis if the overlap is smaller at the box's lower end.
F32 Overlap(F32 first, F32 last, F32 reach, Vec3& axis) {
    // With a reach of 1, a triangle from 0.5 to 3 gives low 0.5 and high 4, so the axis stays. One
    // from -3 to -0.5 gives low 4 and high 0.5, so the axis is reversed and again points from the
    // box towards the triangle. Shapes that just touch overlap by 0 and are not apart.
    const F32 low = F32(reach - first);
    const F32 high = F32(last + reach);
    if (low < 0 || high < 0) return F32(-1);
    if (!(high < low)) return low;
    axis = -axis;
    return high;
}

}  // namespace

// BestAxis is still 0 if no test stored an axis, and BestNormal then has no meaning. ContactCount
// is not reset here, so new contacts follow those already counted.
void BoxTriangleCollider::FindContacts(Cpu& cpu) {
    if (FindBestAxis(cpu) && BestAxis != 0) AddContacts(cpu);
}

void BoxTriangleCollider::StoreIfLess(F32 depth, const Vec3& normal, i32 number) {
    // The strict comparison keeps the earlier of two axes with equal overlap, so the order of the
    // tests matters.
    if (!(depth < BestDepth)) return;
    BestNormal = normal;
    BestAxis = number;
    BestDepth = depth;
}

// As in the PC program, a gap is only found if the box is on the side to which the normal points.
bool BoxTriangleCollider::TestNormal(F32 p, F32 reach, const Vec3& axis, i32 number) {
    // A reach of 2 and a p of -1 give 1; if the axis has length 2, the true depth stored below is
    // 0.5.
    const F32 depth = F32(reach + p);
    if (depth < 0) return false;
    // A triangle without area has a normal of length 0, which cannot be normalised. The axis is
    // then passed over and does not count as a gap.
    if (const F32 length = Length(axis); length > 0) {
        const F32 inverse = F32(1 / length);
        StoreIfLess(F32(depth * inverse), -axis * inverse, number);
    }
    return true;
}

// The overlap is not divided by a length, so the axis must already have unit length.
bool BoxTriangleCollider::TestFace(F32 p0, F32 p1, F32 p2, F32 reach, const Vec3& axis, i32 number) {
    Vec3 normal = axis;
    const F32 depth = Overlap(Smaller(p0, Smaller(p1, p2)), Greater(p0, Greater(p1, p2)), reach, normal);
    if (depth < 0) return false;
    StoreIfLess(depth, normal, number);
    return true;
}

// An edge becomes the best axis only if its overlap, multiplied by EdgeBias, is still less than the least
// one.
bool BoxTriangleCollider::TestEdge(Cpu& cpu, F32 p0, F32 p1, F32 reach, const Vec3& axis, i32 number) {
    Vec3 normal = axis;
    const bool ordered = p0 < p1;
    F32 depth = Overlap(ordered ? p0 : p1, ordered ? p1 : p0, reach, normal);
    if (depth < 0) return false;
    // The length is 0 if the box's axis is parallel to the edge. Scaling does not change the sign
    // of an overlap, so the gap test above can come before the division.
    if (const F32 length = Length(normal); length > 0) {
        const F32 inverse = F32(1 / length);
        depth = F32(depth * inverse);
        // The bias only takes part in the comparison. BestDepth gets the plain overlap, because
        // AddEdgeContact uses it as the contact's depth.
        if (depth * cpu.Get(EdgeBias) < BestDepth) {
            BestNormal = normal * inverse;
            BestAxis = number;
            BestDepth = depth;
        }
    }
    return true;
}

// After a gap, BestAxis may still name an axis tested earlier, so the return value, not BestAxis,
// tells whether contacts may be added.
bool BoxTriangleCollider::FindBestAxis(Cpu& cpu) {
    BestAxis = 0;
    ExitAxis = -1;
    BestDepth = cpu.Get(Constant::NoUpperBound);
    Edge[0] = Vert[1] - Vert[0];
    Edge[1] = Vert[2] - Vert[0];
    // This edge runs from Vert[1] to Vert[2], while the other two start at Vert[0]. The signs in
    // p1 below and the starting corners in AddEdgeContact depend on that.
    Edge[2] = Edge[1] - Edge[0];
    TriNormal = Cross(Edge[0], Edge[1]);

    const Vec3 offset = Vert[0] - BoxPos;
    const Vec3 axes[3] = {Column(BoxRot, 0), Column(BoxRot, 1), Column(BoxRot, 2)};
    auto along = [](const Vec3& a, const Vec3& b) { return Abs(F32(Dot(a, b))); };
    auto separates = [this](bool overlap, i32 number) {
        if (!overlap) ExitAxis = number;
        return !overlap;
    };

    // The box's half extent along the normal is the sum of its half sizes, each weighted by how
    // far its axis points along the normal. It is scaled by the normal's length, as is the
    // position passed with it, and TestNormal divides that out.
    const F32 reach = F32(along(TriNormal, axes[0]) * HalfSize[0] + along(TriNormal, axes[1]) * HalfSize[1] +
                          along(TriNormal, axes[2]) * HalfSize[2]);
    if (separates(TestNormal(F32(Dot(TriNormal, offset)), reach, TriNormal, 1), 1)) return false;

    for (i32 i = 0; i < 3; ++i) {
        const F32 p0 = F32(Dot(axes[i], offset));
        const F32 p1 = F32(Dot(axes[i], Edge[0]) + p0);
        const F32 p2 = F32(Dot(axes[i], Edge[1]) + p0);
        if (separates(TestFace(p0, p1, p2, HalfSize[i], axes[i], 2 + i), 2 + i)) return false;
    }
    for (i32 i = 0; i < 3; ++i) {
        // m and n are the two axes of the box other than i: 1 and 2, then 0 and 2, then 0 and 1.
        const int m = i == 0 ? 1 : 0;
        const int n = i == 2 ? 1 : 2;
        for (i32 j = 0; j < 3; ++j) {
            const Vec3 axis = Cross(axes[i], Edge[j]);
            const F32 p0 = F32(Dot(axis, offset));
            const double height = Dot(axes[i], TriNormal);
            // Axis i adds nothing, as the cross product is perpendicular to it. The half size
            // along m goes with the edge's part along n and the reverse, because crossing with
            // axis i turns one direction into the other.
            const F32 edgeReach =
                F32(along(axes[n], Edge[j]) * HalfSize[m] + HalfSize[n] * along(axes[m], Edge[j]));
            const i32 number = 5 + 3 * i + j;
            // Both ends of edge j fall on the same point of this axis, so two positions describe
            // the whole triangle. By the triple product they differ by height: p1 is Vert[2] for
            // edge 0, Vert[1] for edge 1, and the whole edge for edge 2.
            const F32 p1 = F32(j == 0 ? height + p0 : p0 - height);
            if (separates(TestEdge(cpu, p0, p1, edgeReach, axis, number), number)) return false;
        }
    }
    return true;
}

namespace {

// A plane that cuts polygons. The part where Normal . point + w >= 0 remains.
struct Plane {
    Vec3 Normal;
    F32 w;

    F32 Distance(const Vec3& p) const { return F32(Dot(Normal, p) + w); }
};

// Clips a polygon by a plane: calls keep for each corner of the part that remains.
template <class Corner, class Keep>
void ClipPolygon(i32 count, Corner corner, const Plane& plane, Keep keep) {
    // Starts with the edge that closes the polygon, from the last corner to the first. With a
    // count of 0, nothing is kept.
    for (i32 i = 0, last = count - 1; i < count; last = i++) {
        const Vec3 a = corner(last);
        const Vec3 b = corner(i);
        const F32 da = plane.Distance(a);
        const F32 db = plane.Distance(b);
        if (da >= 0) keep(a);
        // The comparisons are strict because a corner on the plane is already kept as it is and
        // would otherwise appear twice. With da 1 and db -3, the new corner lies a quarter of the
        // way from a to b.
        if ((da > 0 && db < 0) || (da < 0 && db > 0)) keep(a - (a - b) * da / F32(da - db));
    }
}

// A convex polygon. Nine corners are enough: each clipping adds at most one, and a rectangle is clipped four
// times, a triangle five times.
class Polygon {
  public:
    Polygon(std::initializer_list<Vec3> corners) {
        for (const Vec3& corner : corners) Add(corner);
    }

    void Clip(const Plane& plane) {
        // The old corners are still being read while new ones are made, so the result is collected
        // separately and copied at the end.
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

// The points where two lines come closest to each other, as distances A and B from their starting points. The
// directions must have unit length. If the lines are parallel, both distances are 0 and Found is false.
struct ClosestSteps {
    F32 A, B;
    bool Found = false;

    ClosestSteps(const Vec3& a, const Vec3& alongA, const Vec3& b, const Vec3& alongB) {
        const Vec3 between = b - a;
        const F32 cosine = F32(Dot(alongA, alongB));
        const F32 qa = F32(Dot(alongA, between));
        const F32 qb = Negate(F32(Dot(alongB, between)));
        // This is the square of the sine. Rounding can make it 0 or slightly negative for nearly
        // parallel lines, so the test below is not for equality.
        const F32 sine = F32(1 - cosine * cosine);
        if (!(sine > 0)) return;
        const F32 inverse = F32(1 / sine);
        // For a line along x from the origin and one along y from (3, 5, 2), the cosine is 0, qa
        // is 3 and qb is -5. The steps lead to (3, 0, 0) and (3, 0, 2).
        A = F32((cosine * qb + qa) * inverse);
        B = F32((cosine * qa + qb) * inverse);
        Found = true;
    }
};

}  // namespace

void BoxTriangleCollider::AddContact(const Vec3& point, F32 depth) {
    // Contacts beyond the sixteenth are dropped without notice. The count comes from emulated
    // memory, so a negative one is refused too.
    if (ContactCount < 0 || ContactCount >= MaxContacts) return;
    ContactPos[ContactCount] = point;
    // BestNormal points from the box to the triangle, the stored normal the other way.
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

// Clips the box face that is turned towards the triangle to the triangle's outline. Each corner that remains
// is a contact.
void BoxTriangleCollider::AddTriangleFaceContacts() {
    const Vec3 normal = -BestNormal;
    // In the box's own frame, the largest component of the normal shows which pair of faces lies
    // flattest against the triangle.
    const Vec3 turned = Rotate(Transposed(BoxRot), normal);
    const F32 r[3] = {turned.x, turned.y, turned.z};
    const F32 a0 = Abs(r[0]);
    const F32 a1 = Abs(r[1]);
    const F32 a2 = Abs(r[2]);
    const int face = a1 > a0 ? (a1 > a2 ? 1 : 2) : (a0 > a2 ? 0 : 2);
    const int side0 = face == 0 ? 1 : 0;
    const int side1 = face == 2 ? 1 : 2;

    const Vec3 out = Column(BoxRot, face) * HalfSize[face];
    const Vec3 centre = BoxPos - Vert[0];
    // The face wanted is the one facing against the normal, so its sign is opposite to that of the
    // component. Positions are relative to Vert[0] from here on.
    const Vec3 middle = r[face] > 0 ? centre - out : centre + out;
    const Vec3 u = Column(BoxRot, side0) * HalfSize[side0];
    const Vec3 w = Column(BoxRot, side1) * HalfSize[side1];
    // The corners must go round the face in order, since clipping treats neighbours as edges.
    Polygon polygon{(middle + u) - w, (middle - u) - w, (middle - u) + w, (middle + u) + w};

    auto inwards = [this](int from, int to) { return Normalised(Cross(TriNormal, Vert[to] - Vert[from])); };
    // Keeps only what lies on or behind the triangle's plane.
    polygon.Clip({-Normalised(TriNormal), F32()});
    polygon.Clip({inwards(0, 1), F32()});
    const Vec3 opposite = inwards(1, 2);
    // This edge does not pass through Vert[0], the origin here, so its plane needs an offset; the
    // other two do not.
    polygon.Clip({opposite, F32(Dot(Vert[0] - Vert[2], opposite))});
    polygon.Clip({inwards(2, 0), F32()});
    for (const Vec3& point : polygon) {
        const F32 depth = F32(Dot(normal, point));
        AddContact(point + Vert[0], Negate(depth > 0 ? F32() : depth));
    }
}

// Clips the triangle to the box. Each corner that remains is a contact.
void BoxTriangleCollider::AddBoxFaceContacts() {
    const int face = BestAxis - 2;
    const int side0 = face == 0 ? 1 : 0;
    const int side1 = face == 2 ? 1 : 2;
    Polygon polygon{Vert[0] - BoxPos, Vert[1] - BoxPos, Vert[2] - BoxPos};
    // Keeps what lies on the box's side of the face. The opposite face does not clip, so with the
    // four sides below there are five cuts.
    polygon.Clip({-BestNormal, HalfSize[face]});
    for (int side : {side0, side1}) {
        const Vec3 axis = Column(BoxRot, side);
        polygon.Clip({axis, HalfSize[side]});
        polygon.Clip({-axis, HalfSize[side]});
    }
    for (const Vec3& point : polygon) {
        // With a half size of 1, a corner at 0.75 along BestNormal gives -0.25 and is stored with
        // depth 0.25. Rounding may leave a corner slightly outside, which counts as 0.
        const F32 depth = F32(F32(Dot(BestNormal, point)) - HalfSize[face]);
        AddContact(point + BoxPos, Negate(depth > 0 ? F32() : depth));
    }
}

// Adds one contact, midway between an edge of the box and an edge of the triangle.
void BoxTriangleCollider::AddEdgeContact(Cpu& cpu) {
    // Moves from the centre to the corner furthest along BestNormal. Along the edge's own axis
    // either end will do, because the closest step then slides along the edge.
    Vec3 onBox = BoxPos;
    for (int i = 0; i < 3; ++i) {
        const Vec3 axis = Column(BoxRot, i);
        const F32 side =
            Dot(BestNormal, axis) > cpu.Get(Constant::Zero) ? F32(1) : cpu.Get(Constant::MinusOne);
        onBox = onBox + axis * F32(side * HalfSize[i]);
    }
    const int edge = (BestAxis - 5) % 3;
    // The start must lie on the edge's line: Vert[0], Vert[2] and Vert[1] for edges 0, 1 and 2.
    // BestAxis 12, for example, gives 7, so box axis 2, edge 1 and Vert[2].
    Vec3 onTriangle = Vert[edge == 0 ? 0 : 3 - edge];
    const Vec3 alongTriangle = Normalised(Edge[edge]);
    const Vec3 alongBox = Column(BoxRot, (BestAxis - 5) / 3);
    const ClosestSteps steps(onBox, alongBox, onTriangle, alongTriangle);
    onBox = onBox + alongBox * steps.A;
    onTriangle = onTriangle + alongTriangle * steps.B;
    AddContact((onBox + onTriangle) * cpu.Get(Constant::Half), BestDepth);
}

namespace {

// Copies a collider from emulated memory, calls step with the copy, and stores it again.
template <class Step> auto WithCollider(Cpu& cpu, Ptr<BoxTriangleCollider> self, Step step) {
    // The step must change the collider only through the copy, as storing it overwrites the whole
    // object.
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
    WithCollider(cpu, self, [&](BoxTriangleCollider& c) {
        const Vec3 h = cpu.Get(half);
        c.ContactCount = c.BestAxis = c.ExitAxis = 0;
        c.Vert = {{cpu.Get(v0), cpu.Get(v1), cpu.Get(v2)}};
        c.HalfSize[0] = h.x;
        c.HalfSize[1] = h.y;
        c.HalfSize[2] = h.z;
        c.BoxPos = cpu.Get(centre);
        c.BoxRot = cpu.Get(rotation);
        c.FindContacts(cpu);
    });
    return self;
}

void FindColliderContacts(Cpu& cpu, Ptr<BoxTriangleCollider> self) {
    WithCollider(cpu, self, [&](BoxTriangleCollider& c) { c.FindContacts(cpu); });
}

u32 FindBestAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self) {
    // Only the low byte carries the answer: on failure it is 0 and the rest is the collider's
    // address, so 0x12345678 gives 0x12345600.
    return WithCollider(cpu, self, [&](BoxTriangleCollider& c) { return c.FindBestAxis(cpu); })
               ? 1
               : self.Address & ~0xFFu;
}

void AddColliderContacts(Cpu& cpu, Ptr<BoxTriangleCollider> self) {
    WithCollider(cpu, self, [&](BoxTriangleCollider& c) { c.AddContacts(cpu); });
}

ByteInAl TestNormalAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self, F32 p, F32 reach, Vec3 axis, i32 number) {
    return {WithCollider(cpu, self,
                         [&](BoxTriangleCollider& c) { return c.TestNormal(p, reach, axis, number); })};
}

// The unnamed argument is not used, but holds its place before axis and number.
ByteInAl TestFaceAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self, F32 p0, F32 p1, F32 p2, F32 reach,
                      F32 /*slope*/, Vec3 axis, i32 number) {
    return {WithCollider(
        cpu, self, [&](BoxTriangleCollider& c) { return c.TestFace(p0, p1, p2, reach, axis, number); })};
}

ByteInAl TestEdgeAxis(Cpu& cpu, Ptr<BoxTriangleCollider> self, F32 p0, F32 p1, F32 reach, F32 /*slope*/,
                      Vec3 axis, i32 number) {
    return {WithCollider(
        cpu, self, [&](BoxTriangleCollider& c) { return c.TestEdge(cpu, p0, p1, reach, axis, number); })};
}

void ClipToPlane(Cpu& cpu, Ptr<void> /*self*/, Ptr<Vec3> in, i32 count, Ptr<Vec3> out, Ptr<i32> outCount,
                 Ptr<Plane> plane) {
    cpu.Put(outCount, 0);
    // Corners are read from memory as clipping goes on, so `out` must not overlap `in`. For a
    // convex polygon it needs space for count + 1 points.
    ClipPolygon(
        count, [&](i32 i) { return cpu.Get(in + static_cast<u32>(i)); }, cpu.Get(plane),
        [&](const Vec3& point) {
            const i32 index = cpu.Get(outCount);
            cpu.Put(out + static_cast<u32>(index), point);
            cpu.Put(outCount, index + 1);
        });
}

ByteInAl FindClosestSteps(Cpu& cpu, Ptr<void> /*self*/, Ptr<Vec3> a, Ptr<Vec3> alongA, Ptr<Vec3> b,
                          Ptr<Vec3> alongB, Ptr<F32> stepA, Ptr<F32> stepB) {
    const ClosestSteps steps(cpu.Get(a), cpu.Get(alongA), cpu.Get(b), cpu.Get(alongB));
    // For parallel lines both steps are stored too, and only the result tells them from real ones.
    cpu.Put(stepA, steps.A);
    cpu.Put(stepB, steps.B);
    return {steps.Found};
}

double DotOfFour(Cpu& cpu, Ptr<Vec4> a, Ptr<Vec4> b) {
    const Vec4 v = cpu.Get(a);
    const Vec4 w = cpu.Get(b);
    return ((v.x * w.x + v.y * w.y) + v.z * w.z) + v.w * w.w;
}

double DotOfThree(Cpu& cpu, Ptr<Vec3> a, Ptr<Vec3> b) { return Dot(cpu.Get(a), cpu.Get(b)); }

void DoNothing(Cpu&, Ptr<void>) {}

}  // namespace

// The single steps have entries of their own beside the whole collision, and pass their results on
// through the collider in memory.
ROUTINE(00E6DC90, Thiscall, CollideBoxWithTriangle)
ROUTINE(00E6DD92, Thiscall, DoNothing)
ROUTINE(00E7222D, Thiscall, FindColliderContacts)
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

#include "physics/translated/world/TriangleIntersection.h"

#include <utility>

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

namespace {

struct Corner {
    Vec3 Point;
    F32 Along;     // the point's x, y or z, on the axis closest to the line in which the planes meet
    F32 Distance;  // signed distance from the other triangle's plane
};

// The point where an edge meets the other triangle's plane.
struct Crossing {
    F32 Along;
    Vec3 Point;
};

Crossing CrossEdge(const Corner& a, const Corner& b) {
    const F32 fraction = F32(a.Distance / (a.Distance - b.Distance));
    return {F32((b.Along - a.Along) * fraction + a.Along), a.Point + (b.Point - a.Point) * fraction};
}

// Returns the index of the corner that is alone on its side of the other triangle's plane, or -1 if all
// corners lie in that plane. d0, d1 and d2 are the corners' distances from it, d0d1 and d0d2 their products.
int LoneCorner(F32 d0, F32 d1, F32 d2, F32 d0d1, F32 d0d2, F32 zero) {
    if (d0d1 > 0) return 2;
    if (d0d2 > 0) return 1;
    if (d1 * d2 > zero || d0 != 0) return 0;
    if (d1 != 0) return 1;
    if (d2 != 0) return 2;
    return -1;
}

// The signed distances of a triangle's corners from a plane, multiplied by the length of the plane's normal.
struct Distances {
    F32 d0, d1, d2, d0d1, d0d2;

    Distances(const PlaneTriangle& plane, const Triangle& triangle) {
        d0 = F32(Dot(plane.Normal, triangle[0]) + plane.Offset);
        d1 = F32(Dot(plane.Normal, triangle[1]) + plane.Offset);
        d2 = F32(Dot(plane.Normal, triangle[2]) + plane.Offset);
        d0d1 = F32(d0 * d1);
        d0d2 = F32(d0 * d2);
    }

    bool OnOneSide() const { return d0d1 > 0 && d0d2 > 0; }
};

F32 Component(const Vec3& v, int axis) { return axis == 0 ? v.x : axis == 1 ? v.y : v.z; }

int LargestAxis(const Vec3& v) {
    const int axis = Abs(v.y) > Abs(v.x) ? 1 : 0;
    return Abs(v.z) > Abs(Component(v, axis)) ? 2 : axis;
}

}  // namespace

PlaneTriangle::PlaneTriangle(const Triangle& t)
    : Triangle(t), Normal(Cross(t[1] - t[0], t[2] - t[0])), Offset(Negate(F32(Dot(Normal, t[0])))) {}

void TriangleIntersection::Test(const PlaneTriangle& first, const PlaneTriangle& second, F32 zero) {
    Hit = 0;
    const Distances secondDistances(first, second);
    if (secondDistances.OnOneSide()) return;
    const Distances firstDistances(second, first);
    if (firstDistances.OnOneSide()) return;

    const int axis = LargestAxis(Cross(first.Normal, second.Normal));
    auto cut = [&](int which, const Triangle& t, const Distances& d) {
        const int lone = LoneCorner(d.d0, d.d1, d.d2, d.d0d1, d.d0d2, zero);
        if (lone < 0) return false;
        const Corner corners[3] = {{t[0], Component(t[0], axis), d.d0},
                                   {t[1], Component(t[1], axis), d.d1},
                                   {t[2], Component(t[2], axis), d.d2}};
        const int others[2] = {lone == 0 ? 1 : 0, lone == 2 ? 1 : 2};
        for (int end = 0; end < 2; ++end) {
            const Crossing crossing = CrossEdge(corners[lone], corners[others[end]]);
            Intervals[which][end] = crossing.Along;
            Points[which][end] = crossing.Point;
        }
        return true;
    };
    if (!cut(0, first, firstDistances)) return;
    cut(1, second, secondDistances);

    for (int which = 0; which < 2; ++which) {
        auto& [low, high] = Intervals[which];
        Swapped[which] = high < low;
        if (Swapped[which]) std::swap(low, high);
    }
    Hit = !(Intervals[0][1] < Intervals[1][0]) && !(Intervals[1][1] < Intervals[0][0]);
}

void TriangleIntersection::ChooseEnds() {
    // The points at the start and at the end of a triangle's interval.
    auto low = [this](int which) { return Points[which][Swapped[which] != 0]; };
    auto high = [this](int which) { return Points[which][Swapped[which] == 0]; };
    if (!(Intervals[0][0] > Intervals[1][0])) {
        Ends[0] = low(1);
        Ends[1] = Intervals[0][1] < Intervals[1][1] ? high(0) : high(1);
    } else {
        Ends[0] = low(0);
        Ends[1] = Intervals[0][1] > Intervals[1][1] ? high(1) : high(0);
    }
}

namespace {

Ptr<TriangleIntersection> TestTriangles(Cpu& cpu, Ptr<TriangleIntersection> record, Ptr<Vec3> v0,
                                        Ptr<Vec3> v1, Ptr<Vec3> v2, Ptr<Vec3> u0, Ptr<Vec3> u1,
                                        Ptr<Vec3> u2) {
    TriangleIntersection intersection = cpu.Get(record);
    intersection.Test(PlaneTriangle(Triangle{{cpu.Get(v0), cpu.Get(v1), cpu.Get(v2)}}),
                      PlaneTriangle(Triangle{{cpu.Get(u0), cpu.Get(u1), cpu.Get(u2)}}),
                      cpu.Get(Constant::Zero));
    cpu.Put(record, intersection);
    return record;
}

void ChooseSegmentEnds(Cpu& cpu, Ptr<TriangleIntersection> record) {
    TriangleIntersection intersection = cpu.Get(record);
    intersection.ChooseEnds();
    cpu.Put(record, intersection);
}

void CrossFromLoneCorner(Cpu& cpu, Ptr<void> /*record*/, Ptr<Vec3> a, Ptr<Vec3> b, Ptr<Vec3> c, F32 alongA,
                         F32 alongB, F32 alongC, F32 distanceA, F32 distanceB, F32 distanceC, Ptr<F32> along0,
                         Ptr<F32> along1, Ptr<Vec3> point0, Ptr<Vec3> point1) {
    const Corner lone{cpu.Get(a), alongA, distanceA};
    const Crossing first = CrossEdge(lone, {cpu.Get(b), alongB, distanceB});
    cpu.Put(along0, first.Along);
    cpu.Put(point0, first.Point);
    const Crossing second = CrossEdge(lone, {cpu.Get(c), alongC, distanceC});
    cpu.Put(along1, second.Along);
    cpu.Put(point1, second.Point);
}

// Finds the interval that a triangle covers. Returns 1 if it lies in the other triangle's plane, else 0.
ByteInAl CutTriangle(Cpu& cpu, Ptr<void> record, Ptr<Vec3> v0, Ptr<Vec3> v1, Ptr<Vec3> v2, F32 p0, F32 p1,
                     F32 p2, F32 d0, F32 d1, F32 d2, F32 d0d1, F32 d0d2, Ptr<F32> along0, Ptr<F32> along1,
                     Ptr<Vec3> point0, Ptr<Vec3> point1) {
    auto cross = [&](Ptr<Vec3> a, Ptr<Vec3> b, Ptr<Vec3> c, F32 pa, F32 pb, F32 pc, F32 da, F32 db, F32 dc) {
        CrossFromLoneCorner(cpu, record, a, b, c, pa, pb, pc, da, db, dc, along0, along1, point0, point1);
        return ByteInAl{0};
    };
    switch (LoneCorner(d0, d1, d2, d0d1, d0d2, cpu.Get(Constant::Zero))) {
        case 0: return cross(v0, v1, v2, p0, p1, p2, d0, d1, d2);
        case 1: return cross(v1, v0, v2, p1, p0, p2, d1, d0, d2);
        case 2: return cross(v2, v0, v1, p2, p0, p1, d2, d0, d1);
        default: return ByteInAl{1};
    }
}

}  // namespace

ROUTINE(00E6CCA2, Thiscall, TestTriangles)
ROUTINE(00E6D2EA, Thiscall, ChooseSegmentEnds)
ROUTINE(00E7225D, Thiscall, CutTriangle)
ROUTINE(00E72433, Thiscall, CrossFromLoneCorner)

}  // namespace Velmora::Exact::X86

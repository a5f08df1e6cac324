#include "physics/translated/world/SphereContact.h"

#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/Constants.h"

namespace Velmora::Exact::X86 {

namespace {

// A point of the triangle: corner 0 + s * edge 0 + t * edge 1.
struct Nearest {
    F32 s, t, SquaredDistance;
};

// Finds the triangle's nearest point to the centre. The squared distance is a quadratic function of s and t.
// Where its minimum over the whole plane lies, relative to the triangle, decides whether the nearest point is
// inside the triangle, on an edge or at a corner.
Nearest FindNearest(const Triangle& triangle, const Vec3& centre, F32 two, F32 far) {
    const Vec3 edge0 = triangle[1] - triangle[0];
    const Vec3 edge1 = triangle[2] - triangle[0];
    const Vec3 difference = triangle[0] - centre;
    const F32 a00 = F32(SquaredLength(edge0));
    const F32 a01 = F32(Dot(edge0, edge1));
    const F32 a11 = F32(SquaredLength(edge1));
    const F32 b0 = F32(Dot(difference, edge0));
    const F32 b1 = F32(Dot(difference, edge1));
    const F32 c = F32(SquaredLength(difference));
    const F32 zero, one = F32(1);

    auto inside = [&](F32 s, F32 t) -> Nearest {
        return {s, t, F32(((a00 * s + a01 * t) + two * b0) * s + ((a01 * s + a11 * t) + two * b1) * t + c)};
    };
    auto corner0 = [&]() -> Nearest { return {zero, zero, c}; };
    auto corner1 = [&]() -> Nearest { return {one, zero, F32((two * b0 + a00) + c)}; };
    auto corner2 = [&]() -> Nearest { return {zero, one, F32((two * b1 + a11) + c)}; };
    auto onEdge0 = [&]() -> Nearest {
        if (b0 >= 0) return corner0();
        const F32 s = F32(-b0 / a00);
        return {s, zero, F32(b0 * s + c)};
    };
    auto onEdge1 = [&]() -> Nearest {
        if (b1 >= 0) return corner0();
        const F32 t = F32(-b1 / a11);
        return {zero, t, F32(b1 * t + c)};
    };
    // The squared length of the edge between corners 1 and 2.
    const F32 opposite = F32((a00 - two * a01) + a11);
    // A point on this edge. numerator / opposite is 0 at corner 2 and 1 at corner 1.
    auto onOpposite = [&](F32 numerator) -> Nearest {
        if (numerator >= opposite) return corner1();
        const F32 s = F32(numerator / opposite);
        return inside(s, F32(1 - s));
    };

    const F32 area = Abs(F32(a00 * a11 - a01 * a01));
    const F32 s = F32(a01 * b1 - a11 * b0);
    const F32 t = F32(a01 * b0 - a00 * b1);
    if (s + t <= area) {
        if (!(s < 0) && !(t < 0)) {
            if (area == 0) return {zero, zero, far};
            const F32 inverse = F32(1 / area);
            return inside(F32(s * inverse), F32(t * inverse));
        }
        if (!(s < 0) || (t < 0 && b0 < 0)) return !(b0 >= 0) && -b0 >= a00 ? corner1() : onEdge0();
        return !(b1 >= 0) && -b1 >= a11 ? corner2() : onEdge1();
    }
    if (s < 0) {
        const F32 before = F32(a01 + b0);
        const F32 after = F32(a11 + b1);
        if (before < after) return onOpposite(F32(after - before));
        return after <= 0 ? corner2() : onEdge1();
    }
    if (t < 0) {
        const F32 before = F32(a01 + b1);
        const F32 after = F32(a00 + b0);
        if (before < after) {
            const F32 numerator = F32(after - before);
            if (numerator >= opposite) return corner2();
            const F32 fraction = F32(numerator / opposite);
            return inside(F32(1 - fraction), fraction);
        }
        return after <= 0 ? corner1() : onEdge0();
    }
    const F32 numerator = F32(((a11 + b1) - a01) - b0);
    return numerator <= 0 ? corner2() : onOpposite(numerator);
}

}  // namespace

void SphereHit::Test(const Triangle& triangle, const Vec3& centre, F32 radius, F32 two, F32 far) {
    Hit = 0;
    const Nearest nearest = FindNearest(triangle, centre, two, far);
    const F32 squaredDistance = Abs(nearest.SquaredDistance);
    if (!(radius * radius > squaredDistance)) return;
    Depth = F32(radius - SquareRoot(squaredDistance));
    const F32 w = F32((1 - nearest.s) - nearest.t);
    Point = (triangle[0] * w + triangle[1] * nearest.s) + triangle[2] * nearest.t;
    Hit = 1;
}

namespace {

void TestSphere(Cpu& cpu, Ptr<SphereHit> record, Ptr<Vec3> a, Ptr<Vec3> b, Ptr<Vec3> c, Ptr<Vec3> centre,
                F32 radius) {
    SphereHit hit = cpu.Get(record);
    hit.Test({{cpu.Get(a), cpu.Get(b), cpu.Get(c)}}, cpu.Get(centre), radius, cpu.Get(Constant::Two),
             cpu.Get(Constant::NoUpperBound));
    cpu.Put(record, hit);
}

}  // namespace

ROUTINE(00E6D433, Thiscall, TestSphere)

}  // namespace Velmora::Exact::X86

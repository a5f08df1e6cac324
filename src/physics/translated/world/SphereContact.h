// Tests whether a sphere touches a triangle.
#pragma once

#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

// The PC program's object for this test.
struct SphereHit {
    u8 Hit = 0;
    u8 Unused[3] = {};
    F32 Depth;
    Vec3 Point;  // the triangle's nearest point to the sphere's centre

    // Pass Constant::Two as `two`, and Constant::NoUpperBound as `far`, the squared distance of a triangle
    // without an area.
    void Test(const Triangle& triangle, const Vec3& centre, F32 radius, F32 two, F32 far);
};
static_assert(sizeof(SphereHit) == 20);

}  // namespace Velmora::Exact::X86

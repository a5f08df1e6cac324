// Whether a sphere touches a triangle.
#pragma once

#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

// The record in which the PC program keeps the answer.
struct SphereHit {
    u8 Hit = 0;
    u8 Unused[3] = {};
    F32 Depth;
    Vec3 Point;  // of the triangle, closest to the centre

    // `two` and `far`, the squared distance of a triangle without area, are the images' numbers.
    void Test(const Triangle& triangle, const Vec3& centre, F32 radius, F32 two, F32 far);
};
static_assert(sizeof(SphereHit) == 20);

}  // namespace Velmora::Exact::X86

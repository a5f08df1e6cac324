// Where two triangles cut each other.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct Triangle {
    Vec3 Corners[3];

    const Vec3& operator[](int i) const { return Corners[i]; }
};

// With the plane in which it lies.
struct PlaneTriangle : Triangle {
    Vec3 Normal;  // not normalised
    F32 Offset;   // of the plane: normal . point + offset = 0

    PlaneTriangle() = default;
    explicit PlaneTriangle(const Triangle& corners);
};

// The record in which the PC program keeps the answer. Two triangles cut the line in which their planes meet
// in an interval each; where these overlap, the triangles do.
struct TriangleIntersection {
    u8 Hit = 0;
    u8 Unused[3] = {};
    Vec3 Ends[2];         // of the common segment, once ChooseEnds ran
    F32 Intervals[2][2];  // of the first and the second triangle, sorted
    Vec3 Points[2][2];    // where they begin and end, as they were before sorting
    i32 Swapped[2] = {};

    // Triangles in one plane do not cut each other. `zero` is the images' number.
    void Test(const PlaneTriangle& first, const PlaneTriangle& second, F32 zero);
    void ChooseEnds();
};
static_assert(sizeof(TriangleIntersection) == 100);

}  // namespace Velmora::Exact::X86

// Finds the segment in which two triangles cut each other.
#pragma once

#include "physics/runtime/cpu/Routine.h"

namespace Velmora::Exact::X86 {

struct Triangle {
    Vec3 Corners[3];

    const Vec3& operator[](int i) const { return Corners[i]; }
};

// A triangle and its plane: the points with Normal . point + Offset = 0.
struct PlaneTriangle : Triangle {
    Vec3 Normal;  // of any length
    F32 Offset;

    PlaneTriangle() = default;
    explicit PlaneTriangle(const Triangle& corners);
};

// The PC program's object for this test. The planes of the two triangles meet in a line, and each triangle
// covers an interval of that line. The triangles cut each other if these intervals overlap.
struct TriangleIntersection {
    u8 Hit = 0;
    u8 Unused[3] = {};
    Vec3 Ends[2];         // the ends of the common segment; set by ChooseEnds
    F32 Intervals[2][2];  // start and end of each triangle's interval, in ascending order
    Vec3 Points[2][2];    // the points where each triangle's edges meet the line
    i32 Swapped[2] = {};  // 1 if Points[i][0] belongs to the end of the interval, not to its start

    // Sets Hit and the intervals. Triangles that lie in the same plane never count as a hit. `zero` is
    // Constant::Zero.
    void Test(const PlaneTriangle& first, const PlaneTriangle& second, F32 zero);

    // Sets Ends. Call it only if Hit is set.
    void ChooseEnds();
};
static_assert(sizeof(TriangleIntersection) == 100);

}  // namespace Velmora::Exact::X86

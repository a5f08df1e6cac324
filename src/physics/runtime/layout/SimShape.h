// A collision shape as the PC program stores it: a hull of triangles or a sphere.
#pragma once

#include "physics/runtime/cpu/Ptr.h"

namespace Velmora::Exact::X86 {

struct HullTriangle {
    u16 Vertices[3];
};

// The part of a shape that describes its hull. FinishHull expects its address instead of the shape's.
struct SimHull {
    static constexpr Field<SimHull, u16> VertexCount{0};
    static constexpr Field<SimHull, Ptr<Vec3>> Vertices{4};  // in body axes
    static constexpr Field<SimHull, u16> TriangleCount{8};
    static constexpr Field<SimHull, Ptr<HullTriangle>> Triangles{12};
    static constexpr Field<SimHull, Ptr<Vec3>> Normals{16};  // one per triangle, in body axes
    static constexpr Field<SimHull, Box> Bounds{20};         // in body axes
    static constexpr Field<SimHull, Ptr<Vec4>> WorldVertices{44};
};

struct SimShape {
    enum class ShapeKind : i32 { Hull = 1, Sphere = 2 };

    static constexpr u32 Size = 68;
    static constexpr Field<SimShape, u32> RefCount{4};
    static constexpr Field<SimShape, ShapeKind> Kind{12};
    static constexpr Field<SimShape, SimHull> Hull{16};
    static constexpr Field<SimShape, F32> Radius{64};
};

}  // namespace Velmora::Exact::X86

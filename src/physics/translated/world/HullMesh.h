// Gives collision detection fast access to the triangles of a hull, which it reads many times.
#pragma once

#include <algorithm>

#include "physics/runtime/cpu/HostArray.h"
#include "physics/runtime/cpu/VectorMath.h"
#include "physics/runtime/layout/SimShape.h"
#include "physics/translated/world/TriangleIntersection.h"

namespace Velmora::Exact::X86 {

class HullMesh {
  public:
    // Allocates memory for the planes in `frame`. Do not call frame.Leave() while the object is used.
    HullMesh(Cpu& cpu, StackFrame& frame, Ptr<SimHull> hull)
        : _cpu(cpu),
          _hull(hull),
          _triangles(cpu, cpu.Get(hull->*SimHull::Triangles), TriangleCount()),
          _vertexCount(CountVertices()),
          _vertices(cpu, cpu.Get(hull->*SimHull::WorldVertices), _vertexCount),
          _planes(cpu, frame.Local<PlaneTriangle>(TriangleCount()), TriangleCount()) {}

    u32 TriangleCount() const { return _cpu.Get(_hull->*SimHull::TriangleCount); }
    const HullTriangle& Indices(u32 triangle) const { return _triangles[triangle]; }

    // The number of vertices: that of the hull, or more if a triangle refers to a later vertex.
    u32 VertexCount() const { return _vertexCount; }

    // The position of a vertex in physics space.
    Vec3 Vertex(u32 i) const { return {_vertices[i].x, _vertices[i].y, _vertices[i].z}; }

    // The triangle with its plane, in physics space. The first call computes the planes of all triangles,
    // because most hulls touch nothing and need none.
    const PlaneTriangle& operator[](u32 triangle) {
        if (!_hasPlanes)
            for (u32 t = 0; t < TriangleCount(); ++t) {
                const auto& v = _triangles[t].Vertices;
                _planes[t] = PlaneTriangle(Triangle{{Vertex(v[0]), Vertex(v[1]), Vertex(v[2])}});
            }
        _hasPlanes = true;
        return _planes[triangle];
    }

    // The triangle in physics space, for a body with this pose.
    Triangle Posed(u32 triangle, const Mat4& pose) const {
        auto corner = [&](u16 vertex) {
            const Vec4 p = Transform(pose, _cpu.Get(_cpu.Get(_hull->*SimHull::Vertices) + vertex));
            return Vec3{p.x, p.y, p.z};
        };
        const auto& v = _triangles[triangle].Vertices;
        return {{corner(v[0]), corner(v[1]), corner(v[2])}};
    }

  private:
    u32 CountVertices() const {
        u32 count = _cpu.Get(_hull->*SimHull::VertexCount);
        for (u32 t = 0; t < TriangleCount(); ++t)
            for (u16 vertex : _triangles[t].Vertices) count = std::max(count, vertex + 1u);
        return count;
    }

    Cpu& _cpu;
    Ptr<SimHull> _hull;
    HostArray<HullTriangle> _triangles;
    u32 _vertexCount;
    HostArray<Vec4> _vertices;
    UninitialisedHostArray<PlaneTriangle> _planes;
    bool _hasPlanes = false;
};

}  // namespace Velmora::Exact::X86

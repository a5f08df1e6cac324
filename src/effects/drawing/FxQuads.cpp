/*
 * Collects camera-facing squares as four corners each, with texture coordinates in step, and turns
 * them into a mesh with two triangles for each square. Begin() empties both lists and fixes the
 * axes, Add() appends to both, and End() uploads them. The index list mirrors what the mesh
 * already holds, so it is uploaded again only when the number of squares changes.
 */
#include "effects/drawing/FxQuads.h"

#include "effects/drawing/FxRenderer.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

void FxQuads::Begin(const Vec3& right, const Vec3& up) {
    _corners.clear();
    _uv.clear();
    _toUpperRight = right + up;
    _toLowerRight = right - up;
}

void FxQuads::Add(const Vec3& centre, float halfSize, const Rect& part) {
    const Vec3 toUpperRight = _toUpperRight * halfSize;
    const Vec3 toLowerRight = _toLowerRight * halfSize;
    // The order is upper left, upper right, lower right, lower left. The texture coordinates below
    // must keep the same order.
    _corners.insert(_corners.end(), {centre - toLowerRight, centre + toUpperRight, centre + toLowerRight,
                                     centre - toUpperRight});
    const float right = part.X + part.Width;
    const float top = part.Y + part.Height;
    _uv.insert(_uv.end(), {{part.X, top}, {right, top}, {right, part.Y}, {part.X, part.Y}});
}

void FxQuads::End() {
    if (_corners.empty()) return;
    if (!_mesh) {
        _mesh = Make<Platform::Mesh>(_name);
        _mesh->IsDynamic = true;
        _mesh->Box = FxRenderer::NeverCulled;
        // A new mesh has no triangles yet, so the old indices must not count as uploaded.
        _indices.clear();
    }
    End(*_mesh);
}

void FxQuads::End(Platform::Mesh& mesh) {
    if (_corners.empty()) {
        mesh.Clear();
        _indices.clear();
        return;
    }
    mesh.SetPositions(_corners);
    mesh.SetUv0(_uv);
    // Three squares have 12 corners and need 18 indices.
    const std::size_t indices = _corners.size() / 4 * 6;
    if (_indices.size() == indices) return;
    _indices.clear();
    for (std::uint32_t first = 0; first < _corners.size(); first += 4)
        _indices.insert(_indices.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
    mesh.SetTriangles(_indices);
}

void FxQuads::Release() {
    Destroy(_mesh);
    _mesh = nullptr;
    // With no coordinates left, Mesh() returns null.
    _uv.clear();
}

}  // namespace Velmora::World::FxPcSys

#include "effects/drawing/FxQuads.h"

#include "effects/drawing/FxRenderer.h"

namespace Velmora::World::FxPcSys {

using namespace Platform;

void FxQuads::Begin(const Vec3& right, const Vec3& up) {
    _v.clear();
    _uv.clear();
    _rising = right + up;
    _falling = right - up;
}

void FxQuads::Add(const Vec3& centre, float halfSize, const Rect& part) {
    const Vec3 rising = _rising * halfSize, falling = _falling * halfSize;
    _v.insert(_v.end(), {centre - falling, centre + rising, centre + falling, centre - rising});
    const float right = part.X + part.Width, top = part.Y + part.Height;
    _uv.insert(_uv.end(), {{part.X, top}, {right, top}, {right, part.Y}, {part.X, part.Y}});
}

void FxQuads::End() {
    if (_v.empty()) return;
    if (!_mesh) {
        _mesh = Make<Platform::Mesh>(_name);
        _mesh->IsDynamic = true;
        _mesh->Box = FxRenderer::Everywhere;
        _idx.clear();
    }
    End(*_mesh);
}

void FxQuads::End(Platform::Mesh& mesh) {
    if (_v.empty()) {
        mesh.Clear();
        _idx.clear();
        return;
    }
    mesh.SetPositions(_v);
    mesh.SetUv0(_uv);
    const std::size_t indices = _v.size() / 4 * 6;
    if (_idx.size() == indices) return;
    _idx.clear();
    for (std::uint32_t first = 0; first < _v.size(); first += 4)
        _idx.insert(_idx.end(), {first, first + 1, first + 2, first, first + 2, first + 3});
    mesh.SetTriangles(_idx);
}

void FxQuads::Release() {
    Destroy(_mesh);
    _mesh = nullptr;
    _uv.clear();
}

}  // namespace Velmora::World::FxPcSys

// Upright squares that face the camera, made anew in every frame. All places are in engine space.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/assets/Mesh.h"

namespace Velmora::World::FxPcSys {

class FxQuads {
  public:
    // Names the mesh that it makes itself.
    explicit FxQuads(std::string name = "") : _name(std::move(name)) {}

    // With the camera's axes.
    void Begin(const Platform::Vec3& right, const Platform::Vec3& up);
    void Add(const Platform::Vec3& centre, float halfSize, const Platform::Rect& partOfTexture);
    // Into its own mesh, or always into the same other one.
    void End();
    void End(Platform::Mesh& mesh);

    std::span<const Platform::Vec3> Corners() const { return _v; }
    // None without any squares. Lives as long as this, or until it is released.
    const Platform::Asset<Platform::Mesh>& Mesh() const { return _uv.empty() ? _none : _mesh; }
    void Release();

  private:
    static inline const Platform::Asset<Platform::Mesh> _none;

    std::string _name;
    Platform::Asset<Platform::Mesh> _mesh;
    Platform::Vec3 _rising, _falling;  // from the centre to the corners right of it, for a half size of 1
    std::vector<Platform::Vec3> _v;
    std::vector<Platform::Vec2> _uv;
    std::vector<std::uint32_t> _idx;
};

}  // namespace Velmora::World::FxPcSys

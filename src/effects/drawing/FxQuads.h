// A mesh of upright pictures that face the camera, made anew in every frame.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "effects/FxCam.h"
#include "platform/assets/Mesh.h"

namespace Velmora::World::FxPcSys {

class FxQuads {
  public:
    explicit FxQuads(std::string name) : _name(std::move(name)) {}

    void Begin(const FxCam& cam);
    // A part of the texture around a place of game space.
    void Add(const Platform::Vec3& centre, float halfSize, const Platform::Rect& part);
    void End();

    // None without any quads. Lives as long as this, or until it is released.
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

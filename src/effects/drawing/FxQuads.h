// A mesh of squares that face the camera, built anew in each frame. All positions are in engine space.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "platform/assets/Mesh.h"

namespace Velmora::World::FxPcSys {

class FxQuads {
  public:
    // `name` is the name of the mesh that End() creates.
    explicit FxQuads(std::string name = "") : _name(std::move(name)) {}

    // Removes all squares. New ones face a camera with these axes.
    void Begin(const Platform::Vec3& right, const Platform::Vec3& up);
    void Add(const Platform::Vec3& centre, float halfSize, const Platform::Rect& partOfTexture);
    // Write the squares into a mesh: into this object's own one, or into another one, which must be the same
    // in each frame.
    void End();
    void End(Platform::Mesh& mesh);

    // Returns the four corners of each square.
    std::span<const Platform::Vec3> Corners() const { return _corners; }
    // Returns this object's own mesh, or null if there are no squares. The mesh lives as long as this object,
    // or until Release().
    const Platform::Asset<Platform::Mesh>& Mesh() const { return _uv.empty() ? _none : _mesh; }
    void Release();  // destroys this object's own mesh

  private:
    static inline const Platform::Asset<Platform::Mesh> _none;

    std::string _name;
    Platform::Asset<Platform::Mesh> _mesh;
    // From the centre of a square to its upper right and lower right corner, if its half size is 1.
    Platform::Vec3 _toUpperRight, _toLowerRight;
    std::vector<Platform::Vec3> _corners;
    std::vector<Platform::Vec2> _uv;
    std::vector<std::uint32_t> _indices;  // the mesh's indices, which only change with the number of squares
};

}  // namespace Velmora::World::FxPcSys

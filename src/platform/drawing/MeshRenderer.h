// The component that shows a mesh in the scene.
#pragma once

#include <optional>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

// Shows a mesh with the position, rotation and scale of its object.
class MeshRenderer final : public Component {
  public:
    MeshRenderer() = default;
    MeshRenderer(Asset<Mesh> shape, Asset<Material> material)
        : Shape(std::move(shape)), Materials{std::move(material)} {}

    Asset<Mesh> Shape;
    // One material for each sub-mesh, or a single one for all. Sub-meshes without a material are invisible.
    std::vector<Asset<Material>> Materials;
    std::optional<PropertyBlock> Block;  // values that override those of the materials
    bool CastsShadow = true, ReceivesShadow = true;

    // Returns the first material, or an empty handle if there is none.
    Asset<Material> MainMaterial() const { return Materials.empty() ? nullptr : Materials[0]; }
    // The bounds of the mesh in world space.
    Bounds WorldBox() const;
    // Whether a camera has seen the mesh in this frame or the one before.
    bool WasVisible() const;

    void OnEnabled() override;
    void OnDisabled() override;

  private:
    friend class SceneDrawing;
    // 1 + the number of the last frame in which a camera saw the mesh; 0 if none has.
    std::uint64_t _lastSeen = 0;
    std::size_t _index = 0;  // in SceneDrawing::Renderers
};

// Marks a mesh as solid. This library does not compute collisions: a game logic that does can find the solid
// meshes by this component.
class MeshCollider : public Component {
  public:
    explicit MeshCollider(Asset<Mesh> shape) : Shape(std::move(shape)) {}
    Asset<Mesh> Shape;
};

}  // namespace Velmora::Platform

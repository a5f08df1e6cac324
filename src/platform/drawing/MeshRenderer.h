// Shows a mesh where its object stands.
#pragma once

#include <optional>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::Platform {

class MeshRenderer final : public Component {
  public:
    MeshRenderer() = default;
    MeshRenderer(Asset<Mesh> shape, Asset<Material> material)
        : Shape(std::move(shape)), Materials{std::move(material)} {}

    Asset<Mesh> Shape;
    std::vector<Asset<Material>> Materials;  // one for each sub-mesh, or a single one for all
    std::optional<PropertyBlock> Block;      // goes before the materials' own values
    bool CastsShadow = true, ReceivesShadow = true;

    // Of the first material.
    Asset<Material> MainMaterial() const { return Materials.empty() ? nullptr : Materials[0]; }
    Bounds WorldBox() const;
    // Some camera saw it in the last frame that was drawn.
    bool WasVisible() const;

    void OnEnabled() override;
    void OnDisabled() override;

  private:
    friend class SceneDrawing;
    std::uint64_t _seenIn = 0;  // one more than the number of the frame
    std::size_t _place = 0;     // among the renderers that are on
};

// What bumps into things. Nothing in this layer asks for it; a game logic that does finds the meshes by it.
class MeshCollider : public Component {
  public:
    explicit MeshCollider(Asset<Mesh> shape) : Shape(std::move(shape)) {}
    Asset<Mesh> Shape;
};

}  // namespace Velmora::Platform

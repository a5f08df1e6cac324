// Draw calls that are recorded once and repeated in every frame. Add a command buffer to
// Camera::AfterBlended to have it drawn.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Mesh.h"

namespace Velmora::Platform {

// Transforms and property blocks are copied when a draw call is recorded. Meshes and materials are not
// copied, so the next frame shows what has changed in them. Draw calls whose mesh or material was destroyed
// are skipped.
class CommandBuffer {
  public:
    struct Command {
        Asset<Mesh> Shape;
        std::size_t SubMesh = 0;
        Asset<Platform::Material> Material;
        int Pass = 0;                  // of the material's shader, from 0 to Shader::Passes - 1
        std::vector<Mat4> Transforms;  // from the mesh to world space; the mesh is drawn once for each
        PropertyBlock Block;
    };

    explicit CommandBuffer(std::string name = "") : Name(std::move(name)) {}
    std::string Name;

    void Clear();
    // Records a draw call for one sub-mesh. `pass` chooses a variant of the material's shader
    // (Shader::Passes).
    void Draw(const Asset<Mesh>& shape, std::size_t subMesh, const Asset<Material>& material, int pass,
              const Mat4& transform, const PropertyBlock& block = {}) {
        Draw(shape, subMesh, material, pass, std::span(&transform, 1), block);
    }
    // Records one call that draws the sub-mesh once for each transform. A property of the block may then have
    // one value for each of them.
    void Draw(const Asset<Mesh>& shape, std::size_t subMesh, const Asset<Material>& material, int pass,
              std::span<const Mat4> transforms, const PropertyBlock& block);

    // The draw calls that were recorded since the last Clear.
    std::span<const Command> Recorded() const { return {_commands.data(), _count}; }

  private:
    // Only the first `_count` commands are recorded. The others keep their memory, so that recording them
    // again allocates nothing.
    std::vector<Command> _commands;
    std::size_t _count = 0;
};

}  // namespace Velmora::Platform

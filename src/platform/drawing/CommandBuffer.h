// Draws that are recorded once and run in every frame as they stand, in their order.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "platform/assets/Material.h"
#include "platform/assets/Mesh.h"

namespace Velmora::Platform {

// Matrices and blocks are copied when a draw is recorded; meshes and materials are read when it runs.
class CommandBuffer {
  public:
    struct Command {
        Asset<Mesh> Shape;
        std::size_t SubMesh = 0;
        Asset<Platform::Material> Material;
        int Pass = 0;
        std::vector<Mat4> Places;  // more than one: values of the block may have one for each
        PropertyBlock Block;
    };

    explicit CommandBuffer(std::string name = "") : Name(std::move(name)) {}
    std::string Name;

    void Clear();
    void Draw(const Asset<Mesh>& shape, std::size_t subMesh, const Asset<Material>& material, int pass,
              const Mat4& place, const PropertyBlock& block = {}) {
        Draw(shape, subMesh, material, pass, std::span(&place, 1), block);
    }
    void Draw(const Asset<Mesh>& shape, std::size_t subMesh, const Asset<Material>& material, int pass,
              std::span<const Mat4> places, const PropertyBlock& block);

    std::span<const Command> Recorded() const { return {_commands.data(), _count}; }

  private:
    std::vector<Command> _commands;  // those past the count keep their memory for the next frame
    std::size_t _count = 0;
};

}  // namespace Velmora::Platform

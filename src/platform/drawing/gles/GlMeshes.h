// The meshes of the layer as OpenGL has them.
#pragma once

#include <GLES3/gl3.h>

#include <array>
#include <unordered_map>
#include <vector>

#include "platform/assets/Mesh.h"

namespace Velmora::Platform {

// Where the shaders find the fields of a vertex; then come the placement, as four columns, and what else
// belongs to one mesh of many in a draw.
constexpr GLuint PlaceAttribute = 5, InstanceAttribute = 9;

class GlMeshes {
  public:
    ~GlMeshes();

    struct Range {
        GLsizei Count;
        GLenum Type;
        const void* Start;
    };
    // Binds the vertices and gives the indices of the sub-mesh.
    Range Bind(Mesh& mesh, std::size_t subMesh);
    // Frees those whose mesh is gone.
    void Sweep();

  private:
    struct Entry {
        Ref<Mesh> Who;
        int Changes = -1;
        GLuint Array = 0;
        std::array<GLuint, 7> Buffers{};  // those of the mesh, and the indices
        std::vector<Range> Ranges;

        void Delete() const;
    };
    void Take(Entry& entry, Mesh& mesh);
    void TakeIndices(Entry& entry, const Mesh& mesh);

    std::unordered_map<std::uint64_t, Entry> _entries;
    std::vector<std::uint32_t> _indices;
    std::vector<std::uint16_t> _shortIndices;
};

}  // namespace Velmora::Platform

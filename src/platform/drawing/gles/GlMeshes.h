// The meshes of the layer as OpenGL has them.
#pragma once

#include <GLES3/gl3.h>

#include <array>
#include <unordered_map>
#include <vector>

#include "platform/assets/Mesh.h"

namespace Velmora::Platform {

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
    // For vertices that are no mesh's.
    void Bind(GLuint array);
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
    GLuint _bound = 0;
    std::vector<std::uint32_t> _indices;
    std::vector<std::uint16_t> _shortIndices;
};

}  // namespace Velmora::Platform

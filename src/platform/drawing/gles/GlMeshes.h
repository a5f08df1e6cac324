// Copies of meshes in graphics memory.
#pragma once

#include <array>
#include <unordered_map>
#include <vector>

#include "platform/assets/Mesh.h"
#include "platform/drawing/gles/OpenGl.h"

namespace Velmora::Platform {

class GlMeshes {
  public:
    ~GlMeshes();

    // The arguments for glDrawElements that draw one or more sub-meshes.
    struct Range {
        GLsizei Count;
        GLenum Type;
        const void* Start;
    };
    // Binds the vertex array of a mesh and returns the indices of its sub-meshes from `first` to `last`,
    // which follow one another. If the mesh is new or has changed, it is first copied to graphics memory.
    Range Bind(Mesh& mesh, std::size_t first, std::size_t last);
    // Binds a vertex array and its index buffer. Vertex arrays should remember their index buffers, but some
    // drivers forget them.
    void Bind(GLuint array, GLuint indices);
    // Frees the copies of meshes that were destroyed.
    void FreeUnused();

  private:
    struct Entry {
        std::weak_ptr<const void> Lifetime;  // Mesh::ContentLifetime()
        // What the mesh had at the time of the last copy.
        int Changes = 0, VertexCount = 0;
        std::vector<Mesh::Column> Columns;
        GLuint Array = 0;
        std::array<GLuint, Mesh::IndexBuffer + 1> Buffers{};  // in the same order as those of the mesh
        std::vector<Range> Ranges;                            // one for each sub-mesh

        void Delete() const;
    };
    // Copies what has changed since the last copy to graphics memory.
    void Upload(Entry& entry, Mesh& mesh);
    static void SetLayout(const Entry& entry, std::span<const Mesh::Column> columns);
    void UploadIndices(Entry& entry, const Mesh& mesh);

    std::unordered_map<std::uint64_t, Entry> _entries;  // by Mesh::ContentId()
    GLuint _bound = 0;
    // Memory for UploadIndices, which keeps it for the next mesh.
    std::vector<std::uint32_t> _indices;
    std::vector<std::uint16_t> _shortIndices;
};

}  // namespace Velmora::Platform

/*
 * Keeps one vertex array with its buffers for each mesh content and copies only data that has
 * changed. Bind finds or creates the entry, binds it and calls Upload if the mesh's change count
 * differs from the copied one. Upload compares each buffer's last change with that count and
 * redoes the layout or the indices only if needed. _bound remembers the current vertex array, so
 * arrays must be bound through Bind.
 */
#include "platform/drawing/gles/GlMeshes.h"

#include <utility>

namespace Velmora::Platform {

// The names are not reset, so the entry must not be used afterwards.
void GlMeshes::Entry::Delete() const {
    glDeleteVertexArrays(1, &Array);
    glDeleteBuffers(static_cast<GLsizei>(Buffers.size()), Buffers.data());
}

GlMeshes::~GlMeshes() {
    for (auto& [id, entry] : _entries) entry.Delete();
}

void GlMeshes::FreeUnused() {
    // OpenGL may reuse the name of a deleted vertex array. If _bound still held that name, Bind
    // would skip a new array with the same one.
    Bind(0, 0);
    std::erase_if(_entries, [](const auto& item) {
        const Entry& entry = item.second;
        if (!entry.Lifetime.expired()) return false;
        entry.Delete();
        return true;
    });
}

void GlMeshes::Bind(GLuint array, GLuint indices) {
    if (std::exchange(_bound, array) == array) return;
    glBindVertexArray(array);
    // The index buffer belongs to the state of the bound vertex array, so it has to come second.
    glBindBuffer(GL_ELEMENT_ARRAY_BUFFER, indices);
}

GlMeshes::Range GlMeshes::Bind(Mesh& mesh, std::size_t first, std::size_t last) {
    Entry& entry = _entries[mesh.ContentId()];
    if (entry.Array == 0) {
        entry.Lifetime = mesh.ContentLifetime();
        glGenVertexArrays(1, &entry.Array);
        glGenBuffers(static_cast<GLsizei>(entry.Buffers.size()), entry.Buffers.data());
    }
    Bind(entry.Array, entry.Buffers.back());
    if (entry.Changes != mesh.Changes()) Upload(entry, mesh);
    // If `last` is too high, the range has no indices. For sub-meshes with 6, 3 and 12 indices, 1
    // to 2 gives 15 indices from the start of sub-mesh 1.
    if (last >= entry.Ranges.size()) return {};
    Range range = entry.Ranges[first];
    for (std::size_t i = first + 1; i <= last; ++i) range.Count += entry.Ranges[i].Count;
    return range;
}

void GlMeshes::Upload(Entry& entry, Mesh& mesh) {
    const GLenum usage = mesh.IsDynamic ? GL_STREAM_DRAW : GL_STATIC_DRAW;
    for (std::size_t buffer = 0; buffer < Mesh::IndexBuffer; ++buffer) {
        if (mesh.LastChange(buffer) <= entry.Changes) continue;
        const auto bytes = mesh.Vertices(buffer);
        glBindBuffer(GL_ARRAY_BUFFER, entry.Buffers[buffer]);
        glBufferData(GL_ARRAY_BUFFER, static_cast<GLsizeiptr>(bytes.size()), bytes.data(), usage);
    }
    if (std::vector<Mesh::Column> columns = mesh.Columns(); columns != entry.Columns) {
        SetLayout(entry, columns);
        entry.Columns = std::move(columns);
    }
    // The number of vertices decides which triangles are valid.
    if (mesh.LastChange(Mesh::IndexBuffer) > entry.Changes || mesh.VertexCount() != entry.VertexCount) {
        UploadIndices(entry, mesh);
        entry.VertexCount = mesh.VertexCount();
    }
    // The comparisons above need the old count, so it is replaced after them.
    entry.Changes = mesh.Changes();
    mesh.OnDataCopied();
}

// Tells OpenGL where the fields of the vertices are in the buffers.
void GlMeshes::SetLayout(const Entry& entry, std::span<const Mesh::Column> columns) {
    // A field that the mesh no longer has would otherwise still be read from its old buffer.
    for (GLuint field = 0; field < VertexFields; ++field) glDisableVertexAttribArray(field);
    for (const Mesh::Column& column : columns) {
        const auto field = static_cast<GLuint>(column.Part.Field);
        // glVertexAttribPointer stores the buffer that is bound at this moment.
        glBindBuffer(GL_ARRAY_BUFFER, entry.Buffers[column.Buffer]);
        glEnableVertexAttribArray(field);
        glVertexAttribPointer(field, column.Part.Count, column.Part.IsBytes ? GL_UNSIGNED_BYTE : GL_FLOAT,
                              column.Part.IsBytes, static_cast<GLsizei>(column.Stride),
                              reinterpret_cast<const void*>(column.Offset));
    }
}

// The indices in graphics memory already include SubMesh::BaseVertex. They have 16 bits if that is enough for
// all vertices, and invalid triangles are left out.
void GlMeshes::UploadIndices(Entry& entry, const Mesh& mesh) {
    // 65536 vertices still fit, as their highest index is 65535.
    const bool isShort = mesh.VertexCount() <= 0x10000;
    const std::size_t size = isShort ? 2 : 4;
    _indices.clear();
    entry.Ranges.clear();
    for (std::size_t i = 0; i < mesh.SubMeshes().size(); ++i) {
        const std::size_t start = _indices.size();
        mesh.AddTriangles(_indices, i);
        // Start is an offset in bytes: after 300 short indices, the next sub-mesh starts at 600.
        // Empty sub-meshes get a range, too, so that positions match sub-mesh numbers.
        entry.Ranges.push_back({static_cast<GLsizei>(_indices.size() - start),
                                isShort ? GLenum{GL_UNSIGNED_SHORT} : GLenum{GL_UNSIGNED_INT},
                                reinterpret_cast<const void*>(start * size)});
    }
    const void* data = _indices.data();
    if (isShort) {
        _shortIndices.assign(_indices.begin(), _indices.end());
        data = _shortIndices.data();
    }
    glBufferData(GL_ELEMENT_ARRAY_BUFFER, static_cast<GLsizeiptr>(_indices.size() * size), data,
                 mesh.IsDynamic ? GL_STREAM_DRAW : GL_STATIC_DRAW);
}

}  // namespace Velmora::Platform

// Meshes: vertices and triangles. A mesh is filled either field by field (positions, normals, ...), or with
// interleaved buffers as they are stored in game files. Indices are not checked when they are set: everything
// that reads them skips triangles with vertices that do not exist.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "platform/core/Math.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

enum class VertexField { Position, Normal, Colour, Uv0, Uv1 };
constexpr unsigned VertexFields = 5;

// How one field of a vertex is stored: as `Count` floats, or as `Count` bytes whose values 0 to 255 mean 0
// to 1.
struct VertexPart {
    VertexField Field;
    int Count;
    bool IsBytes = false;

    std::size_t Size() const { return static_cast<std::size_t>(Count) * (IsBytes ? 1 : 4); }
    bool operator==(const VertexPart&) const = default;
};

// A range of triangles that is drawn with a material of its own.
struct SubMesh {
    int IndexStart = 0, IndexCount = 0;
    int BaseVertex = 0;  // added to each index
    // The renderer does not need these.
    int FirstVertex = 0, VertexCount = 0;
    Bounds Box;
};

// A copy of a mesh (`Make<Mesh>(*mesh)`) uses the same memory as the original, until one of them is changed.
// This is also true for graphics memory.
class Mesh : public AssetThing {
  public:
    explicit Mesh(std::string name = "") : Name(std::move(name)) {}

    std::string Name;
    Bounds Box;  // cameras draw the mesh if they see this box; set it yourself or with ComputeBounds
    bool IsDynamic = false;  // tells the renderer that the mesh changes often
    // Called in each frame before the mesh or its shadow is drawn, once or several times; may be empty. It
    // can update the vertices, so that this takes no time while nobody sees the mesh. Before that, Box must
    // already contain the new vertices, because it decides whether the mesh is visible. The function must not
    // switch mesh renderers on or off.
    std::function<void()> BeforeDrawn;

    int VertexCount() const { return _content->VertexCount; }
    void Clear();

    // ---- To fill the mesh field by field. The number of positions is the number of vertices. Other fields
    // with fewer values are ignored.

    void SetPositions(std::span<const Vec3> values) { SetField({VertexField::Position, 3}, values); }
    void SetNormals(std::span<const Vec3> values) { SetField({VertexField::Normal, 3}, values); }
    void SetColours(std::span<const Colour32> values) { SetField({VertexField::Colour, 4, true}, values); }
    void SetColours(std::span<const Colour> values) { SetField({VertexField::Colour, 4}, values); }
    void SetUv0(std::span<const Vec2> values) { SetField({VertexField::Uv0, 2}, values); }
    void SetUv0(std::span<const Vec3> values) { SetField({VertexField::Uv0, 3}, values); }
    void SetUv1(std::span<const Vec2> values) { SetField({VertexField::Uv1, 2}, values); }
    // Three indices for each triangle. Missing sub-meshes before this one are added as empty ones.
    void SetTriangles(std::span<const std::uint32_t> indices, std::size_t subMesh = 0);

    void ComputeNormals();  // smooth normals, from the positions and triangles
    void ComputeBounds();   // sets Box

    // ---- To fill the mesh with whole buffers. First set the layouts, which determine the size of the
    // buffers.

    void SetVertexLayout(int vertexCount, std::span<const VertexPart> layout);
    void WriteVertices(std::size_t offset, std::span<const std::uint8_t> bytes);
    // An index has 2 or 4 bytes. If this number stays the same, keeps the old indices as far as they fit.
    void SetIndexLayout(int indexCount, int bytesEach);
    void WriteIndices(std::size_t offset, std::span<const std::uint8_t> bytes);
    void SetSubMeshes(std::span<const SubMesh> subMeshes);
    void SetSubMeshes(std::initializer_list<SubMesh> subMeshes) {
        SetSubMeshes(std::span(subMeshes.begin(), subMeshes.size()));
    }

    // Frees the main memory as soon as the renderer has copied the data, unless a copy of the mesh uses it.
    // The mesh can then not be read any more, so do not use this for meshes with a MeshCollider.
    void DropData() { _isKept = false; }
    // Makes the same mesh again. Set this on meshes whose data is dropped: a phone may take away the graphics
    // memory while another app is in front. If this throws an IoException, it is called again later.
    std::function<Asset<Mesh>()> Recreate;
    // Brings dropped data back with Recreate, if it is set. Called when there is a new renderer
    // (Drawing::Replace).
    void Restore();

    // ---- To read the mesh. The results are empty if the mesh lacks the field.

    std::vector<Vec3> Positions() const { return Read<Vec3>(VertexField::Position); }
    std::vector<Vec3> Normals() const { return Read<Vec3>(VertexField::Normal); }
    std::vector<Colour> Colours() const { return Read<Colour>(VertexField::Colour); }
    std::vector<Vec3> Uv0() const { return Read<Vec3>(VertexField::Uv0); }
    std::vector<Vec2> Uv1() const { return Read<Vec2>(VertexField::Uv1); }
    const std::vector<SubMesh>& SubMeshes() const { return _content->SubMeshes; }
    // Three vertex numbers for each valid triangle.
    std::vector<std::uint32_t> Triangles(std::size_t subMesh = 0) const;
    // Appends three vertex numbers for each valid triangle to `vertices`.
    void AddTriangles(std::vector<std::uint32_t>& vertices, std::size_t subMesh) const;

    // ---- For the renderer

    // Where a field of the vertices is stored: in which buffer, at which offset, and how many bytes apart.
    struct Column {
        VertexPart Part;
        std::size_t Buffer, Offset, Stride;

        bool operator==(const Column&) const = default;
    };
    std::vector<Column> Columns() const;  // the fields that have a value for every vertex
    // There is a buffer for each field, one for interleaved vertices, and one for the indices.
    static constexpr std::size_t Interleaved = VertexFields, IndexBuffer = Interleaved + 1;
    std::span<const std::uint8_t> Vertices(std::size_t buffer) const { return _content->Buffers.at(buffer); }
    std::span<const std::uint8_t> Indices() const { return Vertices(IndexBuffer); }
    int IndexBytes() const { return _content->IndexBytes; }
    int Changes() const { return _content->Changes; }  // grows whenever the renderer must copy data again
    // Returns what Changes() was after the last change of a buffer. Sub-meshes count as a part of
    // IndexBuffer.
    int LastChange(std::size_t buffer) const { return _content->LastChanges.at(buffer); }
    void OnDataCopied();  // the renderer calls this after it has copied the data
    // A number that the mesh shares with its copies, as long as they use the same memory.
    std::uint64_t ContentId() const { return _content->Id; }
    // Expires when no mesh has this ContentId any more.
    std::weak_ptr<const void> ContentLifetime() const { return _content; }

  private:
    friend class MeshCache;

    struct Content {
        std::uint64_t Id = NewId();
        int VertexCount = 0;
        std::array<ByteBuffer, IndexBuffer + 1> Buffers;
        std::vector<Column> Columns;
        int IndexBytes = 4;
        std::vector<SubMesh> SubMeshes;
        int Changes = 0;
        std::array<int, IndexBuffer + 1> LastChanges{};  // of each buffer

        static std::uint64_t NewId();
        // Whether the data was freed after the renderer had copied it.
        bool IsDropped() const;
    };
    // Returns the content, so that one of its buffers can be changed. If copies of the mesh use it, the mesh
    // first gets a content of its own.
    Content& Change(std::size_t buffer);
    void FreeData() override;

    template <class T> void SetField(VertexPart part, std::span<const T> values) {
        SetField(part, values.size(), std::as_bytes(values));
    }
    void SetField(VertexPart part, std::size_t count, std::span<const std::byte> bytes);
    const Column* Find(VertexField field) const;
    template <class T> std::vector<T> Read(VertexField field) const;
    std::uint32_t IndexAt(std::size_t i) const;
    template <class F> void ForEachTriangle(std::size_t subMesh, F use) const;

    std::shared_ptr<Content> _content = std::make_shared<Content>();
    bool _isKept = true;
};

}  // namespace Velmora::Platform

// Meshes: vertices and triangles, set field by field, or copied from a file as whole interleaved buffers.
// Indices may come unchecked: whatever uses them leaves out the triangles that name a missing vertex.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <initializer_list>
#include <span>
#include <string>
#include <vector>

#include "base/Bytes.h"
#include "platform/core/Math.h"
#include "platform/core/Thing.h"

namespace Velmora::Platform {

enum class VertexField { Position, Normal, Colour, Uv0, Uv1 };
constexpr unsigned VertexFields = 5;

// One field of an interleaved vertex: so many floats, or bytes that stand for 0 to 1.
struct VertexPart {
    VertexField Field;
    int Count;
    bool IsBytes = false;

    std::size_t Size() const { return static_cast<std::size_t>(Count) * (IsBytes ? 1 : 4); }
};

struct SubMesh {
    int IndexStart = 0, IndexCount = 0;
    int BaseVertex = 0;  // added to each index
    int FirstVertex = 0, VertexCount = 0;
    Bounds Box;
};

class Mesh : public AssetThing {
  public:
    explicit Mesh(std::string name = "") : Name(std::move(name)) {}

    std::string Name;
    Bounds Box;              // decides whether cameras see it; set by its maker or by ComputeBounds
    bool IsDynamic = false;  // rewritten often

    int VertexCount() const { return _vertexCount; }
    void Clear();

    // ---- Field by field. There are as many vertices as positions; a field with fewer values counts as
    // missing.

    void SetPositions(std::span<const Vec3> values) { SetField({VertexField::Position, 3}, values); }
    void SetNormals(std::span<const Vec3> values) { SetField({VertexField::Normal, 3}, values); }
    void SetColours(std::span<const Colour32> values) { SetField({VertexField::Colour, 4, true}, values); }
    void SetColours(std::span<const Colour> values) { SetField({VertexField::Colour, 4}, values); }
    void SetUv0(std::span<const Vec2> values) { SetField({VertexField::Uv0, 2}, values); }
    void SetUv0(std::span<const Vec3> values) { SetField({VertexField::Uv0, 3}, values); }
    void SetUv1(std::span<const Vec2> values) { SetField({VertexField::Uv1, 2}, values); }
    // Sub-meshes before it that have no triangles yet are empty.
    void SetTriangles(std::span<const std::uint32_t> indices, std::size_t subMesh = 0);

    void ComputeNormals();
    void ComputeBounds();

    // ---- As whole buffers

    void SetVertexLayout(int vertexCount, std::span<const VertexPart> layout);
    void WriteVertices(std::size_t offset, std::span<const std::uint8_t> bytes);
    void SetIndexLayout(int indexCount, int bytesEach);  // 2 or 4; keeps what fits
    void WriteIndices(std::size_t offset, std::span<const std::uint8_t> bytes);
    void SetSubMeshes(std::span<const SubMesh> subMeshes);
    void SetSubMeshes(std::initializer_list<SubMesh> subMeshes) {
        SetSubMeshes(std::span(subMeshes.begin(), subMeshes.size()));
    }

    // Frees the memory once what draws has taken the data. Not for meshes that get a collider.
    void DropData() { _isKept = false; }
    // The same as for textures.
    std::function<Asset<Mesh>()> Recreate;
    void Restore();

    // ---- To read back. Empty for a field that is missing.

    std::vector<Vec3> Positions() const { return Read<Vec3>(VertexField::Position); }
    std::vector<Vec3> Normals() const { return Read<Vec3>(VertexField::Normal); }
    std::vector<Colour> Colours() const { return Read<Colour>(VertexField::Colour); }
    std::vector<Vec3> Uv0() const { return Read<Vec3>(VertexField::Uv0); }
    std::vector<Vec2> Uv1() const { return Read<Vec2>(VertexField::Uv1); }
    const std::vector<SubMesh>& SubMeshes() const { return _subMeshes; }
    // Vertices of the sound triangles, three each.
    std::vector<std::uint32_t> Triangles(std::size_t subMesh = 0) const;
    void AddTriangles(std::vector<std::uint32_t>& vertices, std::size_t subMesh) const;

    // ---- For what draws

    struct Column {
        VertexPart Part;
        std::size_t Buffer, Offset, Stride;
    };
    std::vector<Column> Columns() const;  // without missing ones
    std::span<const std::uint8_t> Vertices(std::size_t buffer) const { return _buffers.at(buffer); }
    std::span<const std::uint8_t> Indices() const { return _indices; }
    int IndexBytes() const { return _indexBytes; }
    int Changes() const { return _changes; }  // grows whenever its data must be taken anew
    void DataTaken();

  private:
    void FreeData() override;

    template <class T> void SetField(VertexPart part, std::span<const T> values) {
        SetField(part, values.size(), std::as_bytes(values));
    }
    void SetField(VertexPart part, std::size_t count, std::span<const std::byte> bytes);
    void FreeBuffers();
    const Column* Find(VertexField field) const;
    template <class T> std::vector<T> Read(VertexField field) const;
    std::uint32_t IndexAt(std::size_t i) const;
    template <class F> void ForEachTriangle(std::size_t subMesh, F use) const;

    static constexpr std::size_t Interleaved = VertexFields;  // the buffer behind those of the single fields

    int _vertexCount = 0;
    std::array<ByteBuffer, Interleaved + 1> _buffers;
    std::vector<Column> _columns;
    ByteBuffer _indices;
    int _indexBytes = 4;
    std::vector<SubMesh> _subMeshes;
    bool _isKept = true;
    int _changes = 0;
};

}  // namespace Velmora::Platform

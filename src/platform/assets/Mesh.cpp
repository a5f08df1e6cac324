/*
 * Keeps vertices and triangles as raw bytes in a content that several meshes can share, and turns
 * them back into vectors on request. The setters go through Change, which gives the mesh a content
 * of its own if others hold the same one, and numbers the change so that a reader can tell which
 * buffers are newer than its copy. Columns record where a vertex field lies, so the same reading
 * code serves separate and interleaved buffers. Sizes and indices are compared with the vertex
 * count only on reading, in Find and ForEachTriangle. OnDataCopied and Restore work on the shared
 * content directly.
 */
#include "platform/assets/Mesh.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>

namespace Velmora::Platform {

std::uint64_t Mesh::Content::NewId() {
    static std::atomic<std::uint64_t> last = 0;  // workers create meshes, too
    return ++last;
}

// Dropping empties the buffers but leaves the sub-meshes, so a sub-mesh that still counts indices
// beside an empty index buffer reveals it. A cleared mesh has no sub-meshes and therefore does not
// look dropped.
bool Mesh::Content::IsDropped() const {
    return Buffers[IndexBuffer].empty() && std::ranges::any_of(SubMeshes, &SubMesh::IndexCount);
}

// Call this before taking references into the content, or they may point into the one that other
// meshes use. Weak pointers do not raise use_count, so they cause no copy.
Mesh::Content& Mesh::Change(std::size_t buffer) {
    if (_content.use_count() > 1) {
        _content = std::make_shared<Content>(*_content);
        // The copy took over the old id, but equal ids mean shared memory.
        _content->Id = Content::NewId();
    }
    // If Changes was 7, it and the number of this buffer become 8, while the other buffers keep
    // their lower numbers.
    _content->LastChanges[buffer] = ++_content->Changes;
    return *_content;
}

void Mesh::Clear() {
    Content& content = Change(IndexBuffer);
    content.VertexCount = 0;
    for (ByteBuffer& buffer : content.Buffers) buffer.clear();
    // Change has marked only the index buffer, but the others were emptied as well.
    content.LastChanges.fill(content.Changes);
    content.Columns.clear();
    content.IndexBytes = 4;
    content.SubMeshes.clear();
}

// ---- Filling the mesh field by field

void Mesh::SetField(VertexPart part, std::size_t count, std::span<const std::byte> bytes) {
    const auto buffer = static_cast<std::size_t>(part.Field);
    Content& content = Change(buffer);
    const auto* from = reinterpret_cast<const std::uint8_t*>(bytes.data());
    content.Buffers[buffer].assign(from, from + bytes.size());
    // Find takes the first column of a field, so the older one has to go. It may have pointed into
    // the interleaved buffer, whose bytes stay as they are.
    std::erase_if(content.Columns, [&](const Column& column) { return column.Part.Field == part.Field; });
    content.Columns.push_back({part, buffer, 0, part.Size()});
    // Other fields leave the vertex count alone. If they turn out too short for it, Find ignores
    // them.
    if (part.Field == VertexField::Position) content.VertexCount = static_cast<int>(count);
}

// The indices of all sub-meshes are stored one after the other, in any order, so those behind this one's
// move.
void Mesh::SetTriangles(std::span<const std::uint32_t> indices, std::size_t subMesh) {
    constexpr const char* needsClear = "clear the mesh before its triangles are set one by one";
    // The code below writes indices of 4 bytes, so it cannot extend a buffer of 2-byte ones. In a
    // dropped mesh, the old ranges point at bytes that are gone.
    if (_content->IndexBytes != 4 || _content->IsDropped()) throw InvalidOperationException(needsClear);
    Content& content = Change(IndexBuffer);
    ByteBuffer& all = content.Buffers[IndexBuffer];
    const bool isNew = subMesh >= content.SubMeshes.size();
    // Added sub-meshes are empty and start at the end of the present indices. One that is filled
    // later inserts its indices there and pushes the others back.
    while (content.SubMeshes.size() <= subMesh)
        content.SubMeshes.push_back({.IndexStart = static_cast<int>(all.size() / 4)});
    SubMesh& own = content.SubMeshes[subMesh];
    const std::int64_t oldEnd = std::int64_t{own.IndexStart} + own.IndexCount;
    // SetSubMeshes stores ranges unchecked. One that reaches outside the buffer would make the
    // insertion or erasure below go out of bounds.
    if (own.IndexStart < 0 || own.IndexCount < 0 || 4 * oldEnd > std::ssize(all))
        throw InvalidOperationException(needsClear);
    // With sub-meshes of 6 and 3 indices, setting 9 for the first gives a growth of 3: 12 bytes
    // are inserted at byte 24, 36 bytes are copied to the start, and the second sub-mesh moves
    // from index 6 to 9. Setting 3 instead gives -3 and erases bytes 12 to 24.
    const int growth = static_cast<int>(indices.size()) - own.IndexCount;
    const auto end = all.begin() + 4 * oldEnd;
    if (growth > 0)
        all.insert(end, static_cast<std::size_t>(4 * growth), 0);
    else
        all.erase(end + 4 * growth, end);
    if (!indices.empty())
        std::memcpy(&all[static_cast<std::size_t>(4 * own.IndexStart)], indices.data(), indices.size_bytes());
    own.IndexCount += growth;
    own.VertexCount = content.VertexCount;
    if (isNew) return;  // no indices follow those of a new sub-mesh
    // Compares with the old end, because the indices have already moved but the starts have not.
    for (SubMesh& other : content.SubMeshes)
        if (&other != &own && other.IndexStart >= oldEnd) other.IndexStart += growth;
}

// ---- Filling the mesh with whole buffers

void Mesh::SetVertexLayout(int vertexCount, std::span<const VertexPart> layout) {
    Content& content = Change(Interleaved);
    content.VertexCount = vertexCount;
    content.Columns.clear();
    std::size_t stride = 0;
    // Each column stores the full stride, so it must be known before the first one is added. Three
    // floats, three floats and four bytes give a stride of 28 and offsets of 0, 12 and 24.
    for (const VertexPart& part : layout) stride += part.Size();
    std::size_t offset = 0;
    for (const VertexPart& part : layout) {
        content.Columns.push_back({part, Interleaved, offset, stride});
        offset += part.Size();
    }
    content.Buffers[Interleaved].resize(stride * static_cast<std::size_t>(vertexCount));
}

static void Write(ByteBuffer& buffer, std::size_t offset, std::span<const std::uint8_t> bytes) {
    // Subtracting after the first test avoids the sum of offset and size, which could wrap around
    // and pass.
    if (offset > buffer.size() || bytes.size() > buffer.size() - offset)
        throw IndexException("mesh data past the end of its buffer");
    if (!bytes.empty()) std::memcpy(&buffer[offset], bytes.data(), bytes.size());
}

void Mesh::WriteVertices(std::size_t offset, std::span<const std::uint8_t> bytes) {
    Write(Change(Interleaved).Buffers[Interleaved], offset, bytes);
}

// Does not touch the sub-meshes. After a call with 2 bytes for each index, SetTriangles throws
// until the mesh is cleared or gets a layout with 4.
void Mesh::SetIndexLayout(int indexCount, int bytesEach) {
    Content& content = Change(IndexBuffer);
    content.IndexBytes = bytesEach;
    content.Buffers[IndexBuffer].resize(static_cast<std::size_t>(indexCount) *
                                        static_cast<std::size_t>(bytesEach));
}

void Mesh::WriteIndices(std::size_t offset, std::span<const std::uint8_t> bytes) {
    Write(Change(IndexBuffer).Buffers[IndexBuffer], offset, bytes);
}

void Mesh::SetSubMeshes(std::span<const SubMesh> subMeshes) {
    Change(IndexBuffer).SubMeshes.assign(subMeshes.begin(), subMeshes.end());
}

// Leaves Changes as it is, so freeing the memory does not look like new data to copy. The layout,
// counts and sub-meshes stay too, and Restore relies on them.
void Mesh::OnDataCopied() {
    if (_isKept || _content.use_count() > 1) return;
    // clear() would not free the memory.
    for (ByteBuffer& buffer : _content->Buffers) buffer = ByteBuffer();
}

// Takes a new content instead of emptying the old one, which copies of this mesh may still use.
void Mesh::FreeData() { _content = std::make_shared<Content>(); }

void Mesh::Restore() {
    if (!_content->IsDropped() || !Recreate) return;
    const Asset<Mesh> mesh = Recreate();
    if (!mesh || mesh->Indices().empty())
        throw InvalidDataException("the data of " + Name + " could not be restored");
    // Only the bytes are taken over, so Recreate must produce the same layout, vertex count and
    // sub-meshes as before.
    _content->Buffers = mesh->_content->Buffers;  // also restores the copies of this mesh
    _content->LastChanges.fill(++_content->Changes);
}

// ---- Reading the mesh

// Returns nullptr if the field does not have a value for every vertex.
const Mesh::Column* Mesh::Find(VertexField field) const {
    const Content& content = *_content;
    const auto column =
        std::ranges::find(content.Columns, field, [](const Column& c) { return c.Part.Field; });
    if (column == content.Columns.end() || content.VertexCount == 0) return nullptr;
    // The last vertex needs no full stride behind it. For 3 vertices with a stride of 24, a field
    // of 12 bytes at offset 12 needs 2 * 24 + 12 + 12 = 72 bytes.
    const std::size_t needed = column->Stride * static_cast<std::size_t>(content.VertexCount - 1) +
                               column->Offset + column->Part.Size();
    return needed <= content.Buffers[column->Buffer].size() ? &*column : nullptr;
}

std::vector<Mesh::Column> Mesh::Columns() const {
    std::vector<Column> whole;
    for (const Column& column : _content->Columns)
        if (Find(column.Part.Field)) whole.push_back(column);
    return whole;
}

template <class T> std::vector<T> Mesh::Read(VertexField field) const {
    const Column* column = Find(field);
    if (!column) return {};
    std::vector<T> values(static_cast<std::size_t>(VertexCount()));
    const std::uint8_t* from = _content->Buffers[column->Buffer].data() + column->Offset;
    // The stored field and T may differ in length: surplus numbers are skipped, and those not
    // stored stay 0. Texture coordinates of two floats read as Vec3 thus get a Z of 0.
    const std::size_t count =
        std::min(static_cast<std::size_t>(column->Part.Count), sizeof(T) / sizeof(float));
    for (T& value : values) {
        std::array<float, sizeof(T) / sizeof(float)> numbers{};
        if (column->Part.IsBytes)
            for (std::size_t i = 0; i < count; ++i) numbers[i] = static_cast<float>(from[i]) / 255;
        else
            std::memcpy(numbers.data(), from, count * sizeof(float));
        value = std::bit_cast<T>(numbers);
        from += column->Stride;
    }
    return values;
}
// The getters in the header call Read from other source files, which do not see its body, so each
// type they use is instantiated here.
template std::vector<Vec2> Mesh::Read(VertexField) const;
template std::vector<Vec3> Mesh::Read(VertexField) const;
template std::vector<Colour> Mesh::Read(VertexField) const;

// Does not check i; ForEachTriangle keeps it within the buffer.
std::uint32_t Mesh::IndexAt(std::size_t i) const {
    const ByteBuffer& indices = _content->Buffers[IndexBuffer];
    return IndexBytes() == 2 ? LoadLittle<std::uint16_t>(&indices[2 * i])
                             : LoadLittle<std::uint32_t>(&indices[4 * i]);
}

// Calls use(a, b, c) with the vertex numbers of each triangle, except for triangles whose indices or vertices
// are missing.
template <class F> void Mesh::ForEachTriangle(std::size_t subMesh, F use) const {
    if (subMesh >= SubMeshes().size()) return;
    const SubMesh& own = SubMeshes()[subMesh];
    const std::int64_t count = static_cast<std::int64_t>(Indices().size()) / IndexBytes();
    // A negative start ends the loop at once, and 64 bits keep the sums from overflowing. With a
    // start of 6, a count of 7 and 12 stored indices, it visits 6 and 9, then stops because 15
    // exceeds 12.
    for (std::int64_t i = own.IndexStart, end = i + own.IndexCount; i >= 0 && i + 3 <= std::min(end, count);
         i += 3) {
        std::array<std::uint32_t, 3> corners{};
        bool isWhole = true;
        for (std::size_t k = 0; k < 3; ++k) {
            const std::int64_t vertex =
                std::int64_t{IndexAt(static_cast<std::size_t>(i) + k)} + own.BaseVertex;
            // Tested in 64 bits, before the cast below could turn a negative number into a large
            // valid-looking one.
            isWhole &= vertex >= 0 && vertex < VertexCount();
            corners[k] = static_cast<std::uint32_t>(vertex);
        }
        if (isWhole) use(corners[0], corners[1], corners[2]);
    }
}

std::vector<std::uint32_t> Mesh::Triangles(std::size_t subMesh) const {
    std::vector<std::uint32_t> vertices;
    AddTriangles(vertices, subMesh);
    return vertices;
}

void Mesh::AddTriangles(std::vector<std::uint32_t>& vertices, std::size_t subMesh) const {
    ForEachTriangle(subMesh, [&](auto... corners) { (vertices.push_back(corners), ...); });
}

// ---- Computing normals and bounds

void Mesh::ComputeNormals() {
    const std::vector<Vec3> positions = Positions();
    std::vector<Vec3> normals(positions.size());
    // A mesh can have vertices but no readable positions. Its corners would pass the checks of
    // ForEachTriangle and then index empty vectors.
    for (std::size_t i = 0; i < SubMeshes().size() && !positions.empty(); ++i)
        ForEachTriangle(i, [&](std::uint32_t a, std::uint32_t b, std::uint32_t c) {
            // The cross product is twice as long as the triangle is large, so adding it
            // unnormalised gives larger triangles more weight.
            const Vec3 normal = Cross(positions[b] - positions[a], positions[c] - positions[a]);
            for (const std::uint32_t corner : {a, b, c}) normals[corner] = normals[corner] + normal;
        });
    for (Vec3& normal : normals) normal = Normalised(normal);
    SetNormals(normals);
}

void Mesh::ComputeBounds() {
    const std::vector<Vec3> positions = Positions();
    if (positions.empty()) return void(Box = {});
    // Begin with an empty box: a first vertex that is not a number would make the whole box invalid.
    constexpr float infinity = std::numeric_limits<float>::infinity();
    Vec3 low{infinity, infinity, infinity};
    Vec3 high = -low;
    for (const Vec3& p : positions) {
        // The order of the arguments matters: comparisons with NaN are false, so std::min and
        // std::max return their first argument and the box ignores that coordinate.
        low = {std::min(low.X, p.X), std::min(low.Y, p.Y), std::min(low.Z, p.Z)};
        high = {std::max(high.X, p.X), std::max(high.Y, p.Y), std::max(high.Z, p.Z)};
    }
    Box = BoundsOf(low, high);
}

}  // namespace Velmora::Platform

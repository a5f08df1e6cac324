/*
 * Loads a tile file into one pooled buffer and records where the vertices and indices of each
 * group lie in it. Meshes are then filled straight from that buffer, either one per group or
 * joined into one with a sub-mesh per group. The offsets in the groups mean something only while
 * the tile holds its buffer, so make the meshes before calling Release. Reading and the pool work
 * on any thread, while the mesh functions belong to the main thread.
 */
#include "formats/ZvtTile.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <numeric>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "base/Forever.h"

namespace Velmora::World {

using namespace Platform;

namespace {

// Seven floats of four bytes each make up the 28 bytes of VertexSize. Change both together,
// because vertex data is copied without conversion.
constexpr VertexPart layout[] = {{VertexField::Position, 3}, {VertexField::Uv0, 2}, {VertexField::Uv1, 2}};

// Keeps buffers for files, so that the tiles of a drive do not allocate large blocks of memory again and
// again. Any thread may use it.
struct BufferPool {
    // Protects Free. Hold it for each access to the list.
    std::mutex Mutex;
    std::vector<ByteBuffer> Free;

    // Returns a buffer of at least this size. Its content is undefined.
    ByteBuffer Rent(std::size_t size) {
        // Small files get 1 MiB as well, so that their buffers fit more files later. A file of
        // 300,000 bytes gets a buffer of 1,048,576.
        constexpr std::size_t smallest = 1 << 20;
        {
            const std::scoped_lock lock(Mutex);
            // Takes the first buffer that is large enough, not the one that fits best.
            const auto fits = std::ranges::find_if(
                Free, [size](const ByteBuffer& buffer) { return buffer.size() >= size; });
            if (fits != Free.end()) {
                ByteBuffer buffer = std::move(*fits);
                Free.erase(fits);
                return buffer;
            }
        }
        // Allocates after the lock has ended, so that other threads need not wait for it.
        return ByteBuffer(std::max(size, smallest));
    }
    void Return(ByteBuffer buffer) {
        constexpr std::size_t mostKept = 12;
        const std::scoped_lock lock(Mutex);
        // Tiles without data return an empty buffer, which would be of no use here. Above 12
        // buffers, the memory is freed instead.
        if (!buffer.empty() && Free.size() < mostKept) Free.push_back(std::move(buffer));
    }
};
BufferPool& Pool() {
    static auto& pool = Forever<BufferPool>();
    return pool;
}

// Reads the description of a group and skips its vertices and indices, which leaves the reader at
// the next group. The order of the reads is the layout of the file.
ZvtTile::Group ReadGroup(ByteReader& in, bool hasIndexSize, int number, const std::string& path) {
    ZvtTile::Group group;
    group.Texture = in.ShortText();
    group.Light = in.ShortText();
    group.Alpha = in.U8() != 0;
    group.Vertices = in.I32();
    group.Indices = in.I32();
    // Files without this byte keep the default of 4.
    if (hasIndexSize) group.IndexSize = in.U8();
    if (group.IndexSize != 2 && group.IndexSize != 4)
        throw InvalidDataException(fmt::format("{}: group {} index size {}", path, number, group.IndexSize));
    const auto box = in.Read<std::array<float, 6>>();
    group.Bounds = BoundsOf({box[0], box[1], box[2]}, {box[3], box[4], box[5]});
    // A negative count becomes a very large number here, so Skip throws.
    group.VertexAt = in.Position();
    in.Skip(std::uint64_t{static_cast<std::uint32_t>(group.Vertices)} * ZvtTile::VertexSize);
    group.IndexAt = in.Position();
    in.Skip(std::uint64_t{static_cast<std::uint32_t>(group.Indices)} *
            static_cast<unsigned>(group.IndexSize));
    return group;
}

}  // namespace

// When this returns no value or throws, the destructor of `tile` gives the buffer back to the
// pool.
std::optional<ZvtTile> ZvtTile::Read(DataStream& stream, const std::string& path) {
    constexpr std::string_view magic = "ZVT";
    constexpr std::size_t headSize = 8;
    const auto size = static_cast<std::size_t>(stream.Length());
    ZvtTile tile;
    tile.Data = Pool().Rent(size);
    std::size_t length = 0;
    // One read may deliver less than the whole file, so this repeats until nothing more comes. The
    // span ends at the file size, not at the end of the buffer, which is often longer.
    while (const std::size_t count = stream.Read(std::span(tile.Data).subspan(length, size - length)))
        length += count;
    // Leaves out the rest of the buffer, which may still contain bytes of an earlier file.
    const std::span<const std::uint8_t> file = std::span(tile.Data).first(length);
    // The head has four bytes for the magic and the version digit, and four for the number of
    // groups. Version 2 adds the index size to each group.
    if (length < headSize || !std::ranges::equal(file.first(magic.size()), magic) ||
        (file[3] != '1' && file[3] != '2'))
        return {};
    ByteReader in(file);
    in.Skip(magic.size() + 1);
    const std::int32_t groups = in.I32();
    for (int i = 0; i < groups; ++i) {
        try {
            // Running out of data becomes an error with the path and the group number, so that the
            // damaged file can be found.
            tile.Groups.push_back(ReadGroup(in, file[3] == '2', i, path));
        } catch (const EndOfDataException&) {
            throw InvalidDataException(fmt::format("{}: group {} past the end", path, i));
        }
    }
    return tile;
}

std::optional<ZvtTile> ZvtTile::Read(const std::string& path) {
    const auto file = std::make_shared<const FileHandle>(path, FileHandle::Mode::Read);
    DataStream stream(file, 0, file->Size());
    return Read(stream, path);
}

// Leaves Data empty, so a second call has no effect. Groups keep their descriptions, but their
// offsets no longer lead to any bytes.
void ZvtTile::Release() { Pool().Return(std::exchange(Data, {})); }

// ---- Meshes

static SubMesh SubMeshOf(const ZvtTile::Group& group) {
    // Fits a mesh that has this group alone. Join sets the start positions for the others.
    return {.IndexCount = group.Indices, .VertexCount = group.Vertices, .Box = group.Bounds};
}

static std::span<const std::uint8_t> BytesOf(const ByteBuffer& data, std::size_t offset, int count,
                                             std::size_t bytesEach) {
    const std::size_t size = static_cast<std::size_t>(count) * bytesEach;
    // After Release the size is 0, while the offsets from Read lie behind the head of 8 bytes.
    // This therefore throws even for a group with no vertices.
    if (offset + size > data.size()) throw InvalidOperationException("the tile has given its buffer back");
    return std::span(data).subspan(offset, size);
}

std::span<const std::uint8_t> ZvtTile::VerticesOf(const Group& group) const {
    return BytesOf(Data, group.VertexAt, group.Vertices, VertexSize);
}
std::span<const std::uint8_t> ZvtTile::IndicesOf(const Group& group) const {
    return BytesOf(Data, group.IndexAt, group.Indices, static_cast<std::size_t>(group.IndexSize));
}

// The layouts give the numbers and sizes of the elements, so they are set before the bytes are
// written.
ZvtTile::MeshAsset ZvtTile::MakeMesh(const Group& group) const {
    const auto mesh = Make<Mesh>(group.Texture);
    mesh->SetVertexLayout(group.Vertices, layout);
    mesh->WriteVertices(0, VerticesOf(group));
    mesh->SetIndexLayout(group.Indices, group.IndexSize);
    mesh->WriteIndices(0, IndicesOf(group));
    const SubMesh all = SubMeshOf(group);
    mesh->SetSubMeshes({&all, 1});
    mesh->Box = group.Bounds;
    return mesh;
}

ZvtTile::MeshAsset ZvtTile::Join(const std::vector<const Group*>& groups, const std::string& name) const {
    int vertices = 0, indices = 0;
    bool haveShortIndices = true;
    for (const Group* group : groups) {
        vertices += group->Vertices;
        indices += group->Indices;
        haveShortIndices &= group->IndexSize == 2;
    }
    // One mesh has one index size, so a single group with long indices makes all of them long. Two
    // groups with short indices and 40,000 vertices each also get 4 bytes, because the sum of
    // 80,000 is too large.
    const int indexSize = haveShortIndices && vertices < 65536 ? 2 : 4;
    const auto mesh = Make<Mesh>(name);
    mesh->SetVertexLayout(vertices, layout);
    mesh->SetIndexLayout(indices, indexSize);
    std::vector<SubMesh> subMeshes;
    // Lives outside the loop to reuse its memory. `indexBytes` can point into it, so those bytes
    // must be written before the next group changes it.
    ByteBuffer longIndices;
    // Starts with a real box, so that the initial box of the mesh does not become part of the
    // result.
    if (!groups.empty()) mesh->Box = groups[0]->Bounds;
    int firstVertex = 0, firstIndex = 0;
    for (const Group* group : groups) {
        mesh->WriteVertices(static_cast<std::size_t>(firstVertex) * VertexSize, VerticesOf(*group));
        const auto count = static_cast<std::size_t>(group->Indices);
        auto indexBytes = IndicesOf(*group);
        // The sizes differ only when the group has 2 bytes and the mesh 4, because a mesh with 2
        // requires the same of each group. Widening is thus the one conversion needed.
        if (group->IndexSize != indexSize) {
            longIndices.resize(count * 4);
            for (std::size_t i = 0; i < count; ++i)
                StoreLittle<std::uint32_t>(&longIndices[i * 4],
                                           LoadLittle<std::uint16_t>(&indexBytes[i * 2]));
            indexBytes = longIndices;
        }
        mesh->WriteIndices(static_cast<std::size_t>(firstIndex * indexSize), indexBytes);
        SubMesh subMesh = SubMeshOf(*group);
        subMesh.IndexStart = firstIndex;
        // Indices still count from the first vertex of their own group, and BaseVertex makes up
        // for that. If the first group has 100 vertices and 300 indices, the second starts at
        // index 300, and its index 5 means vertex 105.
        subMesh.BaseVertex = subMesh.FirstVertex = firstVertex;
        subMeshes.push_back(subMesh);
        mesh->Box = Joined(mesh->Box, group->Bounds);
        firstVertex += group->Vertices;
        firstIndex += group->Indices;
    }
    mesh->SetSubMeshes(subMeshes);
    return mesh;
}

// Sub-mesh i of the tile belongs to Groups[i]. The collider numbers just the solid groups, so its
// sub-mesh numbers can differ from those of the tile.
ZvtTile::MeshAsset ZvtTile::MakeTileMesh(const std::function<bool(const Group&)>& solid,
                                         MeshAsset& collider) const {
    std::vector<const Group*> all, solidGroups;
    for (const Group& group : Groups) {
        all.push_back(&group);
        if (solid(group)) solidGroups.push_back(&group);
    }
    collider = solidGroups.empty() ? nullptr : Join(solidGroups, "collider");
    return Join(all, "tile");
}

}  // namespace Velmora::World

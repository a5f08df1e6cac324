// Reads the surfaces of a city tile from a ".zvt" file. Vertices and indices are in the file as meshes need
// them, so they are only copied.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "data/store/DataStream.h"
#include "platform/assets/Mesh.h"

namespace Velmora::World {

class ZvtTile {
  public:
    // A surface with one texture, in engine space.
    struct Group {
        std::string Texture, Light;             // the names of the texture and the light map
        bool Alpha = false;                     // whether the texture has holes (see KqfTile::Group)
        int Vertices = 0, Indices = 0;          // the numbers of vertices and indices
        std::size_t VertexAt = 0, IndexAt = 0;  // the offsets of the first vertex and the first index in Data
        int IndexSize = 4;                      // the size of an index in bytes: 2 or 4
        Platform::Bounds Bounds;
    };
    // The bytes of a vertex: its position in space, in the texture and in the light map. Unlike in a KqfTile,
    // (0, 0) is the lower left corner of a texture.
    static constexpr std::size_t VertexSize = 28;

    // Reads a whole file. Returns no value if it is not a ".zvt" file. Throws an InvalidDataException, which
    // contains `path`, if the file is damaged. Any thread may call this.
    static std::optional<ZvtTile> Read(DataStream& stream, const std::string& path);
    // Reads a file by its full path on the device, instead of a file of the game data.
    static std::optional<ZvtTile> Read(const std::string& path);

    ZvtTile() = default;
    ZvtTile(ZvtTile&& other) noexcept { *this = std::move(other); }
    ZvtTile& operator=(ZvtTile&& other) noexcept {
        std::swap(Groups, other.Groups);
        std::swap(Data, other.Data);
        return *this;
    }
    ~ZvtTile() { Release(); }

    std::vector<Group> Groups;
    ByteBuffer Data;  // the file, in a buffer that may be longer

    // Returns Data to a pool, for other tiles. After that, MakeMesh and MakeTileMesh throw. The destructor
    // calls this, too.
    void Release();

    // ---- Main thread only

    using MeshAsset = Platform::Asset<Platform::Mesh>;
    MeshAsset MakeMesh(const Group& group) const;
    // Returns one mesh of all surfaces. Sets `collider` to a mesh of those for which solid(group) is true, or
    // to an empty asset if there are none.
    MeshAsset MakeTileMesh(const std::function<bool(const Group&)>& solid, MeshAsset& collider) const;

  private:
    std::span<const std::uint8_t> VerticesOf(const Group& group) const;
    std::span<const std::uint8_t> IndicesOf(const Group& group) const;
    // Makes one mesh with a sub-mesh for each group.
    MeshAsset Join(const std::vector<const Group*>& groups, const std::string& name) const;
};

}  // namespace Velmora::World

// City tiles whose surfaces are stored as meshes take them. The file stays in one buffer, which is used again
// for other tiles.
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
    struct Group {
        std::string Texture, Light;  // as in KqfTile
        bool Alpha = false;
        int Vertices = 0, Indices = 0;
        std::size_t VertexAt = 0, IndexAt = 0;  // in Data
        int IndexSize = 4;
        Platform::Bounds Bounds;
    };
    static constexpr std::size_t VertexSize = 28;  // position, and two pairs of texture coordinates

    // On any thread. None for a file of another kind; a damaged one is an InvalidDataException that names the
    // path.
    static std::optional<ZvtTile> Read(DataStream& stream, const std::string& path);
    // A file of the device rather than the game data.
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
    ByteBuffer Data;  // may be longer than the file

    // Gives the buffer back; whoever makes meshes of the groups from now on is refused.
    void Release();

    // ---- For the main thread

    using MeshAsset = Platform::Asset<Platform::Mesh>;
    MeshAsset MakeMesh(const Group& group) const;
    // All surfaces as one mesh, and those that are solid as another, or none.
    MeshAsset MakeTileMesh(const std::function<bool(const Group&)>& solid, MeshAsset& collider) const;

  private:
    std::span<const std::uint8_t> VerticesOf(const Group& group) const;
    std::span<const std::uint8_t> IndicesOf(const Group& group) const;
    MeshAsset Join(const std::vector<const Group*>& groups, const std::string& name) const;
};

}  // namespace Velmora::World

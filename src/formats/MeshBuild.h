// Meshes of car models and city tiles, from game space to the engine's. For the main thread.
#pragma once

#include <functional>

#include "formats/KqModel.h"
#include "formats/KqfTile.h"
#include "platform/assets/Mesh.h"

namespace Velmora::World {

class MeshBuild {
  public:
    using MeshAsset = Platform::Asset<Platform::Mesh>;

    // The whole model; with movable parts or without; or one of them alone, round its pivot.
    static MeshAsset FromModel(const KqModel& m) { return FromModel(m, true, -1); }
    static MeshAsset FromModel(const KqModel& m, bool withParts, int part);
    // Pieces that are not kept stay as empty ones, so that their numbers hold.
    static MeshAsset FromModel(const KqModel& m, const std::function<bool(const KqModel::Submesh&)>& keep,
                               const Platform::Vec3& pivot);
    static MeshAsset FromTileGroup(const KqfTile::Group& g);
};

}  // namespace Velmora::World

// Makes meshes in engine space from car models and city tiles, which are in game space. Main thread only.
#pragma once

#include <functional>

#include "formats/KqModel.h"
#include "formats/KqfTile.h"
#include "platform/assets/Mesh.h"

namespace Velmora::World {

class MeshBuild {
  public:
    using MeshAsset = Platform::Asset<Platform::Mesh>;

    // Makes a mesh of the whole model.
    static MeshAsset FromModel(const KqModel& m) { return FromModel(m, true, -1); }
    // If `part` is 0 or more, makes a mesh of that door alone, with its pivot at the origin. Otherwise, makes
    // a mesh of the whole model, or of the model without doors if `withParts` is false.
    static MeshAsset FromModel(const KqModel& m, bool withParts, int part);
    // Makes a mesh of the sub-meshes for which keep(submesh) is true. All others become empty sub-meshes, so
    // that each keeps its index. The mesh has its origin at `pivot`, which is a position in the model.
    static MeshAsset FromModel(const KqModel& m, const std::function<bool(const KqModel::Submesh&)>& keep,
                               const Platform::Vec3& pivot);
    static MeshAsset FromTileGroup(const KqfTile::Group& g);
};

}  // namespace Velmora::World

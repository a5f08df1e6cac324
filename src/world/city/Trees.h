// Makes the trees of a city tile, as one mesh. Their leaves are flat rectangles, which the material turns
// towards the camera.
#pragma once

#include <memory>
#include <string>

#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class Trees {
  public:
    using Prepared = std::shared_ptr<Platform::Mesh>;

    // Reads the files and makes the mesh, on any thread. Returns nullptr for a tile without trees. Throws if
    // the tile's list of trees is damaged.
    static Prepared Prepare(const std::string& area, const std::string& tile);
    // Adds the mesh to the tile's root object, on the main thread.
    static void Apply(const Platform::Ref<Platform::SceneObject>& root, const Prepared& prepared);
    // Reads and adds the trees of a tile immediately, on the main thread.
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        Apply(root, Prepare(area, tile));
    }
};

}  // namespace Velmora::World

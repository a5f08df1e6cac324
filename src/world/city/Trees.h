// The trees of a city tile, as one mesh: trunks, and leaves whose cards the material turns towards the
// camera.
#pragma once

#include <memory>
#include <string>

#include "platform/assets/Mesh.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class Trees {
  public:
    using Prepared = std::shared_ptr<Platform::Mesh>;

    // On any thread. None without trees; throws for a damaged file.
    static Prepared Prepare(const std::string& area, const std::string& tile);
    // On the main thread, below the tile.
    static void Apply(const Platform::Ref<Platform::SceneObject>& root, const Prepared& prepared);
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        Apply(root, Prepare(area, tile));
    }
};

}  // namespace Velmora::World

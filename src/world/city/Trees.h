// The trees of a city tile, as one mesh: trunks, and leaves whose cards the material turns towards the
// camera.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class Trees {
  public:
    struct Prepared {
        std::vector<Platform::Vec3> V;
        std::vector<Platform::Colour32> C;
        std::vector<Platform::Vec2> Uv;
        std::vector<Platform::Vec2> Corner;  // of a leaf, from its middle
        std::vector<std::uint32_t> Idx;
    };

    // On any thread. None without trees; throws for a damaged file.
    static std::optional<Prepared> Prepare(const std::string& area, const std::string& tile);
    // On the main thread, below the tile.
    static void Apply(const Platform::Ref<Platform::SceneObject>& root,
                      const std::optional<Prepared>& prepared);
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        Apply(root, Prepare(area, tile));
    }
};

}  // namespace Velmora::World

// Shows glowing strips across the ends of roads. Strips of the kind "level" only appear for players below a
// certain level. Strips that are far from the camera are hidden.
#pragma once

#include <optional>
#include <string>

#include "base/Bytes.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

// The component animates and hides the strips of all tiles. Apply creates it.
class RoadEnds final : public Platform::Component {
  public:
    using Prepared = std::optional<ByteBuffer>;  // the content of the tile's ".roadends" file

    // Reads the tile's file, and the images of the kinds of strips in it, so that no frame waits for the
    // disk. Returns no value for a tile without road ends. Any thread may call it.
    static Prepared Prepare(const std::string& area, const std::string& tile);
    // Adds the strips to the tile's root object, on the main thread. Throws if the file is damaged.
    static void Apply(const Platform::Ref<Platform::SceneObject>& root, const Prepared& prepared);
    // Reads and adds the strips of a tile immediately, on the main thread.
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        Apply(root, Prepare(area, tile));
    }

    void Update() override;

  private:
    double _cullAt = 0;  // when to check again which strips are near the camera, as Time::Now()
};

}  // namespace Velmora::World

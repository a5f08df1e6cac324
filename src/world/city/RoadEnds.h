// Glowing strips at the ends of roads, of which one kind is for players below its level. They show near the
// camera.
#pragma once

#include <optional>
#include <string>

#include "base/Bytes.h"
#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class RoadEnds final : public Platform::Component {
  public:
    using Prepared = std::optional<ByteBuffer>;  // the tile's file

    // Reads the tile's file and the images of the kinds that it names, so that no frame waits for the disk.
    // Returns no value for a tile without road ends. Any thread may call it.
    static Prepared Prepare(const std::string& area, const std::string& tile);
    // On the main thread, below the tile. Throws for a damaged file.
    static void Apply(const Platform::Ref<Platform::SceneObject>& root, const Prepared& prepared);
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile) {
        Apply(root, Prepare(area, tile));
    }

    void Update() override;

  private:
    double _cullAt = 0;  // when to look again which ones are near
};

}  // namespace Velmora::World

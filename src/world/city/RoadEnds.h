// Glowing strips at the ends of roads, of which one kind is for players below its level. They show near the
// camera.
#pragma once

#include <string>

#include "platform/scene/SceneObject.h"

namespace Velmora::World {

class RoadEnds final : public Platform::Component {
  public:
    // Those of a tile, below it. Throws for a damaged file.
    static void AddTo(const Platform::Ref<Platform::SceneObject>& root, const std::string& area,
                      const std::string& tile);

    void Update() override;

  private:
    double _cullAt = 0;  // when to look again which ones are near
};

}  // namespace Velmora::World

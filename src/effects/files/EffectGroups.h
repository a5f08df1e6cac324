// The same list of effects as the older effect scenes see it: simpler, and for the game logic to show by
// itself.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

class EffectGroups {
  public:
    struct Item {
        std::string Name, File;
        std::string Attach;                  // as written, or empty
        std::optional<std::string> RotType;  // as written
        Platform::Vec3 Offset;               // game space
        bool Loop = false;
        std::vector<std::pair<std::string, bool>> Seq;          // files that follow, and whether they repeat
        std::vector<std::pair<float, Platform::Colour>> Speed;  // km/h, ascending

        // Its alpha at a speed.
        float SpeedFade(float kmh) const;
    };

    // A group's items, or the one item of that name, in any case of letters; empty for what there is not. Any
    // thread may ask.
    static std::vector<Item> Get(std::string_view name);
};

}  // namespace Velmora::World

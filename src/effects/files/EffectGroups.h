// The list of effects (FxItemList.h) in a simpler form, for game logics that show its files as older effect
// scenes.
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
        std::string Attach;                  // the part of the car, as the file names it; may be empty
        std::optional<std::string> RotType;  // as the file names it
        Platform::Vec3 Offset;               // in game space
        bool Loop = false;
        std::vector<std::pair<std::string, bool>> Seq;  // the files that follow, and whether they repeat
        std::vector<std::pair<float, Platform::Colour>> Speed;  // colours by speed in km/h, ascending

        // Returns the alpha at a speed of the car.
        float SpeedFade(float kmh) const;
    };

    // Returns the items of a group, or else the single item of that name, or else nothing. Names are
    // case-insensitive. Any thread may call this.
    static std::vector<Item> Get(std::string_view name);
};

}  // namespace Velmora::World

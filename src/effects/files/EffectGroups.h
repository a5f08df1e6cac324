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
        // The files of all steps, and whether they repeat. After File comes the second step, not the first.
        std::vector<std::pair<std::string, bool>> Seq;
        // Colours by speed in km/h. The game's list must contain them in ascending order.
        std::vector<std::pair<float, Platform::Colour>> Speed;

        // Returns the alpha at a speed of the car.
        float SpeedFade(float kmh) const;
    };

    // Returns the items of a group, or else the single item of that name, or else nothing. Names are
    // case-insensitive. Any thread may call this.
    static std::vector<Item> Get(std::string_view name);
};

}  // namespace Velmora::World

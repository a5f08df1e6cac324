// Places on the roads of the traffic, for all who keep to them. In game space.
#pragma once

#include <span>

#include "world/roads/RoadNetwork.h"

namespace Velmora::Main {

struct OnRoad {
    const World::RoadNetwork* Roads = nullptr;
    const World::RoadNetwork::Lane* Way = nullptr;
    float At = 0;  // metres along the way

    // The nearest to a place that looks ahead, or anywhere without a direction.
    static OnRoad Nearest(const World::RoadNetwork& roads, const Platform::Vec3& place,
                          const Platform::Vec3& ahead = {});
    // So far on, also into the next way.
    OnRoad Further(float metres) const;
    Platform::Vec3 Place(float toTheRight = 0) const;
    Platform::Vec3 Ahead() const { return Way->At(At).second; }
};

// Metres to the first of the others who is in the way; many when nobody is.
float FreeWay(const Platform::Vec3& place, const Platform::Vec3& ahead,
              std::span<const Platform::Vec3> others);

}  // namespace Velmora::Main

// Drives the player's car along the roads while nobody else does.
#pragma once

#include "OnRoad.h"

namespace Velmora::Main {

class Autopilot {
  public:
    struct Pedals {
        float Steer = 0, Throttle = 0, Brake = 0;
    };
    // Places and direction are in game space, the speed is in metres a second.
    static Pedals Drive(const World::RoadNetwork& roads, const Platform::Vec3& place,
                        const Platform::Vec3& ahead, float speed, std::span<const Platform::Vec3> others);
};

}  // namespace Velmora::Main

// Drives the player's car along the roads while nobody else does.
#pragma once

#include "OnRoad.h"

namespace Velmora::Main {

class Autopilot {
  public:
    struct Pedals {
        float Steer = 0, Throttle = 0, Brake = 0;
    };
    // Once a frame. Places and direction are in game space, the speed is in metres a second.
    Pedals Drive(const World::RoadNetwork& roads, const Platform::Vec3& place, const Platform::Vec3& ahead,
                 float speed, std::span<const Platform::Vec3> others);

  private:
    Platform::Vec3 _from;              // where it has stood
    float _stands = 0, _backsOff = 0;  // seconds: for how long already, and for how long yet
};

}  // namespace Velmora::Main

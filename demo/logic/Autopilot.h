// Drives the player's car along the roads while the player is away.
#pragma once

#include "RoadPosition.h"

namespace Velmora::Main {

class Autopilot {
  public:
    // The inputs of the car. Throttle and Brake go from 0 to 1. Steer is 1 for full left and -1 for full
    // right, but may go beyond that.
    struct Controls {
        float Steer = 0, Throttle = 0, Brake = 0;
    };
    // Returns the controls for this frame; call it once in each frame. Positions and the direction of the car
    // are in game space, its speed is in metres per second. `others` are the positions of other cars, for
    // which it brakes.
    Controls Drive(const World::RoadNetwork& roads, const Platform::Vec3& position,
                   const Platform::Vec3& direction, float speed, std::span<const Platform::Vec3> others);

  private:
    // Returns whether the car is stuck and has to reverse in this frame.
    bool MustReverse(const Platform::Vec3& position);

    Platform::Vec3 _progressPosition;  // where the car was when it last made progress
    float _sinceProgress = 0;          // seconds since the car last made progress
    float _reverseTime = 0;            // seconds for which the car still has to reverse
};

}  // namespace Velmora::Main

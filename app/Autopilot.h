// Drives a car along a loop of points.
#pragma once

#include "physics/car/CarPhysics.h"

namespace Velmora::App {

class Autopilot {
  public:
    // Sets the car's inputs for the next tick. `speed` is in metres a second.
    void Steer(Exact::CarPhysics& car, float speed);

  private:
    std::size_t _next = 0;
};

}  // namespace Velmora::App

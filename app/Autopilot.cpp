/*
 * Chases the points of a closed loop: each call to Steer moves on to the next point once the car
 * is near the current one, then sets steering, throttle and brake from the angle to it.
 */
#include "app/Autopilot.h"

#include <algorithm>
#include <cmath>

namespace Velmora::App {

namespace {

struct Point {
    float X, Y;
};
constexpr Point Loop[] = {{0, -80}, {30, -180}, {100, -200}, {120, -100}, {100, -20}, {30, -10}};

}  // namespace

void Autopilot::Steer(Exact::CarPhysics& car, float speed) {
    constexpr float reached = 15, fastest = 25, slowest = 9, sharp = 1.2f;
    float pose[12];
    car.Pose(car.Car, pose);
    const float forwardX = -pose[1], forwardY = -pose[5];
    auto toNext = [&] { return Point{Loop[_next].X - pose[3], Loop[_next].Y - pose[7]}; };
    if (std::hypot(toNext().X, toNext().Y) < reached) _next = (_next + 1) % std::size(Loop);

    const auto [x, y] = toNext();
    // To the left is positive.
    const float turn = std::atan2(forwardX * y - forwardY * x, forwardX * x + forwardY * y);
    // Falls from 25 m/s straight ahead to 9 at 1.2 radians or more: a turn of 0.6 gives 17.
    const float wanted = fastest - (fastest - slowest) * std::min(std::abs(turn) / sharp, 1.0f);
    car.SetSteer(turn * 2);
    car.SetThrottle(speed < wanted ? 1 : 0);
    car.SetBrake(speed > wanted + 3 ? 0.5f : 0);
}

}  // namespace Velmora::App

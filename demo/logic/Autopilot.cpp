#include "Autopilot.h"

#include <algorithm>
#include <cmath>

#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;

// To the left is positive, in radians.
static float Turn(const Vec3& from, const Vec3& to) {
    return std::atan2(from.X * to.Y - from.Y * to.X, from.X * to.X + from.Y * to.Y);
}

Autopilot::Pedals Autopilot::Drive(const World::RoadNetwork& roads, const Vec3& place, const Vec3& ahead,
                                   float speed, std::span<const Vec3> others) {
    constexpr float cruising = 17, inBends = 8, braking = 4, gap = 9;
    const OnRoad here = OnRoad::Nearest(roads, place, ahead);
    const float bend = std::abs(Turn(here.Ahead(), here.Further(8 + 1.8f * speed).Ahead()));
    const float room = std::max(0.0f, FreeWay(place, ahead, others) - gap);
    const float wanted =
        std::min(std::lerp(cruising, inBends, std::min(bend, 1.0f)), std::sqrt(2 * braking * room));
    const float steer = 2 * Turn(ahead, here.Further(5 + 0.5f * speed).Place() - place);

    // Whoever gets no further backs off, and so turns towards his way. A car that pushes still jerks.
    constexpr float further = 2, patience = 5, wayBack = 2;
    if (Length(place - _from) > further) _from = place, _stands = 0;
    _stands += Time::Delta();
    if (_stands > patience) _stands = 0, _backsOff = wayBack;
    _backsOff -= Time::Delta();
    if (_backsOff > 0) return {.Steer = -steer, .Brake = 1};  // which reverses a car that stands
    return {
        .Steer = steer, .Throttle = speed < wanted ? 1.0f : 0.0f, .Brake = speed > wanted + 2 ? 0.6f : 0.0f};
}

}  // namespace Velmora::Main

#include "Autopilot.h"

#include <algorithm>
#include <cmath>

#include "platform/core/Time.h"

namespace Velmora::Main {

using namespace Platform;

// Returns the angle from one direction to another in radians. Positive angles turn left.
static float AngleBetween(const Vec3& from, const Vec3& to) {
    return std::atan2(from.X * to.Y - from.Y * to.X, from.X * to.X + from.Y * to.Y);
}

Autopilot::Controls Autopilot::Drive(const World::RoadNetwork& roads, const Vec3& position,
                                     const Vec3& direction, float speed, std::span<const Vec3> others) {
    constexpr float cruisingSpeed = 17, bendSpeed = 8;  // metres per second
    const RoadPosition here = RoadPosition::Nearest(roads, position, direction);

    // The car drives slowly until it has turned into the direction of the road ahead, because its front
    // wheels cannot turn any further while it accelerates. It steers towards a point on the road. The faster
    // it is, the further ahead it looks for both.
    const float turn = std::abs(AngleBetween(direction, here.Ahead(8 + 1.8f * speed).Direction()));
    const float roadSpeed = std::lerp(cruisingSpeed, bendSpeed, std::min(turn, 1.0f));
    const float wantedSpeed = std::min(roadSpeed, here.SafeSpeed(others));
    const Vec3 target = here.Ahead(2 + 0.3f * speed).Point();
    const float steer = 2 * AngleBetween(direction, target - position);

    // The brake makes a standing car reverse. Steering the other way then turns it towards the road.
    if (MustReverse(position)) return {.Steer = -steer, .Brake = 1};
    return {.Steer = steer,
            .Throttle = speed < wantedSpeed ? 1.0f : 0.0f,
            .Brake = speed > wantedSpeed + 2 ? 0.6f : 0.0f};
}

bool Autopilot::MustReverse(const Vec3& position) {
    constexpr float progress = 2;  // metres; a car that pushes against a wall still moves a little
    constexpr float patience = 5, reverseTime = 2;  // seconds
    if (Length(position - _progressPosition) > progress) {
        _progressPosition = position;
        _sinceProgress = 0;
    }
    _sinceProgress += Time::Delta();
    if (_sinceProgress > patience) {
        _sinceProgress = 0;
        _reverseTime = reverseTime;
    }
    _reverseTime -= Time::Delta();
    return _reverseTime > 0;
}

}  // namespace Velmora::Main

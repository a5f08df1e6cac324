/*
 * Turns a free position into a lane and a distance along it, moves that pair forward through
 * linked lanes, and measures the gap to whatever stands ahead.
 */
#include "OnRoad.h"

#include <cmath>
#include <limits>

namespace Velmora::Main {

using namespace Platform;

OnRoad OnRoad::Nearest(const World::RoadNetwork& roads, const Vec3& place, const Vec3& ahead) {
    constexpr float radius = 100, step = 4, wrongWay = 1000;
    // The start of the first way is the result if no way is near; at() throws if there are none.
    OnRoad best{&roads, &roads.Ways.at(0)};
    float least = std::numeric_limits<float>::max();
    for (const auto* way : roads.WaysNear(place, radius))
        for (float at = 0; at < way->Length; at += step) {
            const auto [there, direction] = way->At(at);
            // The penalty makes an oncoming lane lose to one 90 metres off; a zero `ahead` gives
            // no penalty.
            const float off = Length(there - place) + (Dot(direction, ahead) < 0 ? wrongWay : 0);
            if (off < least) least = off, best = {&roads, way, at};
        }
    return best;
}

OnRoad OnRoad::Further(float metres) const {
    OnRoad place = *this;
    place.At += metres;
    // 130 on a way of 100 becomes 30 on its first successor. At a dead end, At stays beyond the
    // length.
    while (place.At > place.Way->Length && !place.Way->Next.empty()) {
        place.At -= place.Way->Length;
        place.Way = &Roads->Ways[static_cast<std::size_t>(place.Way->Next[0])];
    }
    return place;
}

Vec3 OnRoad::Place(float toTheRight) const {
    const auto [place, ahead] = Way->At(At);
    return place + Vec3{ahead.Y, -ahead.X, 0} * toTheRight;
}

float FreeWay(const Vec3& place, const Vec3& ahead, std::span<const Vec3> others) {
    constexpr float halfWidth = 2.5f;
    float free = 1000;
    for (const Vec3& other : others) {
        const Vec3 way = other - place;
        const float far = Dot(way, ahead);
        // `ahead` must have length 1, so that subtracting leaves the sideways distance.
        if (far > 1 && far < free && Length(way - ahead * far) < halfWidth) free = far;
    }
    return free;
}

}  // namespace Velmora::Main

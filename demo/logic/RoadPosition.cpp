#include "RoadPosition.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace Velmora::Main {

using namespace Platform;

RoadPosition RoadPosition::Nearest(const World::RoadNetwork& roads, const Vec3& point,
                                   const Vec3& direction) {
    constexpr float radius = 100;                // metres
    constexpr float addedForOncomingWay = 1000;  // metres by which an oncoming way counts as farther away
    RoadPosition nearest{&roads, &roads.Ways.at(0)};
    float least = std::numeric_limits<float>::max();
    for (const auto* way : roads.WaysNear(point, radius))
        for (std::size_t i = 0; i + 1 < way->Points.size(); ++i) {
            const Vec3 start = way->Points[i];
            const Vec3 line = way->Points[i + 1] - start;
            const float part = std::clamp(Dot(point - start, line) / Dot(line, line), 0.0f, 1.0f);
            const bool isOncoming = Dot(line, direction) < 0;
            const float cost = Length(start + line * part - point) + (isOncoming ? addedForOncomingWay : 0);
            if (cost >= least) continue;
            least = cost;
            nearest = {&roads, way, std::lerp(way->Dist[i], way->Dist[i + 1], part)};
        }
    return nearest;
}

RoadPosition RoadPosition::Ahead(float metres) const {
    RoadPosition position = *this;
    position.Distance += metres;
    while (position.Distance > position.Way->Length && !position.Way->Next.empty()) {
        position.Distance -= position.Way->Length;
        position.Way = &Roads->Ways[static_cast<std::size_t>(position.Way->Next[0])];
    }
    return position;
}

Vec3 RoadPosition::Point(float metresToTheRight) const {
    const auto [point, direction] = Way->At(Distance);
    return point + Vec3{direction.Y, -direction.X, 0} * metresToTheRight;
}

float FreeDistance(const Vec3& point, const Vec3& direction, std::span<const Vec3> others) {
    constexpr float halfWidth = 2.5f;  // metres that must be free on both sides of the line
    float free = 1000;
    for (const Vec3& other : others) {
        const Vec3 offset = other - point;
        const float ahead = Dot(offset, direction);
        const float aside = Length(offset - direction * ahead);
        // A car that is less than 1 m ahead is beside or behind `point`, or is the car at `point` itself.
        if (ahead > 1 && ahead < free && aside < halfWidth) free = ahead;
    }
    return free;
}

}  // namespace Velmora::Main

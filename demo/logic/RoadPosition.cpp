#include "RoadPosition.h"

#include <algorithm>
#include <cmath>
#include <limits>

namespace Velmora::Main {

using namespace Platform;
using World::RoadNetwork;

RoadPosition RoadPosition::Nearest(const RoadNetwork& roads, const Vec3& point, const Vec3& direction) {
    constexpr float radius = 100, largestRadius = 1000;  // metres
    constexpr float addedForOncomingWay = 100;  // metres by which an oncoming way counts as farther away
    RoadPosition nearest{&roads, &roads.Ways.at(0)};
    float least = std::numeric_limits<float>::max();
    auto ways = roads.WaysNear(point, radius);
    if (ways.empty()) ways = roads.WaysNear(point, largestRadius);
    for (const auto* way : ways)
        for (std::size_t i = 0; i + 1 < way->Points.size(); ++i) {
            const Vec3 start = way->Points[i];
            const Vec3 line = way->Points[i + 1] - start;
            const float part = std::clamp(Dot(point - start, line) / Dot(line, line), 0.0f, 1.0f);
            const bool isOncoming = Dot(line, direction) < 0;
            const float cost = Length(start + line * part - point) + (isOncoming ? addedForOncomingWay : 0);
            // If two points are the same, the cost is not a number, and never less.
            if (!(cost < least)) continue;
            least = cost;
            nearest = {&roads, way, std::lerp(way->Dist[i], way->Dist[i + 1], part)};
        }
    return nearest;
}

// Returns the way on which cars continue at the end of a way, or null if the road ends there. Ways without a
// length are left out, because they can lead to themselves.
static const RoadNetwork::Lane* NextWay(const RoadNetwork& roads, const RoadNetwork::Lane& way) {
    for (const int index : way.Next) {
        const RoadNetwork::Lane& next = roads.Ways[static_cast<std::size_t>(index)];
        if (next.Length > 0) return &next;
    }
    return nullptr;
}

RoadPosition RoadPosition::Ahead(float metres) const {
    RoadPosition position = *this;
    position.Distance += metres;
    while (position.Distance > position.Way->Length) {
        const auto* next = NextWay(*Roads, *position.Way);
        if (!next) break;
        position.Distance -= position.Way->Length;
        position.Way = next;
    }
    return position;
}

RoadPosition RoadPosition::Behind(float metres) const {
    constexpr float junction = 100;  // metres; the end of a way is at most this far from the next one
    RoadPosition position = *this;
    position.Distance -= metres;
    while (position.Distance < 0) {
        const auto ways = Roads->WaysNear(position.Way->At(0).first, junction);
        const auto before = std::ranges::find_if(ways, [this, &position](const auto* way) {
            return way->Length > 0 && NextWay(*Roads, *way) == position.Way;
        });
        if (before == ways.end()) return {Roads, position.Way, 0};
        position.Way = *before;
        position.Distance += position.Way->Length;
    }
    return position;
}

RoadPosition RoadPosition::OtherSide() const { return Nearest(*Roads, Point(), -Direction()); }

// Returns the point on the middle of the lane.
static Vec3 LanePoint(const RoadPosition& position) { return position.Way->At(position.Distance).first; }

static constexpr float wheelbase = 3;  // metres

Vec3 RoadPosition::Point(float metresToTheRight) const {
    const Vec3 direction = Direction();
    return (LanePoint(*this) + LanePoint(Ahead(wheelbase))) * 0.5f +
           Vec3{direction.Y, -direction.X, 0} * metresToTheRight;
}

Vec3 RoadPosition::Direction() const {
    const Vec3 fromRearToFront = LanePoint(Ahead(wheelbase)) - LanePoint(*this);
    // If the road ends here, both points are the same.
    return Length(fromRearToFront) > 0.1f ? Normalised(fromRearToFront) : Way->At(Distance).second;
}

float RoadPosition::SafeSpeed(std::span<const Vec3> others) const {
    constexpr float view = 80, step = 2;  // metres
    constexpr float halfWidth = 2.5f;     // metres that must be free on both sides of the lane
    constexpr float gap = 9;              // metres to the car in front
    constexpr float deceleration = 4;     // metres per second, each second
    float free = view;
    // The first metres are left out, because `others` may contain the car itself.
    for (float metres = 6; metres < free; metres += step) {
        const Vec3 ahead = LanePoint(Ahead(metres));
        for (const Vec3& other : others)
            if (Length(other - ahead) < halfWidth) free = std::min(free, Length(other - Point()));
    }
    return std::sqrt(2 * deceleration * std::max(0.0f, free - gap));
}

void RoadPosition::Reappear(const RoadPosition& player, float metres, std::span<const Vec3> others) {
    constexpr float gap = 15;  // metres to the others, so that cars behind the new position can still brake
    const bool isLeaving = Dot(Direction(), Point() - player.Point()) > 0;
    const RoadPosition ahead = player.Ahead(metres), oncoming = player.OtherSide().Behind(metres);
    for (const RoadPosition& place : {isLeaving ? oncoming : ahead, oncoming, player.Behind(metres)}) {
        // The road may end near the player, or lead back to the player.
        if (Length(place.Point() - player.Point()) < metres / 2) continue;
        // `others` may contain the car itself, which can be near: at the end of a road, it turns back.
        const auto isNear = [&place, self = Point()](const Vec3& other) {
            return other != self && Length(other - place.Point()) < gap;
        };
        if (std::ranges::none_of(others, isNear)) *this = place;
        return;
    }
}

}  // namespace Velmora::Main

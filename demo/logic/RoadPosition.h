// Positions on the roads of the city, for cars and people that follow them. Everything is in game space.
#pragma once

#include <span>

#include "world/roads/RoadNetwork.h"

namespace Velmora::Main {

// A position on a way, which is a chain of lanes. Lanes consist of straight lines. To turn evenly where these
// meet, everybody follows them like a car, with the rear wheels at Distance and the front wheels 3 m further
// ahead.
struct RoadPosition {
    const World::RoadNetwork* Roads = nullptr;
    const World::RoadNetwork::Lane* Way = nullptr;
    float Distance = 0;  // metres from the start of the way

    // Returns the position on a road that is nearest to a point. If a direction is given, ways that lead in
    // the opposite direction are only used if there is no other within 100 m. If there are no roads within
    // 1 km, returns the start of the first way.
    static RoadPosition Nearest(const World::RoadNetwork& roads, const Platform::Vec3& point,
                                const Platform::Vec3& direction = {});
    // Returns the position that is this many metres further along the road. At the end of a way, it continues
    // on the next one. If the road ends, Distance goes beyond the length of the way, and Point() stays at its
    // end.
    RoadPosition Ahead(float metres) const;
    // Returns the position from which cars get here after this many metres, or the start of the road if it is
    // not that long.
    RoadPosition Behind(float metres) const;
    // Returns the position beside this one where cars drive in the opposite direction. At junctions and on
    // one-way roads, they may drive in another direction.
    RoadPosition OtherSide() const;

    // Returns this position as a point, moved to the right by so many metres, for example to the pavement.
    Platform::Vec3 Point(float metresToTheRight = 0) const;
    // The direction in which a car drives here, with length 1.
    Platform::Vec3 Direction() const;

    // Returns the highest speed, in metres per second, from which a car can still stop behind the next one on
    // its road. `others` are the positions of all cars.
    float SafeSpeed(std::span<const Platform::Vec3> others) const;
    // Moves a car or a person to another position, this many metres along the road from the player. Those
    // that were moving away come towards the player, and the others drive ahead. If the road ends there, they
    // come from behind. Does nothing if the new position is occupied. `others` are the positions of all cars,
    // or of all people.
    void Reappear(const RoadPosition& player, float metres, std::span<const Platform::Vec3> others);
};

}  // namespace Velmora::Main

/*
 * Builds small road networks in memory and checks how a RoadPosition moves through them. Most
 * tests put a player on a road, let a car reappear, and then follow the car's way to see whether
 * it starts far enough from the player and still comes past. One test also lets a car brake behind
 * the one that has reappeared. The last two look for the nearest road from far away and drive past
 * the end of a road.
 */
#include "demo/logic/RoadPosition.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "standins/files/CityFiles.h"
#include "standins/files/RoadWriter.h"

namespace Velmora::Main {
namespace {

using Platform::Vec3;

// Each line of points is a lane from one node to another, and a way of its own.
struct Line {
    // Equal numbers make the lane a loop that leads back to its own start.
    int FromNode, ToNode;
    std::vector<Vec3> Points;
};
World::RoadNetwork MakeRoads(const std::vector<Line>& lines) {
    Testing::RoadWriter w;
    const auto count = static_cast<std::uint32_t>(lines.size());
    w(count);
    for (std::uint32_t i = 0; i < count; ++i) w.Lane(i, lines[i].FromNode, lines[i].ToNode, lines[i].Points);
    w(count);
    // The ids of the ways follow those of the lanes: two lines give the lanes 0 and 1, and the
    // ways 2 and 3. Way i consists of lane i alone, so the tests can use the index of a line for
    // roads.Ways.
    for (std::uint32_t i = 0; i < count; ++i) w.Way(count + i, static_cast<int>(i), {i});
    w.Zeros(4 * 4);  // the other lists of the file are empty
    return World::RoadNetwork(w.Bytes);
}

// Returns how near the car comes to the player within 400 m.
float NearestPass(const RoadPosition& car, const RoadPosition& player) {
    // The player stands still while the car's way is sampled every 10 m. The nearest sample can
    // thus miss the nearest point by up to 5 m along the road, which the tests' limit of 20 m
    // allows for.
    float nearest = 1000;
    for (float metres = 0; metres < 400; metres += 10)
        nearest = std::min(nearest, Length(car.Ahead(metres).Point() - player.Point()));
    return nearest;
}

TEST(RoadPosition, LetsCarsThatLeaveComeBackToThePlayer) {
    const auto roads =
        MakeRoads({{1, 1, Demo::RouteAroundBlock(0, 0)}, {2, 2, Demo::RouteAroundBlock(1, 0)}});
    for (const auto& way : roads.Ways)
        for (float distance = 0; distance < way.Length; distance += 50) {
            const RoadPosition player{&roads, &way, distance};
            // The car starts 200 m ahead on the player's own loop, and there are no other cars
            // that could occupy a place.
            RoadPosition car = player.Ahead(200);
            car.Reappear(player, 250, {});
            EXPECT_GT(Length(car.Point() - player.Point()), 100) << distance;
            EXPECT_LT(NearestPass(car, player), 20) << distance;
        }
}

TEST(RoadPosition, LetsCarsLeaveTheEndOfARoad) {
    // The two lanes run in opposite directions, 9 m apart, and share no node. A car at the end of
    // the first can't drive on, but one on the second passes the player at 9 m.
    const auto roads = MakeRoads({{1, 2, {{0, 0, 0}, {0, 400, 0}}}, {3, 4, {{9, 400, 0}, {9, 0, 0}}}});
    for (const float distance : {200.0f, 360.0f}) {
        const RoadPosition player{&roads, &roads.Ways[0], distance};
        // The car is exactly at the end of the road, 200 m or 40 m ahead of the player.
        RoadPosition car = player.Ahead(400 - distance);
        const Vec3 others[] = {car.Point()};
        car.Reappear(player, 250, others);
        EXPECT_GT(Length(car.Point() - player.Point()), 100) << distance;
        EXPECT_LT(NearestPass(car, player), 20) << distance;
    }
}

TEST(RoadPosition, LetsNoCarReappearTooCloseInFrontOfAnother) {
    const auto roads = MakeRoads({{1, 2, {{0, 0, 0}, {0, 900, 0}}}, {3, 4, {{9, 900, 0}, {9, 0, 0}}}});
    const RoadPosition player{&roads, &roads.Ways[0], 300};
    for (float distance = 0; distance < 40; ++distance) {
        // The other car is between 250 m and 211 m ahead of the player, in steps of 1 m, to try
        // many gaps to the place where the car may reappear.
        RoadPosition other = player.Ahead(250 - distance);
        // The start is kept, because an unchanged position is the only sign that Reappear has
        // found no free place.
        const RoadPosition start = player.OtherSide().Behind(50);
        RoadPosition car = start;
        const Vec3 others[] = {other.Point()};
        car.Reappear(player, 250, others);
        if (car.Point() == start.Point()) continue;  // The new position is occupied.

        // The car stands. The other one brakes like the traffic, for 3 s.
        constexpr float frame = 1 / 30.0f, deceleration = 10;
        const Vec3 standing[] = {car.Point()};
        float speed = 13;
        for (int i = 0; i < 90; ++i) {
            // The speed never rises, and falls by at most 10 / 30 = 0.33 m/s per frame. From 13
            // m/s a full stop takes 39 of the 90 frames and about 8 m, so a car that reappears
            // nearer than that is hit.
            speed = std::max(std::min(speed, other.SafeSpeed(standing)), speed - deceleration * frame);
            other = other.Ahead(speed * frame);
        }
        EXPECT_GT(Length(car.Point() - other.Point()), 4.5f) << distance;
    }
}

TEST(RoadPosition, FindsTheNearestRoadInTheMiddleOfALargeBlock) {
    // The far road comes first in the list, so simply taking the first one fails. The near road is
    // still 300 m from the point, so the search must reach that far.
    const auto roads = MakeRoads({{1, 2, {{5000, 0, 0}, {5100, 0, 0}}}, {3, 4, {{0, 0, 0}, {100, 0, 0}}}});
    EXPECT_EQ(RoadPosition::Nearest(roads, {50, 300, 0}).Way, &roads.Ways[1]);
}

TEST(RoadPosition, EndsAtAWayWithoutALength) {
    const Vec3 end{100, 0, 0};
    // The second way has no length and leads from node 2 back to node 2. After the first 100 m,
    // another 100 m remain that this way can never use up, so Ahead must stop there instead of
    // going round forever.
    const auto roads = MakeRoads({{1, 2, {{0, 0, 0}, end}}, {2, 2, {end, end}}});
    EXPECT_EQ(RoadPosition::Nearest(roads, {}).Ahead(200).Point(), end);
}

}  // namespace
}  // namespace Velmora::Main

// Builds the file with the roads of the traffic, which RoadNetwork reads:
//
//     RoadWriter w;
//     w(1u);  // the number of lanes
//     w.Lane(11, 1, 2, {{0, 0, 0}, {100, 0, 0}});
//     w(1u);  // the number of ways
//     w.Way(21, 70, {11});
//     w.Zeros(4 * 4);  // the number of roads, and of the objects in three other lists: all 0
//
// Each object has a key, by which others refer to it.
#pragma once

#include <vector>

#include "platform/core/Math.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Testing {

struct RoadWriter : StreamWriter {
    RoadWriter() { (*this)(newTag, World::ObjectStream::ClassId("TrafficData"), 0u, 0u, std::uint16_t{0}); }

    // A lane from one node to another, along these points.
    void Lane(std::uint32_t key, int fromNode, int toNode, std::vector<Platform::Vec3> points) {
        (*this)(0u);
        InnerLane(key, fromNode, toNode, std::move(points));
    }
    // The same for a lane that is inside another object, instead of the list of lanes.
    void InnerLane(std::uint32_t key, int fromNode, int toNode, std::vector<Platform::Vec3> points) {
        New("TeLane", key);
        Spline(std::move(points));
        (*this)(7, fromNode, toNode).Zeros(12)(std::uint8_t{0}, 2u, 3u, 4u);
    }

    // A way that consists of the lanes with these keys.
    void Way(std::uint32_t key, int id, std::vector<std::uint32_t> laneKeys) {
        (*this)(0u);
        BeginWay(key, id, laneKeys);
        (*this)(std::uint8_t{0});
        EndWay();
    }
    // Write the two parts of a way. Between them, the caller writes a byte: 1 if the way contains another
    // way, which must follow there, or else 0.
    void BeginWay(std::uint32_t key, int id, std::vector<std::uint32_t> laneKeys) {
        New("TeDriveWay", key);
        Spline({{0, 0, 0}, {1, 0, 0}});
        (*this)(id, static_cast<std::uint32_t>(laneKeys.size()));
        for (const auto laneKey : laneKeys) Reference(laneKey);
    }
    void EndWay() {
        constexpr float speedLimit = 60;
        (*this)(std::uint8_t{0}, 0u, speedLimit, 0u, 0u, std::uint8_t{1}, std::uint8_t{0}, std::uint8_t{0});
        // Two lists of car models, each after its length: 5 and 6, then 5.
        (*this)(std::uint16_t{2}, std::uint16_t{5}, std::uint16_t{6}, std::uint16_t{1}, std::uint16_t{5});
    }

    // The header of a new object, whose fields must follow.
    void New(std::uint32_t classId, std::uint32_t key) { (*this)(newTag, classId, key); }
    void New(std::string_view className, std::uint32_t key) {
        New(World::ObjectStream::ClassId(className), key);
    }
    // A reference to an object that the file contains elsewhere.
    void Reference(std::uint32_t key) { (*this)(std::uint16_t{0x47BB}, key); }

  private:
    static constexpr std::uint16_t newTag = 0x47AA;

    void Point(const Platform::Vec3& p) { (*this)(p.X, p.Y, p.Z); }
    // Straight lines from each point to the next one.
    void Spline(std::vector<Platform::Vec3> points) {
        (*this)(static_cast<std::uint32_t>(points.size() - 1));
        for (std::size_t i = 0; i + 1 < points.size(); ++i) {
            New("TeLine", 1000);
            (*this)(0.0f);
            Point(points[i]);
            Point(points[i + 1]);
            (*this)(0.0f, std::uint8_t{0});
        }
        Zeros(28);
    }
};

}  // namespace Velmora::Testing

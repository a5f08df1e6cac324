// Writes the roads of the traffic as their file holds them: lanes, ways along them, and what joins ways.
#pragma once

#include <vector>

#include "platform/core/Math.h"
#include "standins/files/StreamWriter.h"

namespace Velmora::Testing {

struct RoadWriter : StreamWriter {
    RoadWriter() {
        (*this)(std::uint16_t{0x47AA}, World::ObjectStream::ClassId("TrafficData"), 0u, 0u, std::uint16_t{0});
    }
    void New(std::uint32_t classId, std::uint32_t key) { (*this)(std::uint16_t{0x47AA}, classId, key); }
    void New(std::string_view name, std::uint32_t key) { New(World::ObjectStream::ClassId(name), key); }
    void Back(std::uint32_t key) { (*this)(std::uint16_t{0x47BB}, key); }
    void Point(const Platform::Vec3& p) { (*this)(p.X, p.Y, p.Z); }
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
    void Lane(std::uint32_t key, int from, int to, std::vector<Platform::Vec3> points) {
        (*this)(0u);
        New("TeLane", key);
        Spline(std::move(points));
        (*this)(7, from, to).Zeros(12)(std::uint8_t{0}, 2u, 3u, 4u);
    }
    void Way(std::uint32_t key, int id, std::vector<std::uint32_t> lanes) {
        (*this)(0u);
        BeginWay(key, id, lanes);
        (*this)(std::uint8_t{0});
        EndWay();
    }
    void BeginWay(std::uint32_t key, int id, std::vector<std::uint32_t> lanes) {
        New("TeDriveWay", key);
        Spline({{0, 0, 0}, {1, 0, 0}});
        (*this)(id, static_cast<std::uint32_t>(lanes.size()));
        for (const auto lane : lanes) Back(lane);
    }
    void EndWay() {
        (*this)(std::uint8_t{0}, 0u, 60.0f, 0u, 0u, std::uint8_t{1}, std::uint8_t{0}, std::uint8_t{0});
        (*this)(std::uint16_t{2}, std::uint16_t{5}, std::uint16_t{6}, std::uint16_t{1}, std::uint16_t{5});
    }
};

}  // namespace Velmora::Testing

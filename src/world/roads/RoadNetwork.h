// The roads of the traffic: lanes, ways along them, and the roads that ways belong to, in game space. A
// loaded network does not change; any number of threads may ask it.
#pragma once

#include <cstdint>
#include <map>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/core/Math.h"

namespace Velmora::World {

class RoadNetwork {
  public:
    // A line of points with places to go on to. Nodes, lanes and ways that there are not have the number -1.
    struct Lane {
        int Id = 0;
        int LaneId = -1;
        int WayId = -1;  // that owns the lane; a way's own
        int FromNode = -1, ToNode = -1;
        std::vector<Platform::Vec3> Points;
        std::vector<float> Dist;  // along the line, at each point
        float Length = 0;
        std::vector<int> Next;  // places in the list that it stands in

        // ---- Of lanes
        bool SignalFree = true;
        std::vector<int> GreenPhases;

        // ---- Of ways: their lanes, and where each begins
        std::vector<float> SegStart;
        std::vector<int> SegLane;
        float SpeedLimit = 0;
        bool SpawnHere = false, Flag61 = false, NoSpawn = false;
        std::vector<std::uint16_t> Models;  // of cars
        int Road = -1;                      // its place in Roads

        // Position and direction at a distance along the line.
        std::pair<Platform::Vec3, Platform::Vec3> At(float d) const;
        // The place in SegLane of the lane that holds a distance.
        int SegAt(float d) const;
    };
    struct Road {
        int Id = 0;
        float Capacity = 0;
        std::vector<int> Ways;  // places in Ways
    };

    // Throws for a file that is missing, damaged, or of another kind.
    static RoadNetwork Load(const std::string& path);
    explicit RoadNetwork(std::span<const std::uint8_t> bytes);

    std::vector<Lane> Lanes, Ways;
    std::vector<Road> Roads;

    // All with a point in the cells round the position, each once.
    std::vector<const Lane*> LanesNear(const Platform::Vec3& position, float radius) const {
        return Near(Lanes, _grid, position, radius);
    }
    std::vector<const Lane*> WaysNear(const Platform::Vec3& position, float radius) const {
        return Near(Ways, _wayGrid, position, radius);
    }

  private:
    static constexpr float Cell = 100;
    using Grid = std::map<std::pair<int, int>, std::vector<int>>;  // by cell

    static void Index(std::vector<Lane>& items, Grid& grid);
    static std::vector<const Lane*> Near(const std::vector<Lane>& items, const Grid& grid,
                                         const Platform::Vec3& position, float radius);
    void LinkWaysByNodes();

    Grid _grid, _wayGrid;
};

}  // namespace Velmora::World

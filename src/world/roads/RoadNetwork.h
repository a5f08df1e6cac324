// The road network on which the traffic drives, in game space. Cars follow lanes. A way is a chain of lanes,
// and a road is a set of ways. A network never changes once it has been loaded, so any thread may read it.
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
    // A lane or a way: a line of points that cars can follow. An id of -1 means that there is none.
    struct Lane {
        int Id = 0;                      // for a lane: its key in the file; for a way: its id
        int LaneId = -1;                 // for a lane: its id
        int WayId = -1;                  // for a lane: the first way that contains it; for a way: its own id
        int FromNode = -1, ToNode = -1;  // the nodes at its ends, where lanes and ways meet
        std::vector<Platform::Vec3> Points;
        std::vector<float> Dist;  // for each point: its distance from the start along the line
        float Length = 0;
        std::vector<int> Next;  // where cars can go at the end: indices in the same list, Lanes or Ways

        // ---- For lanes only
        bool SignalFree = true;        // whether cars need not wait for a traffic light
        std::vector<int> GreenPhases;  // the phases in which the traffic light is green

        // ---- For ways only
        std::vector<float> SegStart;  // for each lane of the way: its distance from the start of the way
        std::vector<int> SegLane;     // for each lane of the way: its index in Lanes
        float SpeedLimit = 0;         // km/h
        // Whether new cars should appear on this way, and whether they must not. The meaning of Flag61 is
        // unknown.
        bool SpawnHere = false, Flag61 = false, NoSpawn = false;
        std::vector<std::uint16_t> Models;  // ids of the cars that drive here
        int Road = -1;                      // index in Roads, or -1

        // Returns the position at a distance from the start, and the direction of the line there (with length
        // 1).
        std::pair<Platform::Vec3, Platform::Vec3> At(float distance) const;
        // For ways: returns which of its lanes contains the point at a distance from the start, as an index
        // in SegLane.
        int SegAt(float distance) const;
    };
    struct Road {
        int Id = 0;
        float Capacity = 0;
        std::vector<int> Ways;  // indices in RoadNetwork::Ways
    };

    // Reads a network from the content of its file. Throws if that is damaged or has another format.
    explicit RoadNetwork(std::span<const std::uint8_t> bytes);
    // Reads a network from a file. `path` is a path of the file system, not of the game data.
    static RoadNetwork Load(const std::string& path);

    std::vector<Lane> Lanes, Ways;
    std::vector<Road> Roads;

    // Returns the lanes that have a point near a position. A long straight lane can pass by without one. Some
    // lanes may be farther away than `radius`, because the search is by squares of 100 m.
    std::vector<const Lane*> LanesNear(const Platform::Vec3& position, float radius) const {
        return Near(Lanes, _grid, position, radius);
    }
    // Like LanesNear, but returns ways.
    std::vector<const Lane*> WaysNear(const Platform::Vec3& position, float radius) const {
        return Near(Ways, _wayGrid, position, radius);
    }

  private:
    static constexpr float Cell = 100;  // width in metres of the squares of a Grid
    // For each square with points: the indices of the lanes or ways that have these points.
    using Grid = std::map<std::pair<int, int>, std::vector<int>>;

    // Notes which squares contain points of the lines.
    static void FillGrid(const std::vector<Lane>& lines, Grid& grid);
    // Returns the lanes or ways with a point in one of the squares around a position.
    static std::vector<const Lane*> Near(const std::vector<Lane>& lines, const Grid& grid,
                                         const Platform::Vec3& position, float radius);
    void LinkLanesByPosition();  // lets each lane continue with the lanes that start where it ends
    void LinkWaysByNodes();      // lets each way continue with the ways that start at the node where it ends

    Grid _grid, _wayGrid;
};

}  // namespace Velmora::World

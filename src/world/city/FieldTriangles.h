// What cars bump into in the city: the ground, walls and props of each tile, as triangles for the car
// physics; and walls that only hold players below their level. All of it is in game coordinates.
//
// Three handlers connect it to the city, and a car drives on its Grid:
//
//     auto ground = std::make_shared<FieldTriangles>();
//     ground->SetFrame({}, start, 0);  // physics space has its origin at `start`, a point in game space
//     city->TileParsed().Add(
//         [ground](const std::string& name, const KqfTile* tile) { ground->Prepare(name, tile); });
//     city->TileReady.Add([ground](const Ref<SceneObject>& tile) { ground->Activate(tile->Name); });
//     city->TileRemoved.Add([ground](const std::string& name) { ground->Deactivate(name); });
//     city->SwitchArea("kr", GameData::ToEngine(start));
//     Exact::CarPhysics car(worldBin, pagesBin, ground->Grid);
//
// Add the handlers before the city loads its first tiles. They share ownership of `ground`, because worker
// threads call the first one until the city is destroyed.
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/Event.h"
#include "formats/KqfTile.h"
#include "physics/car/FieldGrid.h"
#include "platform/core/Math.h"

namespace Velmora::World {

// Triangles as they are gathered: three corners and a mark each.
struct TriangleList {
    std::vector<Platform::Vec3> Corners;
    std::vector<bool> Ground;

    // Leaves out what has no surface, and marks what a car can stand on.
    void Add(const Platform::Vec3& a, const Platform::Vec3& b, const Platform::Vec3& c);
};

class FieldTriangles {
  public:
    FieldTriangles() = default;
    ~FieldTriangles();
    FieldTriangles(const FieldTriangles&) = delete;
    FieldTriangles& operator=(const FieldTriangles&) = delete;

    Exact::FieldGrid Grid;  // for the physics cars
    int TriangleCount() const { return Grid.TriangleCount(); }

    // ---- Tiles

    // On any thread, for a tile whose files have been read. Does nothing the second time, unless some of them
    // could not be read.
    void Prepare(const std::string& name, const KqfTile* tile);
    void Activate(const std::string& name);
    void Deactivate(const std::string& name);
    // Whether cars feel the tile.
    bool IsActive(const std::string& name) const {
        const auto tile = _active.find(name);
        return tile != _active.end() && !tile->second.empty();
    }

    // Walls of a higher level than this stand.
    static int PlayerLevel() { return _playerLevel; }
    static void SetPlayerLevel(int level);
    static Event<>& LevelChanged();
    void OnLevel();
    // The grid's tile with the walls that stand for the player's level, or none.
    std::optional<std::string> LevelWalls(const std::string& name);

    // ---- Where the physics' origin lies

    void SetFrame(const Platform::Vec3& physicsOrigin, const Platform::Vec3& gameOrigin, float yawRadians);
    Platform::Vec3 ToGame(const Platform::Vec3& p) const;
    Platform::Vec3 ToPhysics(const Platform::Vec3& g) const;
    Platform::Vec3 DirToGame(const Platform::Vec3& d) const;

    static std::string Area(const std::string& tile);
    // The triangles of a ".col" file; none for a file of another kind.
    static std::optional<TriangleList> ReadCol(std::span<const std::uint8_t> bytes);

    static inline std::atomic<int> Walls = 0;  // plain ones read so far

  private:
    void AddToGrid(const std::string& name, TriangleList list);
    void ShowWalls(const std::string& tile);

    static inline std::atomic<int> _playerLevel = 99;
    // By tile, what stands for it in the grid: nothing where that had no triangles of it yet.
    std::map<std::string, std::string> _active;
    std::map<std::string, std::string> _activeWalls;
    int _levelHandler = 0;
};

}  // namespace Velmora::World

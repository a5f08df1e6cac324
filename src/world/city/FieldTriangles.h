// Provides everything in the city that cars can collide with: the ground, the walls and the props of each
// tile, as triangles for the car physics. Some walls only stop players below a certain level. Coordinates are
// in game space, except where noted.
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
//     while (city->Loading()) co_await NextFrame{};  // if the disk is silent, there may be no ground yet
//     Exact::CarPhysics car(worldBin, pagesBin, ground->Grid);
//     car.PutOnRoad({}, 0);  // at `start`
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

// The triangles of a tile while they are being collected.
struct TriangleList {
    std::vector<Platform::Vec3> Corners;  // three for each triangle
    std::vector<bool> Ground;             // whether a car can stand on the triangle

    // Adds a triangle, unless it has no area or a corner that is not a number. It counts as ground if it
    // faces up and its slope is less than 60 degrees.
    void Add(const Platform::Vec3& a, const Platform::Vec3& b, const Platform::Vec3& c);
};

class FieldTriangles {
  public:
    FieldTriangles() = default;
    ~FieldTriangles();
    FieldTriangles(const FieldTriangles&) = delete;
    FieldTriangles& operator=(const FieldTriangles&) = delete;

    Exact::FieldGrid Grid;  // the ground for CarPhysics
    int TriangleCount() const { return Grid.TriangleCount(); }

    // ---- Tiles. Any thread may call Prepare; the other functions are for the main thread.

    // Reads the triangles of a tile: the ground from its ".col" file, or else from the surfaces in `tile` or
    // in its ".kqf" file, and then its walls and props. Cars cannot collide with them until Activate is
    // called. A tile is only read once, unless one of its files could not be read.
    void Prepare(const std::string& name, const KqfTile* tile);
    void Activate(const std::string& name);    // lets cars collide with the tile
    void Deactivate(const std::string& name);  // lets cars pass through the tile again
    // Whether the tile is active and its ground could be read. Also true for a tile without any ground.
    bool IsActive(const std::string& name) const {
        const auto tile = _active.find(name);
        return tile != _active.end() && !tile->second.empty();
    }

    // The player's level, for all objects of this class. Walls with a higher level than this stop the player.
    static int PlayerLevel() { return _playerLevel; }
    static void SetPlayerLevel(int level);  // changes the level, and the walls of all active tiles with it
    static Event<>& LevelChanged();         // raised when the player's level has changed
    // Handles LevelChanged: activates the walls that stop players of the current level, and no others.
    void OnLevel();
    // The walls for low levels are separate tiles in Grid: one for each tile of the city and each level of
    // the player. Returns the name of such a tile for the current level, and adds it to Grid if necessary.
    // Returns no value if none of these walls stops the player.
    std::optional<std::string> LevelWalls(const std::string& name);

    // ---- Conversion between physics space and game space

    // Places physics space in game space: its point `physicsOrigin` is at `gameOrigin`, and it is turned by
    // the yaw, counter-clockwise as seen from above.
    void SetFrame(const Platform::Vec3& physicsOrigin, const Platform::Vec3& gameOrigin, float yawRadians);
    Platform::Vec3 ToGame(const Platform::Vec3& point) const;         // from physics space to game space
    Platform::Vec3 ToPhysics(const Platform::Vec3& point) const;      // from game space to physics space
    Platform::Vec3 DirToGame(const Platform::Vec3& direction) const;  // from physics space to game space

    // Returns the area in the name of a tile: "kr" for "kr_1000_1000".
    static std::string Area(const std::string& tile);
    // Returns the triangles in a ".col" file, or no value for a file of another kind. Throws if it is
    // damaged.
    static std::optional<TriangleList> ReadCol(std::span<const std::uint8_t> bytes);

    static inline std::atomic<int> Walls = 0;  // for developers: walls without a level that have been read

  private:
    // Adds triangles to Grid as an inactive tile with this name.
    void AddToGrid(const std::string& name, TriangleList list);
    // Deactivates the level walls of a tile. If the tile is active, activates those for the player's current
    // level.
    void UpdateLevelWalls(const std::string& tile);

    static inline std::atomic<int> _playerLevel = 99;
    // The active tiles, each with the name under which Grid has its triangles. That name is empty if the tile
    // was activated without any.
    std::map<std::string, std::string> _active;
    // Tiles that have walls for the player's level, each with the name of these walls in Grid.
    std::map<std::string, std::string> _activeWalls;
    int _levelHandler = 0;  // number of the handler in LevelChanged(), or 0
};

}  // namespace Velmora::World

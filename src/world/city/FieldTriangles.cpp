#include "world/city/FieldTriangles.h"

#include <cmath>
#include <memory>
#include <mutex>
#include <utility>

#include "base/ByteReader.h"
#include "base/Errors.h"
#include "base/Forever.h"
#include "base/Log.h"
#include "base/Scan.h"
#include "data/GameData.h"
#include "world/city/Props.h"

namespace Velmora::World {

using Platform::Vec3;
using namespace std::string_literals;

namespace {

struct Wall {
    float X1, Y1, X2, Y2;
    int Level;  // stops players below this level
};
constexpr int forEverybody = 0xFFFF;  // the Level of a wall that stops every player

// If some files of a tile cannot be read, the grid gets the rest of its triangles under the tile's name with
// this ending. The tile is then read again when the player comes back.
constexpr const char* incompleteEnding = "#part";

// Replaces a vertex that does not exist in the file. TriangleList::Add ignores triangles with such a vertex.
constexpr Vec3 missingVertex{NAN, NAN, NAN};

// The walls that only stop players below a certain level, of all tiles that have been prepared.
struct LevelWallList {
    std::mutex Mutex;
    std::map<std::string, std::shared_ptr<const std::vector<Wall>>> ByTile;
};
LevelWallList& AllLevelWalls() {
    static auto& walls = Forever<LevelWallList>();
    return walls;
}

void AddWall(TriangleList& list, const Wall& wall) {
    constexpr float top = 7000, bottom = -3000;
    const Vec3 a{wall.X1, wall.Y1, top}, b{wall.X1, wall.Y1, bottom}, c{wall.X2, wall.Y2, bottom},
        d{wall.X2, wall.Y2, top};
    list.Corners.insert(list.Corners.end(), {a, b, c, a, c, d});
    list.Ground.insert(list.Ground.end(), 2, false);
}

std::vector<Wall> ReadWalls(std::span<const std::uint8_t> bytes) {
    ByteReader in(bytes);
    std::vector<Wall> walls;
    for (std::int32_t count = in.I32(); count > 0; --count) {
        const auto ends = in.Read<std::array<float, 4>>();
        walls.push_back({ends[0], ends[1], ends[2], ends[3], in.U16()});
    }
    return walls;
}

// Adds the visible surfaces of a tile. Cars can drive through surfaces that are cut out, such as fences.
void AddSurfaces(TriangleList& list, const KqfTile& tile) {
    for (const KqfTile::Group& group : tile.Groups) {
        if (group.Alpha || group.Texture.ends_with('@')) continue;
        const auto corner = [&group](std::size_t i) {
            const auto index = static_cast<std::size_t>(group.Indices[i]);
            return index < group.Positions.size() ? group.Positions[index] : missingVertex;
        };
        for (std::size_t i = 0; i + 2 < group.Indices.size(); i += 3)
            list.Add(corner(i), corner(i + 1), corner(i + 2));
    }
}

// Returns the triangles that are near the tile and not much larger than it.
TriangleList OnlyNear(const TriangleList& all, const std::string& tile) {
    const auto key = Scan(tile, "_#_#");
    if (!key) return {};
    constexpr float largest = 1.5f * KqfTile::Size;
    constexpr float farthest = 3 * KqfTile::Size;
    const Vec3 corner{static_cast<float>(key->Int(0) - 1000) * KqfTile::Size,
                      static_cast<float>(key->Int(1) - 1000) * KqfTile::Size, 0};
    const auto isWithin = [](const Vec3& offset, float limit) {
        return std::abs(offset.X) <= limit && std::abs(offset.Y) <= limit && std::isfinite(offset.Z);
    };
    TriangleList near;
    for (std::size_t i = 0; i < all.Ground.size(); ++i) {
        const Vec3& a = all.Corners[3 * i];
        const Vec3& b = all.Corners[3 * i + 1];
        const Vec3& c = all.Corners[3 * i + 2];
        if (!isWithin(a - corner, farthest) || !isWithin(b - a, largest) || !isWithin(c - a, largest))
            continue;
        near.Corners.insert(near.Corners.end(), {a, b, c});
        near.Ground.push_back(all.Ground[i]);
    }
    return near;
}

std::vector<float> Coordinates(const std::vector<Vec3>& corners) {
    std::vector<float> coordinates;
    coordinates.reserve(corners.size() * 3);
    for (const Vec3& corner : corners) coordinates.insert(coordinates.end(), {corner.X, corner.Y, corner.Z});
    return coordinates;
}

Exact::FieldPoint Point(const Vec3& v) { return {v.X, v.Y, v.Z}; }
Vec3 Vector(const Exact::FieldPoint& p) { return {p.X, p.Y, p.Z}; }

}  // namespace

void TriangleList::Add(const Vec3& a, const Vec3& b, const Vec3& c) {
    constexpr float smallest = 1e-10f, steepest = 0.5f;
    const Vec3 normal = Cross(b - a, c - a);
    // Written with "!" so that it also returns if a corner is NaN.
    if (!(Dot(normal, normal) >= smallest)) return;
    const float length = Length(normal);
    Corners.insert(Corners.end(), {a, b, c});
    Ground.push_back(length > 0.00001f && normal.Z / length > steepest);
}

std::optional<TriangleList> FieldTriangles::ReadCol(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < 12 || bytes[0] != 'C' || bytes[3] != '1') return {};
    ByteReader in(bytes.subspan(4));
    const std::int32_t count = in.I32();
    if (count < 0) throw InvalidDataException("a negative count of vertices");
    const auto vertices = in.ReadBytes(std::uint64_t{static_cast<std::uint32_t>(count)} * sizeof(Vec3));
    const auto corner = [&] {
        const std::int32_t index = in.I32();
        if (index < 0 || index >= count) return missingVertex;
        return LoadLittle<Vec3>(&vertices[static_cast<std::size_t>(index) * sizeof(Vec3)]);
    };
    TriangleList list;
    for (std::int32_t triangles = in.I32(); triangles > 0; --triangles) {
        const Vec3 a = corner(), b = corner();
        list.Add(a, b, corner());
    }
    return list;
}

std::string FieldTriangles::Area(const std::string& tile) {
    const std::size_t end = tile.find('_');
    return end == tile.npos || end == 0 ? tile : tile.substr(0, end);
}

// ---- Tiles

void FieldTriangles::Prepare(const std::string& name, const KqfTile* tile) {
    if (Grid.Prepare(name)) return;  // the tile has been read before
    const std::string path = "field/" + Area(name) + "/" + name;
    TriangleList list;
    bool hasFailed = false;
    // Calls read(), which adds triangles to the list. If it throws, its triangles are removed again, and the
    // tile does without them until the player comes back.
    const auto tryToAdd = [&](const std::string& what, auto read) {
        const std::size_t countBefore = list.Ground.size();
        try {
            read();
        } catch (const std::exception& error) {
            Log::Warning("city: " + what + ": " + error.what());
            list.Corners.resize(3 * countBefore);
            list.Ground.resize(countBefore);
            hasFailed = true;
        }
    };
    std::optional<TriangleList> fromCol;
    const bool hasCol = GameData::Exists(path + ".col");
    if (hasCol)
        tryToAdd(path + ".col", [&] {
            fromCol = ReadCol(GameData::Bytes(path + ".col"));
            if (!fromCol) Log::Warning("city: " + path + ".col: no collision file");
        });
    if (fromCol)
        list = std::move(*fromCol);
    else if (tile)
        AddSurfaces(list, *tile);
    else if (GameData::Exists(path + ".kqf"))  // may be older than the other files, but better than no ground
        tryToAdd(path + ".kqf", [&] {
            if (const auto older = KqfTile::Load(GameData::Bytes(path + ".kqf"))) AddSurfaces(list, *older);
        });
    // If the ground could not be read, do not add the tile to the grid, so that IsActive returns false.
    if (list.Ground.empty() && (hasFailed || (hasCol && !fromCol))) return;
    if (GameData::Exists(path + ".walls"))
        tryToAdd(path + ".walls", [&] {
            const auto levelWalls = std::make_shared<std::vector<Wall>>();
            for (const Wall& wall : ReadWalls(GameData::Bytes(path + ".walls"))) {
                if (wall.Level != forEverybody) {
                    levelWalls->push_back(wall);
                    continue;
                }
                AddWall(list, wall);
                ++Walls;
            }
            if (levelWalls->empty()) return;
            const std::scoped_lock lock(AllLevelWalls().Mutex);
            AllLevelWalls().ByTile[name] = levelWalls;
        });
    tryToAdd("tile " + name + " prop collision", [&] { Props::Triangles(Area(name), name, list); });
    AddToGrid(hasFailed ? name + incompleteEnding : name, std::move(list));
}

// The grid refuses all triangles of a tile if one of them is infinitely large or very far away. In that case,
// the tile is added without such triangles.
void FieldTriangles::AddToGrid(const std::string& name, TriangleList list) try {
    Grid.Add(name, Coordinates(list.Corners), list.Ground);
} catch (const InvalidDataException& error) {
    Log::Warning("city: "s + error.what());
    list = OnlyNear(list, name);
    Grid.Add(name, Coordinates(list.Corners), std::move(list.Ground));
}

std::optional<std::string> FieldTriangles::LevelWalls(const std::string& name) {
    std::shared_ptr<const std::vector<Wall>> walls;
    {
        const std::scoped_lock lock(AllLevelWalls().Mutex);
        const auto found = AllLevelWalls().ByTile.find(name);
        if (found == AllLevelWalls().ByTile.end()) return {};
        walls = found->second;
    }
    const int level = PlayerLevel();
    const std::string nameInGrid = name + "#lv" + std::to_string(level);
    if (Grid.Has(nameInGrid)) return nameInGrid;
    TriangleList list;
    for (const Wall& wall : *walls)
        if (wall.Level > level) AddWall(list, wall);
    if (list.Ground.empty()) return {};
    AddToGrid(nameInGrid, std::move(list));
    return nameInGrid;
}

void FieldTriangles::UpdateLevelWalls(const std::string& tile) {
    if (const auto old = _activeWalls.extract(tile)) Grid.Deactivate(old.mapped());
    if (!_active.contains(tile)) return;
    const auto walls = LevelWalls(tile);
    if (!walls) return;
    Grid.Activate(*walls);
    _activeWalls[tile] = *walls;
}

void FieldTriangles::Activate(const std::string& name) {
    if (!_levelHandler) _levelHandler = LevelChanged().Add([this] { OnLevel(); });
    std::string nameInGrid;
    if (Grid.Has(name))
        nameInGrid = name;
    else if (Grid.Has(name + incompleteEnding))
        nameInGrid = name + incompleteEnding;
    const std::string oldName = std::exchange(_active[name], nameInGrid);
    Grid.Activate(nameInGrid);
    if (oldName != nameInGrid) Grid.Deactivate(oldName);
    UpdateLevelWalls(name);
}

void FieldTriangles::Deactivate(const std::string& name) {
    if (const auto tile = _active.extract(name)) Grid.Deactivate(tile.mapped());
    UpdateLevelWalls(name);
}

FieldTriangles::~FieldTriangles() {
    if (_levelHandler) LevelChanged().Remove(_levelHandler);
}

void FieldTriangles::OnLevel() {
    for (const auto& [tile, nameInGrid] : _active) UpdateLevelWalls(tile);
}

void FieldTriangles::SetPlayerLevel(int level) {
    if (_playerLevel.exchange(level) == level) return;
    LevelChanged().CallAll(
        [](const std::exception& error) { Log::Warning("city: player's level: "s + error.what()); });
}

Event<>& FieldTriangles::LevelChanged() {
    static auto& changed = Forever<Event<>>();
    return changed;
}

// ---- Conversion between physics space and game space

void FieldTriangles::SetFrame(const Vec3& physicsOrigin, const Vec3& gameOrigin, float yawRadians) {
    Grid.SetFrame(Point(physicsOrigin), Point(gameOrigin), yawRadians);
}
Vec3 FieldTriangles::ToGame(const Vec3& point) const { return Vector(Grid.ToGame(Point(point))); }
Vec3 FieldTriangles::ToPhysics(const Vec3& point) const { return Vector(Grid.ToPhysics(Point(point))); }
Vec3 FieldTriangles::DirToGame(const Vec3& direction) const {
    return Vector(Grid.DirToGame(Point(direction)));
}

}  // namespace Velmora::World

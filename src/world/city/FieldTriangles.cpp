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
    int Level;
};
constexpr int plainWall = 0xFFFF;

// Ends the grid's name for a tile of which something could not be read. It stands in until a later visit
// finds all of it.
constexpr const char* inPart = "#part";

// In place of a vertex that a file does not have: its triangles have no surface.
constexpr Vec3 nowhere{NAN, NAN, NAN};

// The walls with a level of every tile that has been prepared.
struct LevelWallList {
    std::mutex Gate;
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

// Cut-out surfaces let cars through.
void AddSurfaces(TriangleList& list, const KqfTile& tile) {
    for (const KqfTile::Group& group : tile.Groups) {
        if (group.Alpha || group.Texture.ends_with('@')) continue;
        const auto corner = [&group](std::size_t i) {
            const auto index = static_cast<std::size_t>(group.Indices[i]);
            return index < group.Positions.size() ? group.Positions[index] : nowhere;
        };
        for (std::size_t i = 0; i + 2 < group.Indices.size(); i += 3)
            list.Add(corner(i), corner(i + 1), corner(i + 2));
    }
}

// What lies on the tile or not far from it, and is not much larger.
TriangleList OnlyNear(const TriangleList& all, const std::string& tile) {
    const auto at = Scan(tile, "_#_#");
    if (!at) return {};
    constexpr float largest = 1.5f * KqfTile::Size, farthest = 3 * KqfTile::Size;
    const Vec3 corner{static_cast<float>(at->Int(0) - 1000) * KqfTile::Size,
                      static_cast<float>(at->Int(1) - 1000) * KqfTile::Size, 0};
    const auto isWithin = [](const Vec3& way, float limit) {
        return std::abs(way.X) <= limit && std::abs(way.Y) <= limit && std::isfinite(way.Z);
    };
    TriangleList near;
    for (std::size_t i = 0; i < all.Ground.size(); ++i) {
        const Vec3 *t = &all.Corners[3 * i], a = t[0], b = t[1], c = t[2];
        if (!isWithin(a - corner, farthest) || !isWithin(b - a, largest) || !isWithin(c - a, largest))
            continue;
        near.Corners.insert(near.Corners.end(), {a, b, c});
        near.Ground.push_back(all.Ground[i]);
    }
    return near;
}

std::vector<float> Flat(const std::vector<Vec3>& corners) {
    std::vector<float> flat;
    flat.reserve(corners.size() * 3);
    for (const Vec3& corner : corners) flat.insert(flat.end(), {corner.X, corner.Y, corner.Z});
    return flat;
}

Exact::FieldPoint Point(const Vec3& v) { return {v.X, v.Y, v.Z}; }
Vec3 Vector(const Exact::FieldPoint& p) { return {p.X, p.Y, p.Z}; }

}  // namespace

void TriangleList::Add(const Vec3& a, const Vec3& b, const Vec3& c) {
    constexpr float noSurface = 1e-10f, steepest = 0.5f;
    const Vec3 normal = Cross(b - a, c - a);
    if (!(Dot(normal, normal) >= noSurface)) return;  // nor has one whose corners are no numbers
    const float length = Length(normal);
    Corners.insert(Corners.end(), {a, b, c});
    Ground.push_back(length > 0.00001f && normal.Z / length > steepest);
}

std::optional<TriangleList> FieldTriangles::ReadCol(std::span<const std::uint8_t> bytes) {
    if (bytes.size() < 12 || bytes[0] != 'C' || bytes[3] != '1') return {};
    ByteReader in(bytes.subspan(4));
    const std::int32_t count = in.I32();
    if (count < 0) throw InvalidDataException("a negative count of vertices");
    const auto vertices = in.Take(std::uint64_t{static_cast<std::uint32_t>(count)} * sizeof(Vec3));
    const auto corner = [&] {
        const std::int32_t index = in.I32();
        if (index < 0 || index >= count) return nowhere;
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

// A file that cannot be read costs the tile that file alone, and until its next visit.
void FieldTriangles::Prepare(const std::string& name, const KqfTile* tile) {
    if (Grid.Has(name)) return;
    const std::string path = "field/" + Area(name) + "/" + name;
    TriangleList list;
    bool hasFailed = false;
    const auto add = [&](const std::string& what, auto read) {
        const std::size_t before = list.Ground.size();
        try {
            read();
        } catch (const std::exception& error) {
            Log::Warning("city: " + what + ": " + error.what());
            list.Corners.resize(3 * before);
            list.Ground.resize(before);
            hasFailed = true;
        }
    };
    std::optional<TriangleList> stored;
    const bool hasCol = GameData::Exists(path + ".col");
    if (hasCol)
        add(path + ".col", [&] {
            stored = ReadCol(GameData::Bytes(path + ".col"));
            if (!stored) Log::Warning("city: " + path + ".col: no collision file");
        });
    if (stored)
        list = std::move(*stored);
    else if (tile)
        AddSurfaces(list, *tile);
    else if (GameData::Exists(path + ".kqf"))  // better an older ground than none
        add(path + ".kqf", [&] {
            if (const auto older = KqfTile::Load(GameData::Bytes(path + ".kqf"))) AddSurfaces(list, *older);
        });
    // Nothing to drive on, and IsActive says so.
    if (list.Ground.empty() && (hasFailed || (hasCol && !stored))) return;
    if (GameData::Exists(path + ".walls"))
        add(path + ".walls", [&] {
            const auto withLevel = std::make_shared<std::vector<Wall>>();
            for (const Wall& wall : ReadWalls(GameData::Bytes(path + ".walls"))) {
                if (wall.Level != plainWall) {
                    withLevel->push_back(wall);
                    continue;
                }
                AddWall(list, wall);
                ++Walls;
            }
            if (withLevel->empty()) return;
            const std::scoped_lock lock(AllLevelWalls().Gate);
            AllLevelWalls().ByTile[name] = withLevel;
        });
    add("tile " + name + " prop collision", [&] { Props::Triangles(Area(name), name, list); });
    AddToGrid(hasFailed ? name + inPart : name, std::move(list));
}

// One triangle far away, or without end, must not take the others from the tile.
void FieldTriangles::AddToGrid(const std::string& name, TriangleList list) try {
    Grid.Add(name, Flat(list.Corners), list.Ground);
} catch (const InvalidDataException& error) {
    Log::Warning("city: "s + error.what());
    list = OnlyNear(list, name);
    Grid.Add(name, Flat(list.Corners), std::move(list.Ground));
}

// The grid's tile with the walls that stand for the player's level.
std::optional<std::string> FieldTriangles::LevelWalls(const std::string& name) {
    std::shared_ptr<const std::vector<Wall>> walls;
    {
        const std::scoped_lock lock(AllLevelWalls().Gate);
        const auto found = AllLevelWalls().ByTile.find(name);
        if (found == AllLevelWalls().ByTile.end()) return {};
        walls = found->second;
    }
    const int level = PlayerLevel();
    const std::string entry = name + "#lv" + std::to_string(level);
    if (Grid.Has(entry)) return entry;
    TriangleList list;
    for (const Wall& wall : *walls)
        if (wall.Level > level) AddWall(list, wall);
    if (list.Ground.empty()) return {};
    AddToGrid(entry, std::move(list));
    return entry;
}

void FieldTriangles::ShowWalls(const std::string& tile) {
    if (const auto old = _activeWalls.extract(tile)) Grid.Deactivate(old.mapped());
    if (!_active.contains(tile)) return;
    const auto walls = LevelWalls(tile);
    if (!walls) return;
    Grid.Activate(*walls);
    _activeWalls[tile] = *walls;
}

void FieldTriangles::Activate(const std::string& name) {
    if (!_levelHandler) _levelHandler = LevelChanged().Add([this] { OnLevel(); });
    const std::string found = Grid.Has(name) ? name : Grid.Has(name + inPart) ? name + inPart : "";
    const std::string old = std::exchange(_active[name], found);
    Grid.Activate(found);
    if (old != found) Grid.Deactivate(old);
    ShowWalls(name);
}

void FieldTriangles::Deactivate(const std::string& name) {
    if (const auto tile = _active.extract(name)) Grid.Deactivate(tile.mapped());
    ShowWalls(name);
}

FieldTriangles::~FieldTriangles() {
    if (_levelHandler) LevelChanged().Remove(_levelHandler);
}

void FieldTriangles::OnLevel() {
    for (const auto& [tile, active] : _active) ShowWalls(tile);
}

void FieldTriangles::SetPlayerLevel(int level) {
    if (_playerLevel.exchange(level) == level) return;
    LevelChanged().Tell(
        [](const std::exception& error) { Log::Warning("city: player's level: "s + error.what()); });
}

Event<>& FieldTriangles::LevelChanged() {
    static auto& changed = Forever<Event<>>();
    return changed;
}

// ---- Frame

void FieldTriangles::SetFrame(const Vec3& physicsOrigin, const Vec3& gameOrigin, float yawRadians) {
    Grid.SetFrame(Point(physicsOrigin), Point(gameOrigin), yawRadians);
}
Vec3 FieldTriangles::ToGame(const Vec3& p) const { return Vector(Grid.ToGame(Point(p))); }
Vec3 FieldTriangles::ToPhysics(const Vec3& g) const { return Vector(Grid.ToPhysics(Point(g))); }
Vec3 FieldTriangles::DirToGame(const Vec3& d) const { return Vector(Grid.DirToGame(Point(d))); }

}  // namespace Velmora::World

/*
 * Stores named tiles of triangles in game space and answers two kinds of query: which triangles
 * may touch a box, and how far ahead the nearest one lies. Add gives a tile its range of ids and
 * sorts its triangles into a grid of square cells, which both queries use to look at nearby
 * triangles only. Activate and Deactivate change a private list and publish a copy, which the
 * physics thread picks up at its next query, so queries normally run without a lock. Overlap and
 * Triangle work in physics space and convert with the frame from SetFrame, while BoxQuery stays in
 * game space.
 */
#include "physics/car/FieldGrid.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <string_view>
#include <unordered_map>

#include "base/Errors.h"
#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact {

namespace {

constexpr float Farthest = std::numeric_limits<float>::max();  // the result of BoxQuery for an empty box

// With a box whose Min is Farthest and whose Max is -Farthest, the first point replaces both
// corners. BoxQuery starts its swept box that way.
void Extend(FieldBox& box, const FieldPoint& p) {
    box.Min = {std::min(box.Min.X, p.X), std::min(box.Min.Y, p.Y), std::min(box.Min.Z, p.Z)};
    box.Max = {std::max(box.Max.X, p.X), std::max(box.Max.Y, p.Y), std::max(box.Max.Z, p.Z)};
}

// Starts with the first point as both corners, so the list must not be empty.
FieldBox Around(std::initializer_list<FieldPoint> points) {
    FieldBox box{*points.begin(), *points.begin()};
    for (const FieldPoint& p : points) Extend(box, p);
    return box;
}

// The comparisons are strict, so boxes that only share a face do not miss each other. Flat
// triangles need this, because their boxes can have no thickness.
bool Misses(const FieldBox& a, const FieldBox& b) {
    return a.Max.X < b.Min.X || b.Max.X < a.Min.X || a.Max.Y < b.Min.Y || b.Max.Y < a.Min.Y ||
           a.Max.Z < b.Min.Z || b.Max.Z < a.Min.Z;
}

}  // namespace

// Rounds down. Numbers outside of the range of integers are converted by ToI32.
std::int32_t FieldGrid::Floor(float f) {
    constexpr float limit = 0x1p31f;
    if (!(f > -limit && f < limit)) return X86::ToI32(f);
    // The cast cuts towards zero, which is one too high for negative fractions. For -1.25 the cut
    // is -1, and because -1.25 < -1 the result is -2. For -2 both are equal and nothing is
    // subtracted.
    const auto cut = static_cast<std::int32_t>(f);  // faster than std::floor
    return cut - (f < static_cast<float>(cut));
}

FieldGrid::CellRange FieldGrid::CellsOf(const FieldBox& box) {
    return {Floor(box.Min.X / Cell), Floor(box.Max.X / Cell), Floor(box.Min.Y / Cell),
            Floor(box.Max.Y / Cell)};
}

FieldGrid::TileTriangles::TileTriangles(std::string name, std::span<const float> corners,
                                        std::vector<bool> ground)
    : Name(std::move(name)), Ground(std::move(ground)) {
    // The index of each point in the current block. The key is the point's bytes, so 0 and -0 stay different.
    std::unordered_map<std::string_view, std::uint16_t> indices;
    Corners.reserve(corners.size() / 3);
    for (std::size_t i = 0; i < corners.size(); i += 3) {
        // Nine floats make a triangle, so a new block starts after every 2^14 triangles.
        // Forgetting the known points keeps the indices of a block below 3 * 2^14 = 49152, which
        // fits into 16 bits. A point that is used in two blocks is stored once in each.
        if (i % (9 * BlockSize) == 0) {
            indices.clear();
            FirstPoints.push_back(Points.size());
        }
        const float* point = &corners[i];
        // The keys are views into `corners`, not copies. This works because the map does not
        // outlive the constructor. The index that is passed here is the one the point gets if it
        // is new, relative to the block's first point.
        const auto [known, isNew] =
            indices.try_emplace({reinterpret_cast<const char*>(point), 3 * sizeof(float)},
                                static_cast<std::uint16_t>(Points.size() - FirstPoints.back()));
        if (isNew) Points.push_back({point[0], point[1], point[2]});
        Corners.push_back(known->second);
    }
    Points.shrink_to_fit();
}

// Triangle 16385, for example, is in block 1: its corners are at 49155 to 49157 in Corners, and
// FirstPoints[1] is added to what is found there.
FieldPoint FieldGrid::TileTriangles::Corner(std::int32_t triangle, int corner) const {
    const auto t = static_cast<std::size_t>(triangle);
    return Points[FirstPoints[t / BlockSize] + Corners[3 * t + static_cast<std::size_t>(corner)]];
}

// Sorts the triangles into cells. Checks the number of cells before allocating memory for them, because the
// data comes from files.
FieldGrid::Tile::Tile(TrianglesPointer triangles) : Triangles(std::move(triangles)) {
    constexpr std::int64_t mostCells = 1 << 22;
    constexpr std::int64_t mostItems = 1 << 24;
    const std::int32_t count = Triangles->Count();
    // A tile without triangles keeps Width and Height 0 and the single 0 in CellStart. ForEachItem
    // then gets an empty range of cells and reads nothing.
    if (count == 0) return;
    auto refuse = [this](const char* why) {
        throw InvalidDataException(fmt::format("field tile {}: {}", Triangles->Name, why));
    };
    const auto isFinite = [](const FieldPoint& p) {
        return std::isfinite(p.X) && std::isfinite(p.Y) && std::isfinite(p.Z);
    };
    // Checked before the first call of CellsOf, because neither a NaN nor an infinity has a cell.
    // It is enough to look at Points, as the corners are only indices into it.
    if (!std::ranges::all_of(Triangles->Points, isFinite)) refuse("a corner is not finite");

    Extents.reserve(Triangles->Ground.size());
    for (std::int32_t t = 0; t < count; ++t)
        Extents.push_back(
            Around({Triangles->Corner(t, 0), Triangles->Corner(t, 1), Triangles->Corner(t, 2)}));

    CellRange all = CellsOf(Extents.front());
    std::int64_t items = 0;
    for (const FieldBox& extent : Extents) {
        const CellRange c = CellsOf(extent);
        all = {std::min(all.X0, c.X0), std::max(all.X1, c.X1), std::min(all.Y0, c.Y0),
               std::max(all.Y1, c.Y1)};
        // For a single triangle, the product can be up to 2^64, which is too large for 64 bits but not for a
        // double.
        const double cells = (double{1} + c.X1 - c.X0) * (double{1} + c.Y1 - c.Y0);
        // The first comparison must come before the cast and the addition, since it keeps the
        // added number small enough for 64 bits. The sum covers what a single triangle cannot
        // show: many triangles of moderate size can also need too many items.
        if (cells > mostItems || (items += static_cast<std::int64_t>(cells)) > mostItems)
            refuse("its triangles cover too many cells");
    }
    const std::int64_t width = std::int64_t{1} + all.X1 - all.X0;
    const std::int64_t height = std::int64_t{1} + all.Y1 - all.Y0;
    // The sides are tested before they are multiplied. Each can be up to 2^32, but after the first
    // two tests the product is at most 2^44 and cannot overflow.
    if (width > mostCells || height > mostCells || width * height > mostCells) refuse("too many cells");

    FirstX = all.X0;
    FirstY = all.Y0;
    Width = static_cast<std::int32_t>(width);
    Height = static_cast<std::int32_t>(height);
    CellStart.assign(static_cast<std::size_t>(width * height) + 1, 0);
    // Passes the cell's index and the triangle for every pair of them. It runs twice, first to
    // count and then to fill, and both runs must visit the same pairs or the items would not fit
    // their cells.
    auto forEachCell = [this, count](auto f) {
        for (std::int32_t t = 0; t < count; ++t) {
            const CellRange c = CellsOf(Extents[static_cast<std::size_t>(t)]);
            // 64 bits, because X1 and Y1 can be the largest 32-bit number.
            for (std::int64_t x = c.X0; x <= c.X1; ++x)
                for (std::int64_t y = c.Y0; y <= c.Y1; ++y)
                    f(static_cast<std::size_t>(x - FirstX) * static_cast<std::size_t>(Height) +
                          static_cast<std::size_t>(y - FirstY),
                      t);
        }
    };
    // Counts are stored one place further on, so that the sums in the next line turn CellStart[k]
    // into the number of items before cell k. Three cells with 2, 0 and 3 triangles give 0, 2, 2,
    // 5.
    forEachCell([this](std::size_t k, std::int32_t) { ++CellStart[k + 1]; });
    for (std::size_t k = 1; k < CellStart.size(); ++k) CellStart[k] += CellStart[k - 1];
    Items.resize(static_cast<std::size_t>(CellStart.back()));
    // The next free place in each cell. It is a copy, because filling moves these numbers forward
    // while CellStart must keep the beginnings.
    std::vector<std::int32_t> cursor = CellStart;
    forEachCell([&](std::size_t k, std::int32_t t) { Items[static_cast<std::size_t>(cursor[k]++)] = t; });
}

void FieldGrid::Add(const std::string& name, std::vector<float> corners, std::vector<bool> ground) {
    if (Has(name)) return;
    if (corners.size() != 9 * ground.size())
        throw IndexException(fmt::format("field tile {}: {} triangles have {} coordinates", name,
                                         ground.size(), corners.size()));
    // The slow work is done before the mutex is locked, so the physics thread does not wait for
    // it. If the constructor of Tile throws, nothing has been registered and no ids are used up.
    auto triangles = std::make_shared<TileTriangles>(name, corners, std::move(ground));
    TilePointer tile = std::make_shared<const Tile>(triangles);

    const std::scoped_lock lock(_mutex);
    // Another thread may have added the same name since the first check. Its tile stays, and this
    // one is dropped.
    if (_byName.contains(name)) return;
    const std::int64_t next = std::int64_t{_next} + triangles->Count();
    if (next > std::numeric_limits<std::int32_t>::max())
        throw InvalidOperationException(fmt::format("field tile {}: no triangle ids left", name));
    // Must be set before the tile can be found through _byName, _byFirst or _prepared, because
    // other threads read First without a lock after that.
    triangles->First = _next;
    _byName[name] = triangles;
    _byFirst.push_back(std::move(triangles));
    _next.store(static_cast<std::int32_t>(next), std::memory_order_release);
    KeepPrepared(tile);
}

FieldGrid::TrianglesPointer FieldGrid::Find(const std::string& name) const {
    const std::scoped_lock lock(_mutex);
    const auto found = _byName.find(name);
    return found == _byName.end() ? nullptr : found->second;
}

bool FieldGrid::Has(const std::string& name) const { return Find(name) != nullptr; }

bool FieldGrid::Prepare(const std::string& name) {
    const TrianglesPointer triangles = Find(name);
    if (!triangles) return false;
    // A tile that is already prepared is taken out and put back in as the newest, so it stays
    // prepared for longer. TakePrepared locks the mutex itself, so it must be called before the
    // lock below.
    TilePointer tile = TakePrepared(triangles);
    const std::scoped_lock lock(_mutex);
    KeepPrepared(tile);
    return true;
}

// The slots are used in turn: after slots 0 to 24, the 26th tile goes into slot 0 and pushes out
// the oldest. The swap hands that one to the caller.
void FieldGrid::KeepPrepared(TilePointer& tile) { tile.swap(_prepared[_preparedCount++ % _prepared.size()]); }

FieldGrid::TilePointer FieldGrid::TakePrepared(const TrianglesPointer& triangles) {
    {
        const std::scoped_lock lock(_mutex);
        // Moving the pointer out leaves an empty slot, which is why the slots are tested for null.
        for (TilePointer& tile : _prepared)
            if (tile && tile->Triangles == triangles) return std::move(tile);
    }
    // Built without the lock, as sorting a large tile takes time.
    return std::make_shared<const Tile>(triangles);
}

void FieldGrid::Activate(const std::string& name) {
    const TrianglesPointer triangles = Find(name);
    // A second Activate must not add the tile again, or Overlap would return its ids twice.
    if (!triangles || std::ranges::find(_active, triangles, &Tile::Triangles) != _active.end()) return;
    _active.push_back(TakePrepared(triangles));
    Publish();
}

void FieldGrid::Deactivate(const std::string& name) {
    // Only the sorted data can be released here. The triangles stay in _byName and _byFirst, so
    // their ids remain valid and the tile can be activated again.
    std::erase_if(_active, [&](const TilePointer& tile) { return tile->Triangles->Name == name; });
    Publish();
}

// The physics thread may still be reading the old list, so the list is replaced and never changed.
// `list` is declared before the lock: after the swap it holds the old list, which is released once
// the mutex is unlocked.
void FieldGrid::Publish() {
    std::shared_ptr<const TileList> list = std::make_shared<TileList>(_active);
    const std::scoped_lock lock(_mutex);
    _published.swap(list);
    _publishedNumber.fetch_add(1, std::memory_order_release);
}

// Returns the active tiles. Only locks the mutex if they have changed.
const FieldGrid::TileList& FieldGrid::ActiveTiles() {
    if (_seenNumber != _publishedNumber.load(std::memory_order_acquire)) {
        std::shared_ptr<const TileList> list;
        {
            const std::scoped_lock lock(_mutex);
            list = _published;
            // Read again under the mutex, because Publish may have run since the comparison.
            // Publish changes the list and the number under the same lock, so the two belong
            // together.
            _seenNumber = _publishedNumber;
        }
        // This can release the memory of removed tiles, so the mutex must not be locked any more.
        _seenTiles = std::move(list);
        std::size_t triangles = 0;
        for (const TilePointer& tile : *_seenTiles) triangles += tile->Extents.size();
        // Old marks can now stand at other triangles. They do no harm, because they are smaller
        // than the number of the next query.
        _lastQuery.resize(triangles);
    }
    return *_seenTiles;
}

void FieldGrid::SetFrame(const FieldPoint& from, const FieldPoint& to, float yawRadians) {
    _from = from;
    _to = to;
    _cos = static_cast<float>(std::cos(double{yawRadians}));
    _sin = static_cast<float>(std::sin(double{yawRadians}));
    // Triangle converts corners with the current frame, so the new number tells the car physics
    // that the corners it has read are out of date.
    ++_frames;
}

// Moves `from` to the origin, turns, and moves to `to`. With a yaw of 90 degrees, a point 1 m from
// `from` along x ends up 1 m from `to` along y.
FieldPoint FieldGrid::ToGame(const FieldPoint& p) const {
    const float x = p.X - _from.X;
    const float y = p.Y - _from.Y;
    return {_to.X + (x * _cos - y * _sin), _to.Y + (x * _sin + y * _cos), (p.Z - _from.Z) + _to.Z};
}

// The inverse of ToGame: it turns by the opposite angle, which only changes the sign of the sine.
FieldPoint FieldGrid::ToPhysics(const FieldPoint& g) const {
    const float x = g.X - _to.X;
    const float y = g.Y - _to.Y;
    return {_from.X + (x * _cos + y * _sin), _from.Y + (y * _cos - x * _sin), (g.Z - _to.Z) + _from.Z};
}

FieldPoint FieldGrid::DirToGame(const FieldPoint& d) const {
    return {_cos * d.X - _sin * d.Y, _sin * d.X + _cos * d.Y, d.Z};
}

// Calls f for each triangle in the cells. A triangle that is in several cells is passed several times.
template <class F> void FieldGrid::ForEachItem(const Tile& tile, const CellRange& cells, F f) {
    // Limits the range to the cells of the tile, as CellStart has no entries for others. If the
    // tile lies beside the range, x0 > x1 or y0 > y1 and f is not called.
    const std::int32_t x0 = std::max(cells.X0, tile.FirstX);
    const std::int32_t x1 = std::min(cells.X1, tile.FirstX + (tile.Width - 1));
    const std::int32_t y0 = std::max(cells.Y0, tile.FirstY);
    const std::int32_t y1 = std::min(cells.Y1, tile.FirstY + (tile.Height - 1));
    if (y0 > y1) return;
    for (std::int64_t x = x0; x <= x1; ++x) {
        // The cells of a column are contiguous.
        const auto column = static_cast<std::size_t>(x - tile.FirstX) * static_cast<std::size_t>(tile.Height);
        const auto first = tile.CellStart[column + static_cast<std::size_t>(y0 - tile.FirstY)];
        const auto last = tile.CellStart[column + static_cast<std::size_t>(y1 - tile.FirstY) + 1];
        for (auto i = first; i < last; ++i) f(tile.Items[static_cast<std::size_t>(i)]);
    }
}

// Returns the bounding box in game space of a box in physics space. Except for the upper z, it has the same
// bits as the bounding box of the eight converted corners, because rounding never changes the order of two
// numbers.
FieldBox FieldGrid::BoxInGame(const FieldBox& box) const {
    const float x0 = box.Min.X - _from.X;
    const float x1 = box.Max.X - _from.X;
    const float y0 = box.Min.Y - _from.Y;
    const float y1 = box.Max.Y - _from.Y;
    const auto [lowXCos, highXCos] = std::minmax({x0 * _cos, x1 * _cos});
    const auto [lowXSin, highXSin] = std::minmax({x0 * _sin, x1 * _sin});
    const auto [lowYCos, highYCos] = std::minmax({y0 * _cos, y1 * _cos});
    const auto [lowYSin, highYSin] = std::minmax({y0 * _sin, y1 * _sin});
    const float bottom = (box.Min.Z - _from.Z) + _to.Z;
    return {{_to.X + (lowXCos - highYSin), _to.Y + (lowXSin + lowYCos), bottom},
            {_to.X + (highXCos - lowYSin), _to.Y + (highXSin + highYCos), (box.Max.Z - box.Min.Z) + bottom}};
}

// The box in game space encloses the turned box and is larger than it at most angles. So some ids
// can belong to triangles that do not touch the box, which IFieldTriangles allows.
void FieldGrid::Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) {
    const FieldBox game = BoxInGame(box);
    const TileList& tiles = ActiveTiles();
    // Before the numbers run out, the marks are cleared and counting starts again at 1. 0 stays
    // free for triangles that no query has found.
    if (++_query == std::numeric_limits<std::int32_t>::max()) {
        std::ranges::fill(_lastQuery, 0);
        _query = 1;
    }
    const CellRange cells = CellsOf(game);
    // Must come after ActiveTiles, whose resize can move the array.
    std::int32_t* lastQuery = _lastQuery.data();  // the part of the current tile
    for (const TilePointer& tile : tiles) {
        ForEachItem(*tile, cells, [&](std::int32_t t) {
            if (lastQuery[t] == _query) return;
            lastQuery[t] = _query;
            if (!Misses(tile->Extents[static_cast<std::size_t>(t)], game))
                ids.push_back(tile->Triangles->First + t);
        });
        lastQuery += tile->Extents.size();
    }
}

FieldGrid::TrianglesPointer FieldGrid::TrianglesWith(std::int32_t id) {
    for (const TilePointer& tile : ActiveTiles())
        if (tile->Triangles->Has(id)) return tile->Triangles;
    // The id may belong to a tile that is no longer active but whose triangles the car physics
    // still uses. _byFirst is sorted by First, since Add appends tiles with growing ids.
    const std::scoped_lock lock(_mutex);
    const auto after = std::ranges::upper_bound(_byFirst, id, {}, &TileTriangles::First);
    // A tile without triangles has the same first id as the next tile, and is skipped.
    for (auto iterator = after; iterator != _byFirst.begin();)
        if (const TrianglesPointer& triangles = *--iterator; triangles->Count())
            return triangles->Has(id) ? triangles : nullptr;
    return nullptr;
}

FieldTriangle FieldGrid::Triangle(std::int32_t id) {
    const TrianglesPointer tile = id < 0 ? nullptr : TrianglesWith(id);
    if (!tile) throw IndexException(fmt::format("field triangle {}", id));
    const std::int32_t t = id - tile->First;
    return {ToPhysics(tile->Corner(t, 0)), ToPhysics(tile->Corner(t, 1)), ToPhysics(tile->Corner(t, 2)),
            tile->Ground[static_cast<std::size_t>(t)]};
}

namespace {

// A polygon that is cut at the faces of a box. X points to the right of the box, Y forwards and Z upwards.
class ClipPolygon {
  public:
    ClipPolygon(std::initializer_list<FieldPoint> points) { std::ranges::copy(points, _points); }

    // Keeps the part whose coordinate on the axis is at most `bound` (sign 1), or at least `bound` (sign -1).
    void Clip(float FieldPoint::*axis, float bound, float sign) {
        FieldPoint kept[Most];
        int count = 0;
        auto isInside = [&](const FieldPoint& p) { return sign * (p.*axis) <= sign * bound; };
        for (int i = 0; i < _count; ++i) {
            const FieldPoint& p = _points[i];
            const FieldPoint& next = _points[(i + 1) % _count];
            if (isInside(p) && count < Most) kept[count++] = p;
            if (isInside(p) == isInside(next) || count == Most) continue;
            // One end is inside and the other is not, so the divisor is not 0. An edge from X = 0
            // to X = 4 that is cut at 1 gives t = 0.25 and a new point at X = 1.
            const float t = (bound - p.*axis) / (next.*axis - p.*axis);
            kept[count++] = {p.X + t * (next.X - p.X), p.Y + t * (next.Y - p.Y), p.Z + t * (next.Z - p.Z)};
        }
        _count = count;
        std::copy_n(kept, count, _points);
    }

    // The nearest point of a flat polygon is one of its corners, so no edges need to be checked.
    // If nothing is left, the result is Farthest and does not affect the minimum in BoxQuery.
    float LeastForward() const {
        float least = Farthest;
        for (int i = 0; i < _count; ++i) least = std::min(least, _points[i].Y);
        return least;
    }

  private:
    // Cutting a convex polygon at a plane adds at most one point, so six cuts make at most 9 out
    // of 3.
    static constexpr int Most = 12;
    FieldPoint _points[Most];
    int _count = 3;
};

float Dot(const FieldPoint& a, const FieldPoint& b) { return a.X * b.X + a.Y * b.Y + a.Z * b.Z; }

}  // namespace

float FieldGrid::BoxQuery(const FieldPoint& origin, const FieldPoint& direction, float halfW, float halfH,
                          float len, bool skipGround) {
    constexpr float shortest = 1e-6f;
    const float length = std::sqrt(Dot(direction, direction));
    // Written with negations so that a NaN in the direction or in `len` also ends here.
    if (!(length >= shortest) || !(len > 0)) return Farthest;
    const FieldPoint forward{direction.X / length, direction.Y / length, direction.Z / length};
    const float flat = std::sqrt(forward.Y * forward.Y + forward.X * forward.X);
    // A vertical direction has no horizontal part to derive the right side from, so the x axis is
    // used. For the direction (0, 1, 0), `right` is (1, 0, 0) and `up` is (0, 0, 1).
    const FieldPoint right =
        flat < shortest ? FieldPoint{1, 0, 0} : FieldPoint{forward.Y / flat, -forward.X / flat, 0};
    // The cross product of `right` and `forward`, with 0 for right.Z.
    const FieldPoint up{forward.Z * right.Y - forward.Y * 0, forward.X * 0 - forward.Z * right.X,
                        forward.Y * right.X - forward.X * right.Y};

    FieldBox swept{{Farthest, Farthest, Farthest}, {-Farthest, -Farthest, -Farthest}};
    // The bits of i choose the corner: bit 0 the side, bit 1 the rear or front face, bit 2 the
    // bottom or top. So 5 is the upper right corner of the rear face.
    for (int i = 0; i < 8; ++i) {
        const float upwards = i < 4 ? -halfH : halfH;
        const float ahead = i & 2 ? len : 0;
        const float sideways = i & 1 ? halfW : -halfW;
        Extend(swept, {up.X * upwards + (forward.X * ahead + (right.X * sideways + origin.X)),
                       up.Y * upwards + (forward.Y * ahead + (right.Y * sideways + origin.Y)),
                       up.Z * upwards + (forward.Z * ahead + (sideways * 0 + origin.Z))});
    }
    // The three axes are unit vectors at right angles, so the dot products are coordinates within
    // the box: X from -halfW to halfW, Y from 0 to len, Z from -halfH to halfH.
    auto inBox = [&](const FieldPoint& p) {
        const FieldPoint r{p.X - origin.X, p.Y - origin.Y, p.Z - origin.Z};
        return FieldPoint{Dot(right, r), Dot(forward, r), Dot(up, r)};
    };

    float nearest = Farthest;
    const CellRange cells = CellsOf(swept);
    for (const TilePointer& tile : ActiveTiles())
        ForEachItem(*tile, cells, [&](std::int32_t t) {
            const TileTriangles& triangles = *tile->Triangles;
            const auto n = static_cast<std::size_t>(t);
            if ((skipGround && triangles.Ground[n]) || Misses(tile->Extents[n], swept)) return;
            ClipPolygon polygon{inBox(triangles.Corner(t, 0)), inBox(triangles.Corner(t, 1)),
                                inBox(triangles.Corner(t, 2))};
            polygon.Clip(&FieldPoint::X, -halfW, -1);
            polygon.Clip(&FieldPoint::X, halfW, 1);
            polygon.Clip(&FieldPoint::Y, 0, -1);
            polygon.Clip(&FieldPoint::Y, len, 1);
            polygon.Clip(&FieldPoint::Z, -halfH, -1);
            polygon.Clip(&FieldPoint::Z, halfH, 1);
            nearest = std::min(nearest, polygon.LeastForward());
        });
    return nearest;
}

}  // namespace Velmora::Exact

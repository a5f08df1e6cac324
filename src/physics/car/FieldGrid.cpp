#include "physics/car/FieldGrid.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/Errors.h"
#include "physics/runtime/cpu/Cpu.h"

namespace Velmora::Exact {

namespace {

constexpr float Farthest = std::numeric_limits<float>::max();

void Extend(FieldBox& box, const FieldPoint& p) {
    box.Min = {std::min(box.Min.X, p.X), std::min(box.Min.Y, p.Y), std::min(box.Min.Z, p.Z)};
    box.Max = {std::max(box.Max.X, p.X), std::max(box.Max.Y, p.Y), std::max(box.Max.Z, p.Z)};
}

FieldBox Around(std::initializer_list<FieldPoint> points) {
    FieldBox box{*points.begin(), *points.begin()};
    for (const FieldPoint& p : points) Extend(box, p);
    return box;
}

bool Misses(const FieldBox& a, const FieldBox& b) {
    return a.Max.X < b.Min.X || b.Max.X < a.Min.X || a.Max.Y < b.Min.Y || b.Max.Y < a.Min.Y ||
           a.Max.Z < b.Min.Z || b.Max.Z < a.Min.Z;
}

}  // namespace

std::int32_t FieldGrid::Floor(float f) {
    constexpr float limit = 0x1p31f;
    if (!(f > -limit && f < limit)) return X86::ToI32(f);
    const auto cut = static_cast<std::int32_t>(f);  // without a call of the maths library
    return cut - (f < static_cast<float>(cut));
}

FieldGrid::CellRange FieldGrid::CellsOf(const FieldBox& box) {
    return {Floor(box.Min.X / Cell), Floor(box.Max.X / Cell), Floor(box.Min.Y / Cell),
            Floor(box.Max.Y / Cell)};
}

FieldPoint FieldGrid::Tile::Corner(std::int32_t triangle, int corner) const {
    const float* at = &V[9 * static_cast<std::size_t>(triangle) + 3 * static_cast<std::size_t>(corner)];
    return {at[0], at[1], at[2]};
}

// Counts in 64 bits before it takes any memory: tile data comes from outside.
void FieldGrid::Tile::Index() {
    constexpr std::int64_t mostCells = 1 << 22, mostItems = 1 << 24;
    if (Count() == 0) return;
    auto refuse = [this](const char* why) {
        throw InvalidDataException(fmt::format("field tile {}: {}", Name, why));
    };
    if (!std::ranges::all_of(V, [](float c) { return std::isfinite(c); })) refuse("a corner is not finite");

    Extents.reserve(Ground.size());
    for (std::int32_t t = 0; t < Count(); ++t)
        Extents.push_back(Around({Corner(t, 0), Corner(t, 1), Corner(t, 2)}));

    CellRange all = CellsOf(Extents.front());
    std::int64_t items = 0;
    for (const FieldBox& extent : Extents) {
        const CellRange c = CellsOf(extent);
        all = {std::min(all.X0, c.X0), std::max(all.X1, c.X1), std::min(all.Y0, c.Y0),
               std::max(all.Y1, c.Y1)};
        // Each factor is below 2^33, so a single triangle may exceed 64 bits.
        const double cells = (double{1} + c.X1 - c.X0) * (double{1} + c.Y1 - c.Y0);
        if (cells > mostItems || (items += static_cast<std::int64_t>(cells)) > mostItems)
            refuse("its triangles cover too many cells");
    }
    const std::int64_t width = std::int64_t{1} + all.X1 - all.X0, height = std::int64_t{1} + all.Y1 - all.Y0;
    if (width > mostCells || height > mostCells || width * height > mostCells) refuse("too many cells");

    CX0 = all.X0, CY0 = all.Y0;
    W = static_cast<std::int32_t>(width), H = static_cast<std::int32_t>(height);
    Start.assign(static_cast<std::size_t>(width * height) + 1, 0);
    auto forEachCell = [this](auto f) {
        for (std::int32_t t = 0; t < Count(); ++t) {
            const CellRange c = CellsOf(Extents[static_cast<std::size_t>(t)]);
            for (std::int64_t x = c.X0; x <= c.X1; ++x)  // X1 may be the largest 32-bit number
                for (std::int64_t y = c.Y0; y <= c.Y1; ++y)
                    f(static_cast<std::size_t>(x - CX0) * static_cast<std::size_t>(H) +
                          static_cast<std::size_t>(y - CY0),
                      t);
        }
    };
    forEachCell([this](std::size_t k, std::int32_t) { ++Start[k + 1]; });
    for (std::size_t k = 1; k < Start.size(); ++k) Start[k] += Start[k - 1];
    Items.resize(static_cast<std::size_t>(Start.back()));
    std::vector<std::int32_t> cursor = Start;
    forEachCell([&](std::size_t k, std::int32_t t) { Items[static_cast<std::size_t>(cursor[k]++)] = t; });
}

void FieldGrid::Add(const std::string& name, std::vector<float> v, std::vector<bool> ground) {
    if (Has(name)) return;
    if (v.size() != 9 * ground.size())
        throw IndexException(
            fmt::format("field tile {}: {} triangles have {} coordinates", name, ground.size(), v.size()));
    auto tile = std::make_shared<Tile>();
    tile->Name = name;
    tile->V = std::move(v);
    tile->Ground = std::move(ground);
    tile->Index();

    const std::scoped_lock lock(_lock);
    if (_byName.contains(name)) return;
    const std::int64_t next = std::int64_t{_next} + tile->Count();
    if (next > std::numeric_limits<std::int32_t>::max())
        throw InvalidOperationException(fmt::format("field tile {}: no triangle ids left", name));
    tile->First = _next;
    _byName[name] = tile;
    _byFirst.push_back(std::move(tile));
    _next.store(static_cast<std::int32_t>(next), std::memory_order_release);
}

FieldGrid::TilePointer FieldGrid::Find(const std::string& name) const {
    const std::scoped_lock lock(_lock);
    const auto found = _byName.find(name);
    return found == _byName.end() ? nullptr : found->second;
}

bool FieldGrid::Has(const std::string& name) const { return Find(name) != nullptr; }

void FieldGrid::Activate(const std::string& name) {
    const TilePointer tile = Find(name);
    if (!tile || std::ranges::find(_active, tile) != _active.end()) return;
    _active.push_back(tile);
    Publish();
}

void FieldGrid::Deactivate(const std::string& name) {
    std::erase_if(_active, [&](const TilePointer& tile) { return tile->Name == name; });
    Publish();
}

void FieldGrid::Publish() {
    std::shared_ptr<const TileList> list = std::make_shared<TileList>(_active);
    const std::scoped_lock lock(_lock);
    _published.swap(list);
    _publishedNumber.fetch_add(1, std::memory_order_release);
}

// Takes the lock only when something has changed.
const FieldGrid::TileList& FieldGrid::ActiveNow() {
    if (_activeNumber != _publishedNumber.load(std::memory_order_acquire)) {
        const std::scoped_lock lock(_lock);
        _activeNow = _published;
        _activeNumber = _publishedNumber;
    }
    return *_activeNow;
}

void FieldGrid::SetFrame(const FieldPoint& from, const FieldPoint& to, float yawRadians) {
    _from = from;
    _to = to;
    _cos = static_cast<float>(std::cos(double{yawRadians}));
    _sin = static_cast<float>(std::sin(double{yawRadians}));
    ++_frames;
}

FieldPoint FieldGrid::ToGame(const FieldPoint& p) const {
    const float x = p.X - _from.X, y = p.Y - _from.Y;
    return {_to.X + (x * _cos - y * _sin), _to.Y + (x * _sin + y * _cos), (p.Z - _from.Z) + _to.Z};
}

FieldPoint FieldGrid::ToPhysics(const FieldPoint& g) const {
    const float x = g.X - _to.X, y = g.Y - _to.Y;
    return {_from.X + (x * _cos + y * _sin), _from.Y + (y * _cos - x * _sin), (g.Z - _to.Z) + _from.Z};
}

FieldPoint FieldGrid::DirToGame(const FieldPoint& d) const {
    return {_cos * d.X - _sin * d.Y, _sin * d.X + _cos * d.Y, d.Z};
}

// Column by column; a triangle comes once for each of its cells.
template <class F> void FieldGrid::ForEachItem(const Tile& tile, const CellRange& cells, F f) {
    const std::int32_t x0 = std::max(cells.X0, tile.CX0), x1 = std::min(cells.X1, tile.CX0 + (tile.W - 1));
    const std::int32_t y0 = std::max(cells.Y0, tile.CY0), y1 = std::min(cells.Y1, tile.CY0 + (tile.H - 1));
    if (y0 > y1) return;
    for (std::int64_t x = x0; x <= x1; ++x) {
        // The cells of a column lie together.
        const auto column = static_cast<std::size_t>(x - tile.CX0) * static_cast<std::size_t>(tile.H);
        const auto first = tile.Start[column + static_cast<std::size_t>(y0 - tile.CY0)];
        const auto last = tile.Start[column + static_cast<std::size_t>(y1 - tile.CY0) + 1];
        for (auto i = first; i < last; ++i) f(tile.Items[static_cast<std::size_t>(i)]);
    }
}

// Rounding keeps the order of numbers, so the outermost products give the same bits as the outermost corners.
FieldBox FieldGrid::BoxInGame(const FieldBox& box) const {
    const float x0 = box.Min.X - _from.X, x1 = box.Max.X - _from.X;
    const float y0 = box.Min.Y - _from.Y, y1 = box.Max.Y - _from.Y;
    const auto [lowXCos, highXCos] = std::minmax({x0 * _cos, x1 * _cos});
    const auto [lowXSin, highXSin] = std::minmax({x0 * _sin, x1 * _sin});
    const auto [lowYCos, highYCos] = std::minmax({y0 * _cos, y1 * _cos});
    const auto [lowYSin, highYSin] = std::minmax({y0 * _sin, y1 * _sin});
    const float bottom = (box.Min.Z - _from.Z) + _to.Z;
    return {{_to.X + (lowXCos - highYSin), _to.Y + (lowXSin + lowYCos), bottom},
            {_to.X + (highXCos - lowYSin), _to.Y + (highXSin + highYCos), (box.Max.Z - box.Min.Z) + bottom}};
}

void FieldGrid::Overlap(const FieldBox& box, std::vector<std::int32_t>& ids) {
    const FieldBox game = BoxInGame(box);
    const auto known = static_cast<std::size_t>(TriangleCount());
    if (_seen.size() < known) _seen.resize(std::max(known, 2 * _seen.size()));
    if (++_stamp == std::numeric_limits<std::int32_t>::max()) {
        std::ranges::fill(_seen, 0);
        _stamp = 1;
    }
    const CellRange cells = CellsOf(game);
    for (const TilePointer& tile : ActiveNow())
        ForEachItem(*tile, cells, [&](std::int32_t t) {
            const std::int32_t id = tile->First + t;
            const auto i = static_cast<std::size_t>(id);
            if (i >= _seen.size() || _seen[i] == _stamp) return;
            _seen[i] = _stamp;
            if (!Misses(tile->Extents[static_cast<std::size_t>(t)], game)) ids.push_back(id);
        });
}

FieldGrid::TilePointer FieldGrid::Owner(std::int32_t id) {
    for (const TilePointer& tile : ActiveNow())
        if (tile->First <= id && id < tile->First + tile->Count()) return tile;
    const std::scoped_lock lock(_lock);
    const auto after = std::ranges::upper_bound(_byFirst, id, {}, &Tile::First);
    // Tiles without triangles share their first id with the next one.
    for (auto at = after; at != _byFirst.begin();)
        if (const TilePointer& tile = *--at; tile->Count())
            return id < tile->First + tile->Count() ? tile : nullptr;
    return nullptr;
}

FieldTriangle FieldGrid::Triangle(std::int32_t id) {
    const TilePointer tile = id < 0 ? nullptr : Owner(id);
    if (!tile) throw IndexException(fmt::format("field triangle {}", id));
    const std::int32_t t = id - tile->First;
    return {ToPhysics(tile->Corner(t, 0)), ToPhysics(tile->Corner(t, 1)), ToPhysics(tile->Corner(t, 2)),
            tile->Ground[static_cast<std::size_t>(t)]};
}

namespace {

// A polygon in the box's own coordinates: to the side, forward, up.
class ClipPolygon {
  public:
    ClipPolygon(std::initializer_list<FieldPoint> points) { std::ranges::copy(points, _points); }

    // Keeps what lies on the side of `bound` that `sign` says.
    void Clip(float FieldPoint::*axis, float bound, float sign) {
        FieldPoint kept[Most];
        int count = 0;
        auto isInside = [&](const FieldPoint& p) { return sign * (p.*axis) <= sign * bound; };
        for (int i = 0; i < _count; ++i) {
            const FieldPoint &p = _points[i], &next = _points[(i + 1) % _count];
            if (isInside(p) && count < Most) kept[count++] = p;
            if (isInside(p) == isInside(next) || count == Most) continue;
            const float t = (bound - p.*axis) / (next.*axis - p.*axis);
            kept[count++] = {p.X + t * (next.X - p.X), p.Y + t * (next.Y - p.Y), p.Z + t * (next.Z - p.Z)};
        }
        _count = count;
        std::copy_n(kept, count, _points);
    }

    float LeastForward() const {
        float least = Farthest;
        for (int i = 0; i < _count; ++i) least = std::min(least, _points[i].Y);
        return least;
    }

  private:
    static constexpr int Most = 12;
    FieldPoint _points[Most];
    int _count = 3;
};

float Dot(const FieldPoint& a, const FieldPoint& b) { return a.X * b.X + a.Y * b.Y + a.Z * b.Z; }

}  // namespace

float FieldGrid::BoxQuery(const FieldPoint& o, const FieldPoint& direction, float halfW, float halfH,
                          float len, bool skipGround) {
    constexpr float shortest = 1e-6f;
    const float length = std::sqrt(Dot(direction, direction));
    if (!(length >= shortest) || !(len > 0)) return Farthest;
    const FieldPoint f{direction.X / length, direction.Y / length, direction.Z / length};
    const float flat = std::sqrt(f.Y * f.Y + f.X * f.X);
    const FieldPoint s = flat < shortest ? FieldPoint{1, 0, 0} : FieldPoint{f.Y / flat, -f.X / flat, 0};
    const FieldPoint u{f.Z * s.Y - f.Y * 0, f.X * 0 - f.Z * s.X, f.Y * s.X - f.X * s.Y};

    FieldBox swept{{Farthest, Farthest, Farthest}, {-Farthest, -Farthest, -Farthest}};
    for (int i = 0; i < 8; ++i) {
        const float e = i < 4 ? -halfH : halfH, l = i & 2 ? len : 0, w = i & 1 ? halfW : -halfW;
        Extend(swept, {u.X * e + (f.X * l + (s.X * w + o.X)), u.Y * e + (f.Y * l + (s.Y * w + o.Y)),
                       u.Z * e + (f.Z * l + (w * 0 + o.Z))});
    }
    auto inBox = [&](const FieldPoint& p) {
        const FieldPoint r{p.X - o.X, p.Y - o.Y, p.Z - o.Z};
        return FieldPoint{Dot(s, r), Dot(f, r), Dot(u, r)};
    };

    float nearest = Farthest;
    const CellRange cells = CellsOf(swept);
    for (const TilePointer& tile : ActiveNow())
        ForEachItem(*tile, cells, [&](std::int32_t t) {
            const auto n = static_cast<std::size_t>(t);
            if ((skipGround && tile->Ground[n]) || Misses(tile->Extents[n], swept)) return;
            ClipPolygon polygon{inBox(tile->Corner(t, 0)), inBox(tile->Corner(t, 1)),
                                inBox(tile->Corner(t, 2))};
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

#include "world/roads/RoadNetwork.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>
#include <unordered_map>

#include "base/Errors.h"
#include "base/Files.h"
#include "formats/ObjectStream.h"

namespace Velmora::World {

using Platform::Vec3;

namespace {

using Points = std::vector<Vec3>;

// Whatever a file holds, there is a cell for it, with others around it.
int ToInt(float value) {
    constexpr float farthest = 2e9f;
    return static_cast<int>(value >= farthest ? farthest : value > -farthest ? value : -farthest);
}
// Without the points that the line already ends in.
void Append(Points& line, const Points& points) {
    constexpr float same = 0.0001f;
    for (const Vec3& point : points)
        if (line.empty() || Dot(point - line.back(), point - line.back()) > same) line.push_back(point);
}

RoadNetwork::Lane MakeLane(int id, Points points) {
    RoadNetwork::Lane lane;
    lane.Id = id;
    for (std::size_t i = 0; i < points.size(); ++i)
        lane.Dist.push_back(i == 0 ? 0 : lane.Dist.back() + Length(points[i] - points[i - 1]));
    if (!points.empty()) lane.Length = lane.Dist.back();
    lane.Points = std::move(points);
    return lane;
}

// The place of the last value that is not above d; 0 before the first.
std::size_t PlaceOf(const std::vector<float>& values, float d) {
    const auto above = std::ranges::upper_bound(values, d) - values.begin();
    return static_cast<std::size_t>(std::max<std::ptrdiff_t>(above - 1, 0));
}

// ---- The file: objects that name one another by their keys

class TrafficReader : private ObjectStream {
  public:
    explicit TrafficReader(std::span<const std::uint8_t> bytes) : ObjectStream(bytes, Keys::Of32Bits) {}

    struct Way {
        std::uint32_t Key;
        RoadNetwork::Lane Info;            // what the file says of it
        std::vector<std::uint32_t> Lanes;  // keys
    };
    struct Road {
        int Id;
        float Capacity;
        std::vector<std::uint32_t> Ways;  // keys
    };
    std::vector<RoadNetwork::Lane> Lanes;
    std::map<std::uint32_t, int> LaneByKey;
    std::vector<Way> Ways;
    std::vector<Road> Roads;

    void Read() {
        if (U16() != newTag || U32() != ClassId("TrafficData"))
            throw InvalidDataException("trafficdata: not a TrafficData file");
        Skip(4);
        Str();
        Skip(2);
        for (int section = 0; section < 6; ++section)
            for (std::uint32_t count = U32(); count > 0; --count) {
                Skip(4);
                Object();
            }
    }

  private:
    static constexpr std::uint16_t newTag = 0x47AA, backTag = 0x47BB;
    static constexpr std::uint32_t wayClass = ClassId("TeDriveWay"), roadClass = 0x18D90439;

    struct Record {
        bool IsNew;  // its body follows
        std::uint32_t Class, Key;
        std::size_t Start;
    };
    Record ReadRecord() {
        const std::size_t start = Position();
        const std::uint16_t tag = U16();
        if (tag != newTag && tag != backTag)
            throw InvalidDataException(
                fmt::format("trafficdata: bad object marker {:04x} at {:x}", tag, start));
        const std::uint32_t classId = tag == newTag ? U32() : 0;
        return {tag == newTag, classId, U32(), start};
    }

    Points Object() { return Body(ReadRecord()); }

    // Gives the points of a line or curve.
    Points Body(const Record& record) {
        if (!record.IsNew) return {};
        const Level level(*this);
        switch (record.Class) {
            case ClassId("TeNode"): Skip(4 + 12); return {};
            case ClassId("TeLine"): {
                Skip(4);
                const Vec3 a = V3();
                return {a, V3()};
            }
            case ClassId("TeCurveLine"): return Curve();
            case ClassId("TeSpline"): Spline(); return {};
            case ClassId("TeLane"): ReadLane(record.Key); return {};
            case wayClass: ReadWays(record.Key); return {};
            case roadClass: ReadRoad(); return {};
            default:
                throw InvalidDataException(
                    fmt::format("trafficdata: unknown class {:08x} at {:x}", record.Class, record.Start));
        }
    }

    Points Curve() {
        Skip(4);
        const Vec3 a = V3(), b = V3();
        Skip(12);
        Points points{a};
        for (int i = 0; i < 15; ++i) {
            points.push_back(V3());
            Skip(4);
        }
        points.push_back(b);
        return points;
    }

    Points Spline() {
        Points line;
        for (std::uint32_t count = U32(); count > 0; --count) {
            Append(line, Object());
            Skip(4);
            if (U8()) Object();
        }
        Skip(4 + 12 + 12);
        return line;
    }

    int Int() { return I32(); }

    void ReadLane(std::uint32_t key) {
        RoadNetwork::Lane lane = MakeLane(static_cast<int>(key), Spline());
        lane.LaneId = Int();
        lane.FromNode = Int();
        lane.ToNode = Int();
        Skip(3 * 4);
        lane.SignalFree = U8() != 0;
        for (std::uint32_t count = U32(); count > 0; --count) lane.GreenPhases.push_back(Int());
        LaneByKey[key] = static_cast<int>(Lanes.size());
        Lanes.push_back(std::move(lane));
    }

    // Ways hang one inside the other through a whole town, deeper than a thread's stack may be.
    void ReadWays(std::uint32_t key) {
        struct Open {
            Way Read;
            std::uint32_t Lanes;
            int Others = 2;  // which may be there
        };
        std::vector<Open> open;
        const auto begin = [&](std::uint32_t of) {
            Way way{of, {}, {}};
            Spline();
            way.Info.WayId = Int();
            open.push_back({std::move(way), U32()});
        };
        begin(key);
        while (!open.empty()) {
            Open& way = open.back();
            if (way.Lanes == 0 && way.Others == 0) {
                Finish(way.Read);
                open.pop_back();
                continue;
            }
            const bool isLane = way.Lanes > 0;
            if (isLane)
                --way.Lanes;
            else if (--way.Others; !U8())
                continue;
            const Record inner = ReadRecord();
            if (isLane) way.Read.Lanes.push_back(inner.Key);
            if (inner.IsNew && inner.Class == wayClass)
                begin(inner.Key);
            else
                Body(inner);
        }
    }

    void Finish(Way& way) {
        Skip(4);
        way.Info.SpeedLimit = F32();
        Skip(2 * 4);
        way.Info.SpawnHere = U8() != 0;
        way.Info.Flag61 = U8() != 0;
        way.Info.NoSpawn = U8() != 0;
        auto& models = way.Info.Models;
        for (int list = 0; list < 2; ++list)
            for (int count = U16(); count > 0; --count)
                if (const std::uint16_t model = U16(); std::ranges::find(models, model) == models.end())
                    models.push_back(model);
        Ways.push_back(std::move(way));
    }

    void ReadRoad() {
        Road road{Int(), 0, {}};
        for (std::uint32_t count = U32(); count > 0; --count) {
            const Record way = ReadRecord();
            road.Ways.push_back(way.Key);
            Body(way);
        }
        Skip(2 * 12);
        road.Capacity = F32();
        Skip(4);
        Roads.push_back(std::move(road));
    }
};

}  // namespace

// ---- Lanes

std::pair<Vec3, Vec3> RoadNetwork::Lane::At(float d) const {
    constexpr Vec3 ahead{1, 0, 0};
    if (Points.size() < 2) return {Points.empty() ? Vec3{} : Points[0], ahead};
    d = std::clamp(d, 0.0f, Length);
    const std::size_t at = std::min(PlaceOf(Dist, d), Points.size() - 2);
    const float span = Dist[at + 1] - Dist[at];
    const Vec3 way = Points[at + 1] - Points[at];
    const float part = span > 0.0001f ? (d - Dist[at]) / span : 0;
    return {Points[at] + way * part, Dot(way, way) > 1e-8f ? Normalised(way) : ahead};
}

int RoadNetwork::Lane::SegAt(float d) const { return static_cast<int>(PlaceOf(SegStart, d)); }

// ---- The network

RoadNetwork RoadNetwork::Load(const std::string& path) { return RoadNetwork(Files::ReadAll(path)); }

RoadNetwork::RoadNetwork(std::span<const std::uint8_t> bytes) {
    TrafficReader file(bytes);
    file.Read();
    Lanes = std::move(file.Lanes);

    // A few bytes name a lane of any length, so that a damaged file could ask for more points than there is
    // memory.
    constexpr std::size_t most = 20'000'000;
    std::size_t named = 0;
    for (const auto& way : file.Ways)
        for (const std::uint32_t key : way.Lanes)
            if (const auto lane = file.LaneByKey.find(key); lane != file.LaneByKey.end())
                named += Lanes[static_cast<std::size_t>(lane->second)].Points.size();
    if (named > most) throw InvalidDataException("trafficdata: longer ways than can be");

    // A later way of the same id gives both what the file says of them.
    std::map<int, const TrafficReader::Way*> byId;
    for (const auto& way : file.Ways) byId[way.Info.WayId] = &way;
    std::map<std::uint32_t, int> wayByKey;
    for (const auto& listed : file.Ways) {
        const int id = listed.Info.WayId;
        Points points;
        int from = -1, to = -1;
        float length = 0;
        std::vector<float> starts;
        std::vector<int> members;
        for (const std::uint32_t key : listed.Lanes) {
            const auto found = file.LaneByKey.find(key);
            if (found == file.LaneByKey.end()) continue;
            Lane& lane = Lanes[static_cast<std::size_t>(found->second)];
            if (from < 0) from = lane.FromNode;
            to = lane.ToNode;
            starts.push_back(length);
            members.push_back(found->second);
            if (lane.WayId < 0) lane.WayId = id;
            Append(points, lane.Points);
            length += lane.Length;
        }
        const Lane& info = byId[id]->Info;
        Lane way = MakeLane(id, std::move(points));
        way.FromNode = from;
        way.ToNode = to;
        way.WayId = id;
        way.SegStart = std::move(starts);
        way.SegLane = std::move(members);
        way.SpeedLimit = info.SpeedLimit;
        way.SpawnHere = info.SpawnHere;
        way.Flag61 = info.Flag61;
        way.NoSpawn = info.NoSpawn;
        way.Models = info.Models;
        wayByKey[byId[id]->Key] = static_cast<int>(Ways.size());
        Ways.push_back(std::move(way));
    }

    for (const auto& listed : file.Roads) {
        Road road{listed.Id, listed.Capacity, {}};
        for (const std::uint32_t key : listed.Ways)
            if (const auto way = wayByKey.find(key); way != wayByKey.end()) {
                road.Ways.push_back(way->second);
                Ways[static_cast<std::size_t>(way->second)].Road = static_cast<int>(Roads.size());
            }
        Roads.push_back(std::move(road));
    }
    Index(Lanes, _grid);
    Index(Ways, _wayGrid);
    LinkWaysByNodes();
}

void RoadNetwork::Index(std::vector<Lane>& items, Grid& grid) {
    constexpr float touching = 1.5f;
    // By the nearest whole place, or one beside it.
    const auto startKey = [](const Vec3& point, int dx = 0, int dy = 0) {
        const auto part = [](float value, int beside) {
            return static_cast<std::uint32_t>(ToInt(std::nearbyint(value)) + beside);
        };
        return std::uint64_t{part(point.X, dx)} << 32 | part(point.Y, dy);
    };
    std::unordered_map<std::uint64_t, std::vector<int>> starts;
    for (std::size_t i = 0; i < items.size(); ++i) {
        const Points& line = items[i].Points;
        if (line.size() < 2) continue;
        const int item = static_cast<int>(i);
        for (const Vec3& point : line) {
            auto& cell = grid[{ToInt(std::floor(point.X / Cell)), ToInt(std::floor(point.Y / Cell))}];
            if (cell.empty() || cell.back() != item) cell.push_back(item);
        }
        starts[startKey(line[0])].push_back(item);
    }
    // Whoever begins where a line ends follows it.
    for (std::size_t i = 0; i < items.size(); ++i) {
        if (items[i].Points.size() < 2) continue;
        const Vec3& end = items[i].Points.back();
        for (int dx = -1; dx <= 1; ++dx)
            for (int dy = -1; dy <= 1; ++dy) {
                const auto near = starts.find(startKey(end, dx, dy));
                if (near == starts.end()) continue;
                for (const int next : near->second)
                    if (static_cast<std::size_t>(next) != i &&
                        Length(items[static_cast<std::size_t>(next)].Points[0] - end) < touching)
                        items[i].Next.push_back(next);
            }
    }
}

void RoadNetwork::LinkWaysByNodes() {
    std::map<int, std::vector<int>> byStart;
    for (std::size_t i = 0; i < Ways.size(); ++i)
        if (Ways[i].FromNode >= 0) byStart[Ways[i].FromNode].push_back(static_cast<int>(i));
    for (Lane& way : Ways) {
        const auto next = way.ToNode >= 0 ? byStart.find(way.ToNode) : byStart.end();
        way.Next = next == byStart.end() ? std::vector<int>{} : next->second;
    }
}

std::vector<const RoadNetwork::Lane*> RoadNetwork::Near(const std::vector<Lane>& items, const Grid& grid,
                                                        const Vec3& position, float radius) {
    const std::int64_t r = ToInt(std::ceil(radius / Cell));
    const auto reach = [r](float at) {
        const std::int64_t cell = ToInt(std::floor(at / Cell));
        constexpr std::int64_t last = std::numeric_limits<int>::max();
        return std::pair(static_cast<int>(std::max(cell - r, -last)),
                         static_cast<int>(std::min(cell + r, last)));
    };
    const auto [left, right] = reach(position.X);
    const auto [bottom, top] = reach(position.Y);
    std::vector<const Lane*> found;
    std::vector<bool> isFound(items.size());
    // From filled cell to filled cell, however large the square is.
    for (auto cell = grid.lower_bound({left, bottom}); cell != grid.end() && cell->first.first <= right;) {
        const auto [x, y] = cell->first;
        if (y < bottom || y > top) {
            if (y > top && x == right) break;
            cell = grid.lower_bound({y < bottom ? x : x + 1, bottom});
            continue;
        }
        for (const int item : cell->second) {
            const auto at = static_cast<std::size_t>(item);
            if (!isFound[at]) found.push_back(&items[at]);
            isFound[at] = true;
        }
        ++cell;
    }
    return found;
}

}  // namespace Velmora::World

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

// Converts to an integer. Limits the value to 2 billion, so that adding a small number cannot overflow: files
// may contain any number, even NaN, which becomes the lower limit.
int ToInt(float value) {
    constexpr float largest = 2e9f;
    if (value >= largest) return static_cast<int>(largest);
    return static_cast<int>(value > -largest ? value : -largest);
}

// Appends points to a line, except those that are at the same position as the point before them.
void Append(Points& line, const Points& points) {
    constexpr float smallestSquaredDistance = 0.0001f;
    for (const Vec3& point : points)
        if (line.empty() || Dot(point - line.back(), point - line.back()) > smallestSquaredDistance)
            line.push_back(point);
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

// Returns the index of the last value that is not above the limit, or 0 if all are above it. The values are
// sorted.
std::size_t LastIndexUpTo(const std::vector<float>& values, float limit) {
    const auto above = std::ranges::upper_bound(values, limit) - values.begin();
    return static_cast<std::size_t>(std::max<std::ptrdiff_t>(above - 1, 0));
}

// ---- The file

// Reads the objects of a road file. Each object has a key. Where an object contains another one, the file has
// either the whole object or, if it has been there before, only its key.
class TrafficReader : private ObjectStream {
  public:
    explicit TrafficReader(std::span<const std::uint8_t> bytes) : ObjectStream(bytes, Keys::Of32Bits) {}

    struct Way {
        std::uint32_t Key;
        RoadNetwork::Lane Info;               // only the fields that the file contains: id, speed limit, ...
        std::vector<std::uint32_t> LaneKeys;  // may contain keys of lanes that do not exist
    };
    struct Road {
        int Id;
        float Capacity;
        std::vector<std::uint32_t> WayKeys;
    };
    std::vector<RoadNetwork::Lane> Lanes;
    std::map<std::uint32_t, int> LaneByKey;  // index in Lanes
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
                ReadObject();
            }
    }

  private:
    static constexpr std::uint16_t newTag = 0x47AA;        // begins an object
    static constexpr std::uint16_t referenceTag = 0x47BB;  // begins the key of an earlier object
    static constexpr std::uint32_t wayClass = ClassId("TeDriveWay");
    static constexpr std::uint32_t roadClass = 0x18D90439;

    // The beginning of an object, or a reference to an earlier one.
    struct Header {
        bool IsNew;           // whether the content of the object follows
        std::uint32_t Class;  // 0 for a reference
        std::uint32_t Key;
        std::size_t Start;  // offset in the file, for error texts
    };
    Header ReadHeader() {
        const std::size_t start = Position();
        const std::uint16_t tag = U16();
        if (tag != newTag && tag != referenceTag)
            throw InvalidDataException(
                fmt::format("trafficdata: bad object marker {:04x} at {:x}", tag, start));
        const std::uint32_t classId = tag == newTag ? U32() : 0;
        return {tag == newTag, classId, U32(), start};
    }

    // Reads any object. Adds lanes, ways and roads to the lists above. Returns the points of a line or a
    // curve, and nothing for other objects.
    Points ReadObject() { return ReadContent(ReadHeader()); }

    Points ReadContent(const Header& header) {
        if (!header.IsNew) return {};
        const NestingGuard guard(*this);
        switch (header.Class) {
            case ClassId("TeNode"): Skip(4 + 12); return {};
            case ClassId("TeLine"): {
                Skip(4);
                const Vec3 a = V3();
                return {a, V3()};
            }
            case ClassId("TeCurveLine"): return ReadCurve();
            case ClassId("TeSpline"): ReadSpline(); return {};
            case ClassId("TeLane"): ReadLane(header.Key); return {};
            case wayClass: ReadWays(header.Key); return {};
            case roadClass: ReadRoad(); return {};
            default:
                throw InvalidDataException(
                    fmt::format("trafficdata: unknown class {:08x} at {:x}", header.Class, header.Start));
        }
    }

    Points ReadCurve() {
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

    // Reads a chain of lines and curves, and returns their points.
    Points ReadSpline() {
        Points line;
        for (std::uint32_t count = U32(); count > 0; --count) {
            Append(line, ReadObject());
            Skip(4);
            if (U8()) ReadObject();
        }
        Skip(4 + 12 + 12);
        return line;
    }

    void ReadLane(std::uint32_t key) {
        RoadNetwork::Lane lane = MakeLane(static_cast<int>(key), ReadSpline());
        lane.LaneId = I32();
        lane.FromNode = I32();
        lane.ToNode = I32();
        Skip(3 * 4);
        lane.SignalFree = U8() != 0;
        for (std::uint32_t count = U32(); count > 0; --count) lane.GreenPhases.push_back(I32());
        LaneByKey[key] = static_cast<int>(Lanes.size());
        Lanes.push_back(std::move(lane));
    }

    // Reads a way and all ways inside it. A way can contain another one, which contains the next one, and so
    // on through a whole town. A recursive function would need a larger stack than threads have, so this one
    // keeps a list.
    void ReadWays(std::uint32_t key) {
        struct UnfinishedWay {
            Way Data;
            std::uint32_t LanesLeft;      // objects that still follow: first the lanes of the way,
            int OptionalObjectsLeft = 2;  // then these, each after a byte that says whether it exists
        };
        std::vector<UnfinishedWay> unfinished;
        const auto begin = [&](std::uint32_t wayKey) {
            Way way{wayKey, {}, {}};
            ReadSpline();
            way.Info.WayId = I32();
            unfinished.push_back({std::move(way), U32()});
        };
        begin(key);
        while (!unfinished.empty()) {
            UnfinishedWay& way = unfinished.back();
            if (way.LanesLeft == 0 && way.OptionalObjectsLeft == 0) {
                FinishWay(way.Data);
                unfinished.pop_back();
                continue;
            }
            const bool isLane = way.LanesLeft > 0;
            if (isLane) {
                --way.LanesLeft;
            } else {
                --way.OptionalObjectsLeft;
                if (!U8()) continue;
            }
            const Header inner = ReadHeader();
            if (isLane) way.Data.LaneKeys.push_back(inner.Key);
            if (inner.IsNew && inner.Class == wayClass)
                begin(inner.Key);
            else
                ReadContent(inner);
        }
    }

    // Reads the end of a way, and adds it to Ways.
    void FinishWay(Way& way) {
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
        Road road{I32(), 0, {}};
        for (std::uint32_t count = U32(); count > 0; --count) {
            const Header way = ReadHeader();
            road.WayKeys.push_back(way.Key);
            ReadContent(way);
        }
        Skip(2 * 12);
        road.Capacity = F32();
        Skip(4);
        Roads.push_back(std::move(road));
    }
};

}  // namespace

// ---- Lanes

std::pair<Vec3, Vec3> RoadNetwork::Lane::At(float distance) const {
    constexpr Vec3 anyDirection{1, 0, 0};
    if (Points.size() < 2) return {Points.empty() ? Vec3{} : Points[0], anyDirection};
    distance = std::clamp(distance, 0.0f, Length);
    const std::size_t i = std::min(LastIndexUpTo(Dist, distance), Points.size() - 2);
    const float length = Dist[i + 1] - Dist[i];
    const Vec3 segment = Points[i + 1] - Points[i];
    const float part = length > 0.0001f ? (distance - Dist[i]) / length : 0;
    return {Points[i] + segment * part, Dot(segment, segment) > 1e-8f ? Normalised(segment) : anyDirection};
}

int RoadNetwork::Lane::SegAt(float distance) const {
    return static_cast<int>(LastIndexUpTo(SegStart, distance));
}

// ---- The network

RoadNetwork RoadNetwork::Load(const std::string& path) { return RoadNetwork(Files::ReadAll(path)); }

RoadNetwork::RoadNetwork(std::span<const std::uint8_t> bytes) {
    TrafficReader file(bytes);
    file.Read();
    Lanes = std::move(file.Lanes);

    // A way copies the points of its lanes. A small damaged file can name a long lane so often that the
    // memory would not suffice for that.
    constexpr std::size_t mostPoints = 20'000'000;
    std::size_t pointCount = 0;
    for (const auto& way : file.Ways)
        for (const std::uint32_t key : way.LaneKeys)
            if (const auto lane = file.LaneByKey.find(key); lane != file.LaneByKey.end())
                pointCount += Lanes[static_cast<std::size_t>(lane->second)].Points.size();
    if (pointCount > mostPoints) throw InvalidDataException("trafficdata: longer ways than can be");

    // If several ways have the same id, all of them get the speed limit, flags and car models of the last
    // one.
    std::map<int, const TrafficReader::Way*> lastById;
    for (const auto& way : file.Ways) lastById[way.Info.WayId] = &way;
    std::map<std::uint32_t, int> wayByKey;
    for (const auto& wayInFile : file.Ways) {
        const int id = wayInFile.Info.WayId;
        Points points;
        int fromNode = -1, toNode = -1;
        float length = 0;
        std::vector<float> laneStarts;
        std::vector<int> laneIndices;
        for (const std::uint32_t key : wayInFile.LaneKeys) {
            const auto found = file.LaneByKey.find(key);
            if (found == file.LaneByKey.end()) continue;
            Lane& lane = Lanes[static_cast<std::size_t>(found->second)];
            if (fromNode < 0) fromNode = lane.FromNode;
            toNode = lane.ToNode;
            laneStarts.push_back(length);
            laneIndices.push_back(found->second);
            if (lane.WayId < 0) lane.WayId = id;
            Append(points, lane.Points);
            length += lane.Length;
        }
        const Lane& info = lastById[id]->Info;
        Lane way = MakeLane(id, std::move(points));
        way.FromNode = fromNode;
        way.ToNode = toNode;
        way.WayId = id;
        way.SegStart = std::move(laneStarts);
        way.SegLane = std::move(laneIndices);
        way.SpeedLimit = info.SpeedLimit;
        way.SpawnHere = info.SpawnHere;
        way.Flag61 = info.Flag61;
        way.NoSpawn = info.NoSpawn;
        way.Models = info.Models;
        wayByKey[lastById[id]->Key] = static_cast<int>(Ways.size());
        Ways.push_back(std::move(way));
    }

    for (const auto& roadInFile : file.Roads) {
        Road road{roadInFile.Id, roadInFile.Capacity, {}};
        for (const std::uint32_t key : roadInFile.WayKeys)
            if (const auto way = wayByKey.find(key); way != wayByKey.end()) {
                road.Ways.push_back(way->second);
                Ways[static_cast<std::size_t>(way->second)].Road = static_cast<int>(Roads.size());
            }
        Roads.push_back(std::move(road));
    }
    FillGrid(Lanes, _grid);
    FillGrid(Ways, _wayGrid);
    LinkLanesByPosition();
    LinkWaysByNodes();
}

void RoadNetwork::FillGrid(const std::vector<Lane>& lines, Grid& grid) {
    for (std::size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].Points.size() < 2) continue;
        const int index = static_cast<int>(i);
        for (const Vec3& point : lines[i].Points) {
            auto& cell = grid[{ToInt(std::floor(point.X / Cell)), ToInt(std::floor(point.Y / Cell))}];
            if (cell.empty() || cell.back() != index) cell.push_back(index);
        }
    }
}

void RoadNetwork::LinkLanesByPosition() {
    constexpr float farthest = 1.5f;
    // Lanes are found by the position of their start, rounded to whole metres. Since this can differ from the
    // rounded end of the lane before, the search includes the neighbouring positions (dx, dy).
    const auto roundedPosition = [](const Vec3& point, int dx = 0, int dy = 0) {
        const auto rounded = [](float value, int offset) {
            return static_cast<std::uint32_t>(ToInt(std::nearbyint(value)) + offset);
        };
        return std::uint64_t{rounded(point.X, dx)} << 32 | rounded(point.Y, dy);
    };
    std::unordered_map<std::uint64_t, std::vector<int>> lanesByStart;
    for (std::size_t i = 0; i < Lanes.size(); ++i)
        if (Lanes[i].Points.size() >= 2)
            lanesByStart[roundedPosition(Lanes[i].Points[0])].push_back(static_cast<int>(i));
    for (std::size_t i = 0; i < Lanes.size(); ++i) {
        if (Lanes[i].Points.size() < 2) continue;
        const Vec3& end = Lanes[i].Points.back();
        for (int dx = -1; dx <= 1; ++dx)
            for (int dy = -1; dy <= 1; ++dy) {
                const auto near = lanesByStart.find(roundedPosition(end, dx, dy));
                if (near == lanesByStart.end()) continue;
                for (const int next : near->second)
                    if (static_cast<std::size_t>(next) != i &&
                        Length(Lanes[static_cast<std::size_t>(next)].Points[0] - end) < farthest)
                        Lanes[i].Next.push_back(next);
            }
    }
}

void RoadNetwork::LinkWaysByNodes() {
    std::map<int, std::vector<int>> waysByStart;
    for (std::size_t i = 0; i < Ways.size(); ++i)
        if (Ways[i].FromNode >= 0) waysByStart[Ways[i].FromNode].push_back(static_cast<int>(i));
    for (Lane& way : Ways) {
        const auto next = way.ToNode >= 0 ? waysByStart.find(way.ToNode) : waysByStart.end();
        if (next != waysByStart.end()) way.Next = next->second;
    }
}

std::vector<const RoadNetwork::Lane*> RoadNetwork::Near(const std::vector<Lane>& lines, const Grid& grid,
                                                        const Vec3& position, float radius) {
    const std::int64_t radiusInCells = ToInt(std::ceil(radius / Cell));
    const auto cellRange = [radiusInCells](float coordinate) {
        const std::int64_t cell = ToInt(std::floor(coordinate / Cell));
        constexpr std::int64_t last = std::numeric_limits<int>::max();
        return std::pair(static_cast<int>(std::max(cell - radiusInCells, -last)),
                         static_cast<int>(std::min(cell + radiusInCells, last)));
    };
    const auto [left, right] = cellRange(position.X);
    const auto [bottom, top] = cellRange(position.Y);
    std::vector<const Lane*> found;
    std::vector<bool> isFound(lines.size());
    // Visit only cells that contain something, because the radius can be very large. The grid is sorted by x,
    // then by y.
    for (auto cell = grid.lower_bound({left, bottom}); cell != grid.end() && cell->first.first <= right;) {
        const auto [x, y] = cell->first;
        if (y < bottom || y > top) {
            if (y > top && x == right) break;
            cell = grid.lower_bound({y < bottom ? x : x + 1, bottom});
            continue;
        }
        for (const int index : cell->second) {
            const auto i = static_cast<std::size_t>(index);
            if (!isFound[i]) found.push_back(&lines[i]);
            isFound[i] = true;
        }
        ++cell;
    }
    return found;
}

}  // namespace Velmora::World

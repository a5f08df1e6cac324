// Tests the road network of the traffic, and the zones for players of low levels.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Numbers.h"
#include "data/GameData.h"
#include "standins/files/RoadWriter.h"
#include "standins/files/TempFolder.h"
#include "tests/support/Recorded.h"
#include "world/roads/LevelZones.h"
#include "world/roads/RoadNetwork.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::RoadWriter;

// ---- Roads

// Returns a file with two lanes, a way that consists of both, an empty way, and a road with both ways.
ByteBuffer Roads() {
    RoadWriter w;
    w(2u);
    w.Lane(11, 1, 2, {{0, 0, 0}, {100, 0, 0}, {150, 0, 0}});
    w.Lane(12, 2, 1, {{150, 0, 0}, {150, 250, 0}});
    w(2u);
    w.Way(21, 70, {11, 99, 12});  // the lane 99 does not exist
    w.Way(22, 71, {});
    w(1u)(0u);
    w.New(0x18D90439, 31);
    w(80, 2u);
    w.Reference(22);
    w.Reference(21);
    w.Zeros(24)(2.5f, 0.0f);
    w.Zeros(3 * 4);  // the empty sections
    return w.Bytes;
}

TEST(RoadNetwork, JoinsLanesToWaysAndRoads) {
    const RoadNetwork network(Roads());
    ASSERT_EQ(network.Lanes.size(), 2u);
    const auto &first = network.Lanes[0], &second = network.Lanes[1];
    EXPECT_EQ(first.Next, std::vector<int>{1});  // it ends where the second one begins
    EXPECT_EQ(second.Next, std::vector<int>{});
    EXPECT_EQ(first.WayId, 70);
    EXPECT_FALSE(first.SignalFree);
    EXPECT_EQ(first.GreenPhases, (std::vector<int>{3, 4}));
    const auto& way = network.Ways[0];
    EXPECT_EQ(way.Points.size(), 4u);
    EXPECT_EQ(way.Length, 400);
    EXPECT_EQ(way.Next, std::vector<int>{0});  // it ends at the node where it begins
    EXPECT_EQ(way.Models, (std::vector<std::uint16_t>{5, 6}));
    EXPECT_EQ(way.SpeedLimit, 60);
    EXPECT_EQ(way.SegAt(149), 0);
    EXPECT_EQ(way.SegAt(150), 1);
    EXPECT_EQ(way.At(200), std::pair(Vec3(150, 50, 0), Vec3(0, 1, 0)));
    EXPECT_EQ(way.At(-5).first, Vec3());
    EXPECT_EQ(way.At(1e9f).first, Vec3(150, 250, 0));
    EXPECT_TRUE(network.Ways[1].Points.empty());
    EXPECT_EQ(std::pair(network.Ways[1].FromNode, network.Ways[1].ToNode), std::pair(-1, -1));
    EXPECT_EQ(network.Ways[1].At(5), std::pair(Vec3(), Vec3(1, 0, 0)));
    EXPECT_EQ(network.Roads[0].Ways, (std::vector<int>{1, 0}));
    EXPECT_EQ(way.Road, 0);
    EXPECT_EQ(network.LanesNear({50, 50, 0}, 0), std::vector<const RoadNetwork::Lane*>{&first});
    EXPECT_EQ(network.LanesNear({50, 50, 0}, 150).size(), 2u);
    EXPECT_EQ(network.LanesNear({50, 50, 0}, 1e12f).size(), 2u);
}

// A crossroads with a traffic light. One lane comes from the west, and three leave: a bend to the north, a
// straight lane to the east, and one that begins 1.6 m away, so that cars cannot drive onto it. Two further
// lanes are not part of any way: one consists of a single point, and one is far away.
ByteBuffer Crossroads() {
    RoadWriter w;
    const auto point = [&w](const Vec3& p) { w(p.X, p.Y, p.Z); };
    w(6u);
    w.Lane(11, 0, 2, {{-120, 0, 0}, {-60, 0, 1}, {0, 0, 0}});
    w.Lane(12, 2, 0, {{0.75f, -0.75f, 0}, {120, 0, 0}});
    w.Lane(15, 6, 7, {{0, 0, 0}, {0, 0, 0}});
    w.Lane(16, 8, 9, {{10, 550, 0}, {20, 550, 0}});
    w(0u);
    w.New("TeLane", 14);
    w(1u);
    w.New("TeCurveLine", 1);
    w(0.0f);
    point({-0.75f, 0.75f, 0});
    point({32, 32, 0});
    point({});
    for (int i = 1; i <= 15; ++i) {
        const float part = static_cast<float>(i) / 16;
        point({32 * part * part, 32 * part, 0});
        w(0.0f);
    }
    w(0.0f, std::uint8_t{1});  // another object follows, which is not used
    w.New("TeNode", 2);
    w(0u);
    point({});
    w.Zeros(28)(9, 4, 2).Zeros(12)(std::uint8_t{1}, 0u);
    w(0u);
    w.New("TeSpline", 3);
    w(0u).Zeros(28);

    const auto endWay = [&w](int speedLimit, int flag) {
        w(std::uint8_t{0}, 0u, static_cast<float>(speedLimit), 0u, 0u);
        for (int i = 0; i < 3; ++i) w(std::uint8_t{i == flag});
        w(std::uint16_t{1}, static_cast<std::uint16_t>(speedLimit), std::uint16_t{1}, std::uint16_t{7});
    };
    w(2u, 0u);
    w.BeginWay(21, 0, {11, 14});
    w(std::uint8_t{0});
    endWay(50, 0);
    w(0u);
    w.BeginWay(22, 71, {12});
    w(std::uint8_t{0});
    endWay(60, 1);

    w(2u, 0u);
    w.New(0x18D90439, 31);
    w(80, 2u);
    w.Reference(21);
    w.Reference(22);
    w.Zeros(24)(2.5f, 0.0f, 0u);
    // The second road contains its way, and this way contains its first lane. The other lane is part of two
    // ways.
    w.New(0x18D90439, 32);
    w(81, 1u);
    w.BeginWay(23, 72, {13, 14});
    w(std::uint8_t{1});
    w.InnerLane(13, 2, 5, {{1.25f, 1, 0}, {1.25f, -9, 0}});
    endWay(70, 2);
    w.Zeros(24)(3.5f, 0.0f);
    w.Zeros(3 * 4);
    return w.Bytes;
}

std::string Text(const Vec3& v) {
    return fmt::format("{} {} {}", ShortFixed(v.X, 3), ShortFixed(v.Y, 3), ShortFixed(v.Z, 3));
}
std::string Text(const RoadNetwork::Lane& lane) {
    std::string text = fmt::format(
        "id {}, lane id {}, way {}, road {}, nodes {} to {}, {} m long, leads to {}\n", lane.Id, lane.LaneId,
        lane.WayId, lane.Road, lane.FromNode, lane.ToNode, ShortFixed(lane.Length, 3), lane.Next);
    const bool isWay = !lane.SegLane.empty();
    if (isWay)
        text += fmt::format("  lanes {}, which start at {}\n  speed limit {}, cars {}{}{}{}\n", lane.SegLane,
                            lane.SegStart, lane.SpeedLimit, lane.Models, lane.SpawnHere ? ", spawn here" : "",
                            lane.Flag61 ? ", flag 61" : "", lane.NoSpawn ? ", no spawn" : "");
    else if (lane.SignalFree)
        text += "  without a traffic light\n";
    else
        text += fmt::format("  green in the phases {}\n", lane.GreenPhases);
    for (std::size_t i = 0; i < lane.Points.size(); ++i)
        text += fmt::format("  {} after {} m\n", Text(lane.Points[i]), ShortFixed(lane.Dist[i], 3));
    return text;
}

TEST(RoadNetwork, ConnectsTheLanesOfACrossroads) {
    const RoadNetwork network(Crossroads());
    std::string text;
    for (const auto& lane : network.Lanes) text += "lane: " + Text(lane);
    for (const auto& way : network.Ways) text += "\nway: " + Text(way);
    for (const auto& road : network.Roads)
        text += fmt::format("\nroad: id {}, capacity {}, ways {}\n", road.Id, road.Capacity, road.Ways);
    text += "\non the first way\n";
    for (const float distance : {0.0f, 30.0f, 90.0f, 125.0f, 160.0f}) {
        const auto [position, direction] = network.Ways[0].At(distance);
        text += fmt::format("  after {} m: {}, direction {}, lane {}\n", distance, Text(position),
                            Text(direction), network.Ways[0].SegAt(distance));
    }
    text += "\nlanes and ways near a position\n";
    for (const auto& [position, radius] : {std::pair(Vec3{-150, -50, 0}, 0.0f),
                                           {{50, 50, 0}, 0.0f},
                                           {{50, 50, 0}, 50.0f},
                                           {{250, 150, 0}, 100.0f},
                                           {{250, 250, 0}, 150.0f},
                                           {{-350, -50, 0}, 150.0f}}) {
        text += fmt::format("  {}, within {} m:", Text(position), radius);
        for (const auto* lane : network.LanesNear(position, radius)) text += fmt::format(" {}", lane->Id);
        for (const auto* way : network.WaysNear(position, radius)) text += fmt::format(" {}", way->Id);
        text += "\n";
    }
    EXPECT_TRUE(Testing::IsAsRecorded("world/Crossroads.txt", text, 0.002));
}

// In the file, each way contains the next one. A function that called itself for each of them would use up
// the stack.
TEST(RoadNetwork, ReadsThousandsOfNestedWays) {
    constexpr int count = 20'000;
    RoadWriter w;
    w(1u, 0u);
    for (int i = 0; i < count; ++i) {
        w.BeginWay(100 + static_cast<std::uint32_t>(i), i, {});
        w(std::uint8_t{i + 1 < count});
    }
    for (int i = 0; i < count; ++i) w.EndWay();
    w.Zeros(5 * 4);
    const RoadNetwork network(w.Bytes);
    ASSERT_EQ(network.Ways.size(), std::size_t{count});
    EXPECT_EQ(network.Ways[0].Id, count - 1);
    EXPECT_EQ(network.Ways[0].SpeedLimit, 60);
}

TEST(RoadNetwork, RefusesDamagedFiles) {
    const ByteBuffer roads = Roads();
    for (std::size_t length = 0; length < roads.size(); ++length)
        EXPECT_THROW(RoadNetwork(std::span(roads).first(length)), Exception) << length;
    const auto errorOf = [](const RoadWriter& w) -> std::string {
        try {
            RoadNetwork{w.Bytes};
        } catch (const Exception& error) {
            return error.what();
        }
        return "";
    };
    RoadWriter otherFile, otherTag, otherClass;
    otherFile.Bytes[2] ^= 1;
    otherTag(1u, 0u, std::uint16_t{0x12});
    otherClass(1u, 0u);
    otherClass.New(0xBEEF, 1);
    EXPECT_EQ(errorOf(otherFile), "trafficdata: not a TrafficData file");
    EXPECT_EQ(errorOf(otherTag), "trafficdata: bad object marker 0012 at 18");
    EXPECT_EQ(errorOf(otherClass), "trafficdata: unknown class 0000beef at 18");
    RoadWriter nestedSplines;
    nestedSplines(1u, 0u);
    for (int i = 0; i < 100'000; ++i) {
        nestedSplines.New("TeSpline", 1);
        nestedSplines(1u);
    }
    EXPECT_THROW(RoadNetwork{nestedSplines.Bytes}, InvalidDataException);
    RoadWriter hugeWay;  // contains the same long lane 7000 times
    std::vector<Vec3> line;
    for (int i = 0; i < 3000; ++i) line.push_back({static_cast<float>(i), 0, 0});
    hugeWay(1u);
    hugeWay.Lane(11, 1, 2, line);
    hugeWay(1u);
    hugeWay.Way(21, 70, std::vector<std::uint32_t>(7000, 11));
    hugeWay.Zeros(4 * 4);
    EXPECT_THROW(RoadNetwork{hugeWay.Bytes}, InvalidDataException);
}

// ---- Zones

TEST(LevelZones, KeepsLowLevelsInTheirZoneAndDimsTheRestOfTheMap) {
    MainThread::Claim();
    const Testing::TempFolder folder;
    GameData::SetRoot(folder.Path);
    Files::CreateFolders(folder / "ui/fullmap/kr");
    Files::Replace(folder / "ui/fullmap/kr/fieldlevelsetting.xml", std::string_view(R"(<levels>
        <level limit='30'><vertex x='0' y='0' index='1'/><vertex x='100' y='0' index='2'/><vertex x='0' y='100' index='5'/>
            <triangle index='1 2 5'/><triangle index='1 2 9'/></level>
        <level limit='10'></level></levels>)"));
    EXPECT_TRUE(LevelZones::InsideAllowed("kr", 29, 10, 10));
    EXPECT_FALSE(LevelZones::InsideAllowed("kr", 29, 90, 90));
    EXPECT_EQ(LevelZones::WallLevel("kr", 29, 90, 90), 99);
    EXPECT_TRUE(LevelZones::InsideAllowed("kr", 30, 90, 90));
    EXPECT_TRUE(LevelZones::InsideAllowed("kr", 5, 90, 90));  // the zone for this level has no triangles
    EXPECT_EQ(LevelZones::ShownZone("kr", 50)->Limit, 10);
    EXPECT_EQ(LevelZones::ShownZone("th", 1), nullptr);
    Files::CreateFolders(folder / "ui/fullmap/jp");
    Files::Replace(folder / "ui/fullmap/jp/fieldlevelsetting.xml",
                   std::string_view("<level limit='30'><vertex x='O' y='0' index='1'/></level>"));
    EXPECT_TRUE(LevelZones::InsideAllowed("jp", 1, 0, 0));  // a damaged file counts as missing

    const auto map = Make<Texture2D>(4, 4);
    std::ranges::fill(map->Pixels(), Colour32{100, 200, 50, 255});
    const auto first = SceneObject::Create()->Add<Image>(), second = SceneObject::Create()->Add<Image>(),
               third = SceneObject::Create()->Add<Image>();
    LevelZones::Pump();  // there is nothing to show yet
    for (const auto& image : {first, second}) LevelZones::MaskInto(image, "kr", 20, map, 0, 0, 100);
    EXPECT_FALSE(first->IsEnabled());
    LevelZones::MaskInto(third, "kr", 20, map, 0, 0, 100);
    third->Shown.Texture = Texture2D::White();  // shows something else by now
    for (int i = 0; i < 5000 && !first->IsEnabled(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        LevelZones::Pump();
    }
    EXPECT_TRUE(second->IsEnabled());
    EXPECT_EQ(first->Shown.Texture, second->Shown.Texture);
    EXPECT_EQ(third->Shown.Texture, Asset<Texture>(Texture2D::White()));
    EXPECT_NE(first->Shown.Texture, Asset<Texture>(map));
    const auto dimmed = LevelZones::Mask("kr", 20, map, 0, 0, 100);
    EXPECT_EQ(dimmed, first->Shown.Texture);
    // If its graphics memory is lost, the dimmed map is made again from the original.
    std::ranges::fill(map->Pixels(), Colour32{10, 10, 10, 255});
    const auto again = dimmed->Recreate();
    EXPECT_EQ(again->Level(0, 0).front(), 10);
    EXPECT_EQ(again->Level(0, 0).back(), 255);
    EXPECT_EQ(again->Level(0, 0)[15 * 4], 3);  // the last pixel is outside of the zone

    // Maps that are completely inside of the zone, or whose pixels are not in main memory, stay as they are.
    const auto insideZone = Make<Texture2D>(4, 4);
    EXPECT_EQ(LevelZones::Mask("kr", 20, insideZone, 0, 0, 1), insideZone);
    const auto unreadable = Make<Texture2D>(64, 64);
    unreadable->DropPixels();
    EXPECT_EQ(LevelZones::Mask("kr", 20, unreadable, 0, 0, 100), unreadable);
    // An image that waits for one map can show another one immediately if that is ready.
    const auto unfinished = Make<Texture2D>(4, 4);
    LevelZones::MaskInto(first, "kr", 20, unfinished, 0, 0, 100);
    LevelZones::MaskInto(first, "kr", 20, map, 0, 0, 100);
    EXPECT_TRUE(first->IsEnabled());
    EXPECT_EQ(first->Shown.Texture, dimmed);
    // Areas without zones have ordinary maps.
    LevelZones::MaskInto(first, "th", 20, map, 0, 0, 100);
    EXPECT_EQ(first->Shown.Texture, Asset<Texture>(map));
    EXPECT_EQ(LevelZones::Mask("th", 20, map, 0, 0, 100), map);
    // A game may paint a new map each time the player opens it.
    const int textures = Thing::Count<Texture2D>();
    for (int i = 0; i < 10; ++i) LevelZones::Mask("kr", 20, Make<Texture2D>(4, 4), 0, 0, 100);
    EXPECT_LT(Thing::Count<Texture2D>(), textures + 10);  // each map has a dimmed copy
    EXPECT_EQ(LevelZones::Mask("kr", 20, map, 0, 0, 100), dimmed);
}

// The bright part of the full map is where the player may be.
TEST(LevelZones, ShowsOnTheMapWherePlayersMayBe) {
    MainThread::Claim();
    const Testing::TempFolder folder;
    GameData::SetRoot(folder.Path);
    Files::CreateFolders(folder / "ui/fullmap/us");
    Files::Replace(folder / "ui/fullmap/us/fieldlevelsetting.xml", std::string_view(R"(
        <level limit='10'><vertex x='100' y='200' index='1'/><vertex x='140' y='200' index='2'/>
            <vertex x='100' y='240' index='3'/><triangle index='1 2 3'/></level>
        <level limit='20'><vertex x='110' y='200' index='1'/><vertex x='181' y='200' index='2'/>
            <vertex x='60' y='260' index='3'/><vertex x='150' y='260' index='4'/>
            <triangle index='1 2 3'/><triangle index='2 4 3'/></level>)"));
    constexpr int width = 16, height = 8;
    constexpr float left = 100, bottom = 200, span = 80;
    const auto pictureFor = [&](int level) {
        const auto map = Make<Texture2D>(width, height);
        std::ranges::fill(map->Pixels(), Colour32{100, 100, 100, 255});
        map->Wrap = WrapMode::Clamp;
        map->Filter = FilterMode::Point;
        const auto shown = LevelZones::Mask("us", level, map, left, bottom, span);
        EXPECT_EQ(std::pair(shown->Wrap, shown->Filter), std::pair(map->Wrap, map->Filter));
        EXPECT_GT(shown->UploadCount(), 0);
        const auto dimmed = shown->Recreate();  // with pixels that can be read
        std::string picture = "\n";
        for (int row = height - 1; row >= 0; --row) {
            for (int column = 0; column < width; ++column) {
                const auto pixel = static_cast<std::size_t>(row * width + column) * 4;
                const bool isBright = dimmed->Level(0, 0)[pixel] == 100;
                const float x = left + (static_cast<float>(column) + 0.5f) * span / width;
                const float y = bottom + (static_cast<float>(row) + 0.5f) * span / height;
                EXPECT_EQ(LevelZones::InsideAllowed("us", level, x, y), isBright) << x << ' ' << y;
                picture += isBright ? '#' : '.';
            }
            picture += '\n';
        }
        return picture;
    };
    EXPECT_EQ(pictureFor(9), R"(
................
................
................
................
#...............
###.............
#####...........
#######.........
)");
    EXPECT_EQ(pictureFor(10), R"(
................
................
###########.....
############....
#############...
##############..
###############.
.###############
)");
}

}  // namespace
}  // namespace Velmora::World

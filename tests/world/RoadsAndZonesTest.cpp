// Tests the road network of the traffic, and the zones for players of low levels.
#include <gtest/gtest.h>

#include <thread>

#include "base/Errors.h"
#include "base/Files.h"
#include "data/GameData.h"
#include "standins/files/RoadWriter.h"
#include "standins/files/TempFolder.h"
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
    EXPECT_EQ(network.Roads[0].Ways, (std::vector<int>{1, 0}));
    EXPECT_EQ(way.Road, 0);
    EXPECT_EQ(network.LanesNear({50, 50, 0}, 0), std::vector<const RoadNetwork::Lane*>{&first});
    EXPECT_EQ(network.LanesNear({50, 50, 0}, 150).size(), 2u);
    EXPECT_EQ(network.LanesNear({50, 50, 0}, 1e12f).size(), 2u);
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
    const auto first = SceneObject::Create()->Add<Image>(), second = SceneObject::Create()->Add<Image>();
    for (const auto& image : {first, second}) LevelZones::MaskInto(image, "kr", 20, map, 0, 0, 100);
    EXPECT_FALSE(first->IsEnabled());
    for (int i = 0; i < 5000 && !first->IsEnabled(); ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        LevelZones::Pump();
    }
    EXPECT_TRUE(second->IsEnabled());
    EXPECT_EQ(first->Shown.Texture, second->Shown.Texture);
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
}

}  // namespace
}  // namespace Velmora::World

// Tests how CityStreamer loads, builds and removes the tiles of a city, and what is on the tiles. Each test
// writes the files of the few tiles that it needs. A tile is 512 m wide, and the tile (1000, 1000) starts at
// the origin of game space.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <filesystem>
#include <latch>
#include <memory>
#include <thread>

#include "base/WorkerPool.h"
#include "platform/Frame.h"
#include "platform/assets/Bitmap.h"
#include "platform/drawing/Camera.h"
#include "platform/drawing/Drawing.h"
#include "platform/drawing/MeshRenderer.h"
#include "standins/files/SceneWriter.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"
#include "tests/world/WorldTest.h"
#include "world/city/Breakables.h"
#include "world/city/CityStreamer.h"
#include "world/city/FieldTriangles.h"

namespace Velmora::World {
namespace {

using namespace Platform;
using Testing::InFreshProcess;
using Testing::StreamWriter;

using Names = std::vector<std::string>;

struct Surface {
    std::string_view Texture, LightMap;
    bool IsCutOut = false;
};

// Returns a ".kqf" file. Each surface is a square of 100 x 100 m at the corner of the tile, and consists of
// two triangles.
ByteBuffer Kqf(int column, int row, const std::vector<Surface>& surfaces) {
    StreamWriter w;
    w('K', 'Q', 'F', '1', static_cast<int>(surfaces.size()));
    const float x = static_cast<float>(column - 1000) * 512;
    const float y = static_cast<float>(row - 1000) * 512;
    for (const Surface& surface : surfaces) {
        w.ShortText(surface.Texture).ShortText(surface.LightMap)(std::uint8_t{surface.IsCutOut}, 4);
        for (const Vec2 corner : {Vec2{0, 0}, Vec2{100, 0}, Vec2{100, 100}, Vec2{0, 100}})
            w(x + corner.X, y + corner.Y, 5.0f)(0.0f, 0.0f)(0.0f, 0.0f);
        w(6, 0, 1, 2, 0, 2, 3);
    }
    return w.Bytes;
}

// Returns a ".zvt" file, in which each surface is a triangle.
ByteBuffer Zvt(const std::vector<Surface>& surfaces) {
    StreamWriter w;
    w('Z', 'V', 'T', '2', static_cast<int>(surfaces.size()));
    for (const Surface& surface : surfaces) {
        w.ShortText(surface.Texture)
            .ShortText(surface.LightMap)(std::uint8_t{surface.IsCutOut}, 3, 3, std::uint8_t{2});
        w(0.0f, 0.0f, 0.0f, 10.0f, 0.0f, 10.0f);
        for (const Vec3 corner : {Vec3{0, 0, 0}, Vec3{0, 0, 10}, Vec3{10, 0, 0}})
            w(corner.X, corner.Y, corner.Z, 0.25f, 0.5f, 0.75f, 1.0f);
        w(std::uint16_t{0}, std::uint16_t{1}, std::uint16_t{2});
    }
    return w.Bytes;
}

// A renderer that notes the names of the textures that it copies to graphics memory ahead of time.
class CopiedTextures final : public Drawing {
  public:
    explicit CopiedTextures(std::vector<std::string>& names) : _names(names) {}
    using Drawing::Prepare;
    void Prepare(const Ref<Texture>& texture) override { _names.push_back(texture->Name); }

  private:
    std::vector<std::string>& _names;
};

class CityTest : public WorldTest {
  protected:
    CityTest() {
        // The app keeps this table, so it must be the same for all tests.
        Write("xref/maps.txt",
              "\xEF\xBB\xBF"  // the byte order mark of UTF-8
              "kr city_kr\nth x y\n");
        _city = SceneObject::Create("city")->Add<CityStreamer>();
    }
    ~CityTest() override {
        if (_city) Destroy(_city->Object());
        Frame::Run(0.1);
        Demo::DiskFaults::FailAllButChanges("", 0);  // or the test could not delete its folder
    }
    Ref<SceneObject> Tile(const std::string& name) { return _city->Object()->Child(name); }
    // Writes textures with new names, and returns the names.
    std::vector<std::string> WriteTextures(std::size_t count) {
        std::vector<std::string> names;
        for (std::size_t i = 0; i < count; ++i) {
            names.push_back("stone" + std::to_string(i));
            Write("field/tex/" + names.back() + ".kqt", KqtTexture());
        }
        return names;
    }
    void DamageTexture(const std::string& name) {
        std::filesystem::permissions(_folder / ("field/tex/" + name + ".kqt"), std::filesystem::perms::none);
    }
    // Builds a single tile with a surface for each texture. The textures are loaded in later frames.
    void ShowTileWith(const std::vector<std::string>& textures) {
        std::vector<Surface> surfaces;
        for (const std::string& name : textures) surfaces.push_back({name, ""});
        Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, surfaces));
        _city->Radius = 0;
        _city->SwitchArea("kr", GameData::ToEngine(10, 10, 0));
    }
    // Runs a frame, and then waits until all workers have finished what they were doing.
    static void RunFrameAndWorkers() {
        Frame::Run(0.02);
        const int workers = WorkerPool::Shared().ThreadCount();
        const auto free = std::make_shared<std::latch>(workers + 1);
        for (int i = 0; i < workers; ++i) WorkerPool::Shared().Run([free] { free->arrive_and_wait(); });
        free->arrive_and_wait();
    }
    void RunUntilLoaded() {
        EXPECT_TRUE(Testing::RunUntil([this] { return !_city->Loading(); }, 0.02));
    }

    Ref<CityStreamer> _city;
};

TEST_F(CityTest, LoadsAndRemovesTilesAsTheTargetMoves) {
    Write("field/kr/kr_1000_1000.kqf",
          Kqf(1000, 1000, {{"road", "light"}, {"road", "light"}, {"fence@", "light"}}));
    Write("field/kr/kr_1001_1000.kqf", Kqf(1001, 1000, {{"road", "light"}}));
    Write("field/kr/kr_1003_1000.kqf", Kqf(1003, 1000, {{"wall", ""}}));
    Write("field/kr/kr_1000_1001.walls", StreamWriter()(0).Bytes);
    Write("field/tex/road.png", EncodePng({1, 1, {{9, 9, 9, 255}}}));
    FieldTriangles field;
    std::atomic<int> parsed = 0;
    std::vector<std::string> events;
    _city->TileParsed().Add([&](const std::string& name, const KqfTile* tile) {
        ++parsed;
        field.Prepare(name, tile);
    });
    _city->TileReady.Add([&](const Ref<SceneObject>& root) {
        events.push_back("+" + root->Name);
        field.Activate(root->Name);
    });
    _city->TileRemoved.Add([&](const std::string& name) {
        events.push_back("-" + name);
        field.Deactivate(name);
    });

    _city->SwitchArea("kr", GameData::ToEngine(10, 10, 0));
    std::ranges::sort(events);
    EXPECT_EQ(events, (std::vector<std::string>{"+kr_1000_1000", "+kr_1000_1001", "+kr_1001_1000"}));
    EXPECT_EQ(parsed, 3);
    EXPECT_EQ(field.TriangleCount(), 6);  // cars can drive through the fence
    const auto centre = Tile("kr_1000_1000");
    const auto shown = centre->GetAll<MeshRenderer>();
    ASSERT_EQ(shown.size(), 3u);
    EXPECT_EQ(shown[0]->MainMaterial(), shown[1]->MainMaterial());
    EXPECT_EQ(shown[0]->MainMaterial(), Tile("kr_1001_1000")->GetAll<MeshRenderer>()[0]->MainMaterial());
    EXPECT_EQ(centre->GetAll<MeshCollider>().size(), 2u);
    RunUntilLoaded();
    EXPECT_EQ(shown[0]->MainMaterial()->MainTexture()->Width(), 1);
    // One of the three textures has been loaded. The files of the light map and of the fence are missing.
    EXPECT_EQ(_city->Held(), "2/3");

    // Move two tiles ahead: the tiles behind are removed in the same frame, and those ahead appear in
    // later ones.
    events.clear();
    const auto car = SceneObject::Create("car");
    car->SetPosition(GameData::ToEngine(1030, 10, 0));
    _city->Target = car;
    Frame::Run(0.02);
    EXPECT_EQ(events, (std::vector<std::string>{"-kr_1000_1000", "-kr_1000_1001"}));
    RunUntilLoaded();
    EXPECT_EQ(events.back(), "+kr_1003_1000");
    EXPECT_FALSE(centre);
    _city->SwitchArea("th", {});
    EXPECT_EQ(_city->Held(), "0/0");
    EXPECT_EQ(Thing::Count<Mesh>(), 0);
    Destroy(car);
}

// Otherwise, the new tiles would disappear, and be loaded a second time.
TEST_F(CityTest, KeepsTheTilesOfANewPlaceUntilTheCarArrivesThere) {
    for (const int x : {1000, 1010, 1020})
        Write("field/kr/" + KqfTile::Name("kr", x, 1000) + ".kqf", Kqf(x, 1000, {{"road", ""}}));
    // Drives where it has ground. Its model moves after the city was updated.
    struct Car : Component {
        std::string Ground;  // the only tile
        float X = 10 * 512 + 100;
        void Update() override {
            const auto [column, row] = KqfTile::TileOf(X, 10);
            if (Ground == KqfTile::Name("kr", column, row))
                Object()->SetPosition(GameData::ToEngine(++X, 10, 0));
            else
                Object()->SetPosition(Object()->Position() + Vec3{0.1f, 0, 0});  // comes to a halt
        }
    };
    const auto car = SceneObject::Create("car")->Add<Car>();  // its object is still at the origin
    Names events;
    _city->TileReady.Add([&](const Ref<SceneObject>& root) {
        car->Ground = root->Name;
        events.push_back("+" + root->Name.substr(3));
    });
    _city->TileRemoved.Add([&](const std::string& name) {
        car->Ground.clear();
        events.push_back("-" + name.substr(3));
    });
    const auto runFrames = [&events] {
        for (int i = 0; i < 20; ++i) RunFrameAndWorkers();
        return std::exchange(events, {});
    };
    _city->SwitchArea("kr", GameData::ToEngine(car->X, 10, 0));
    _city->Target = car->Object();
    EXPECT_EQ(runFrames(), Names{"+1010_1000"});
    // The game asks for Loading in its next Update, and the car's model follows another frame later.
    _city->SwitchArea("kr", GameData::ToEngine(100, 10, 0));
    do RunFrameAndWorkers();
    while (_city->Loading());
    RunFrameAndWorkers();
    car->X = 100;
    EXPECT_EQ(runFrames(), (Names{"-1010_1000", "+1000_1000"}));
    // The new place needs many frames.
    _city->BuildBudgetMs = 0;
    car->X = 20 * 512 + 100;
    _city->LoadAround(GameData::ToEngine(car->X, 10, 0), false);
    EXPECT_EQ(runFrames(), Names{"-1000_1000"});
    _city->BuildBudgetMs = 60'000;
    EXPECT_EQ(runFrames(), Names{"+1020_1000"});

    // If the car does not follow, it gets its ground back.
    _city->SwitchArea("kr", GameData::ToEngine(100, 10, 0));
    EXPECT_EQ(runFrames(), (Names{"-1020_1000", "+1000_1000", "-1000_1000", "+1020_1000"}));
    Destroy(car->Object());
}

TEST_F(CityTest, FollowsACarThatDrivesOnWhileTheTexturesOfANewPlaceAreLoaded) {
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    Write("field/kr/kr_1002_1000.kqf", Kqf(1002, 1000, {{"road", ""}}));
    const auto car = SceneObject::Create("car");
    car->SetPosition(GameData::ToEngine(500, 10, 0));
    _city->Target = car;
    _city->SwitchArea("kr", car->Position());
    _city->TexBudgetMs = 0;
    for (int i = 0; i < 20; ++i) {
        RunFrameAndWorkers();
        car->SetPosition(car->Position() + Vec3{2, 0, 0});
    }
    EXPECT_TRUE(_city->Loading());
    EXPECT_TRUE(Tile("kr_1002_1000"));
    Destroy(car);
}

TEST_F(CityTest, BuildsTheTilesAheadFirst) {
    for (const int x : {999, 1000, 1001})
        for (const int y : {999, 1000, 1001})
            Write("field/kr/" + KqfTile::Name("kr", x, y) + ".kqf", Kqf(x, y, {{"road", ""}}));
    std::vector<std::string> ready;
    _city->TileReady.Add([&ready](const Ref<SceneObject>& root) { ready.push_back(root->Name.substr(3)); });
    const auto car = SceneObject::Create("car");
    _city->Target = car;
    _city->BuildBudgetMs = 0;
    float x = 100;
    // Drives east and a little north, and is then put back several times.
    for (int i = 0; i < 47; ++i) {
        x += i < 39 ? 10.0f : -60.0f;
        car->SetPosition(GameData::ToEngine(x, x / 10, 0));
        _city->LoadAround(car->Position(), false);  // a game may also choose the tiles itself
        RunFrameAndWorkers();
    }
    EXPECT_TRUE(ready.empty());
    _city->BuildBudgetMs = 60'000;
    RunUntilLoaded();
    EXPECT_EQ(ready,
              (std::vector<std::string>{"1000_1000", "1001_1000", "1000_1001", "1000_0999", "0999_1000",
                                        "1001_1001", "1001_0999", "0999_1001", "0999_0999"}));
    // Tiles that are too far away before they are built do not appear.
    ready.clear();
    Write("field/kr/kr_1010_1000.kqf", Kqf(1010, 1000, {{"road", ""}}));
    Write("field/kr/kr_1020_1000.kqf", Kqf(1020, 1000, {{"road", ""}}));
    for (const int tile : {10, 20})
        _city->LoadAround(GameData::ToEngine(static_cast<float>(tile) * 512 + 10, 10, 0), false);
    _city->Target = {};
    RunUntilLoaded();
    EXPECT_EQ(ready, std::vector<std::string>{"1020_1000"});
    Destroy(car);
}

TEST_F(CityTest, SharesTexturesBetweenTilesAsLongAsOneNeedsThem) {
    const auto names = WriteTextures(3);
    ShowTileWith({names[0]});
    RunUntilLoaded();
    Write("field/kr/kr_1001_1000.kqf", Kqf(1001, 1000, {{names[0], names[1]}}));
    _city->Radius = 1;
    _city->LoadAround(GameData::ToEngine(10, 10, 0), true);
    const auto shown = Tile("kr_1001_1000")->GetAll<MeshRenderer>().at(0)->MainMaterial();
    const auto texture = shown->MainTexture();
    EXPECT_TRUE(texture);  // it has been loaded for the other tile
    EXPECT_EQ(texture, Tile("kr_1000_1000")->GetAll<MeshRenderer>().at(0)->MainMaterial()->MainTexture());
    EXPECT_EQ(texture.As<Texture2D>()->Recreate()->Width(), 4);
    // The tile disappears before its light map is loaded.
    _city->SwitchArea("th", {});
    EXPECT_FALSE(texture);
    RunUntilLoaded();
    EXPECT_EQ(_city->Held(), "0/0");
}

TEST_F(CityTest, ShowsAllTexturesAsSoonAsTheDiskCanReadThem) {
    constexpr std::size_t readable = 100, damaged = 10;
    const auto names = WriteTextures(readable + damaged);
    for (std::size_t i = readable; i < names.size(); ++i) DamageTexture(names[i]);
    ShowTileWith(names);
    Demo::DiskFaults::FailAllButChanges(_folder.Path, 5000);
    const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(5);
    const auto shown = Tile("kr_1000_1000")->GetAll<MeshRenderer>();
    EXPECT_TRUE(Testing::RunUntil([&shown] {
        return std::ranges::all_of(shown.begin(), shown.begin() + readable, [](const auto& surface) {
            return bool(surface->MainMaterial()->MainTexture());
        });
    })) << _log;
    EXPECT_LT(std::chrono::steady_clock::now() - end, std::chrono::seconds(3));
}

// The loading screen would stay otherwise.
TEST_F(CityTest, IsNotLoadingWhileItTriesToReadADamagedTextureAgain) {
    const auto names = WriteTextures(1);
    DamageTexture(names[0]);
    ShowTileWith(names);
    RunUntilLoaded();
    EXPECT_FALSE(Testing::RunUntil([this] { return _city->Loading(); }, 0.02, std::chrono::seconds(2)));
    // As soon as the file can be read, the surface shows it.
    std::filesystem::permissions(_folder / ("field/tex/" + names[0] + ".kqt"),
                                 std::filesystem::perms::owner_all);
    const auto shown = Tile("kr_1000_1000")->GetAll<MeshRenderer>().at(0)->MainMaterial();
    EXPECT_TRUE(Testing::RunUntil([&shown] { return bool(shown->MainTexture()); }));
}

// Otherwise, the end of the app would have to wait for the worker.
TEST_F(CityTest, KeepsNoWorkerBusyWithTexturesThatTheDiskCannotRead) {
    ShowTileWith(WriteTextures(50));
    Demo::DiskFaults::FailAllButChanges(_folder.Path, 60'000);
    RunUntilLoaded();
    Demo::DiskFaults::FailAllButChanges(_folder.Path, 60'000, 50);
    Testing::RunUntil([] { return false; }, 0.02, std::chrono::seconds(2));
    const auto start = std::chrono::steady_clock::now();
    RunFrameAndWorkers();
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(3));
}

// Otherwise, the textures of a new area would appear late.
TEST_F(CityTest, LoadsDozensOfTexturesInEachFrame) {
    ShowTileWith(WriteTextures(100));
    _city->TexBudgetMs = 60'000;
    int frames = 0;
    for (; _city->Loading(); ++frames) RunFrameAndWorkers();
    EXPECT_LE(frames, 6);
}

// On a slow phone, the time for textures is only enough for one in each frame.
TEST_F(CityTest, ShowsTexturesInTheOrderInWhichTilesNeedThem) {
    const auto names = WriteTextures(40);
    std::vector<std::string> copied;
    Drawing::Set(std::make_unique<CopiedTextures>(copied));
    ShowTileWith(names);
    _city->TexBudgetMs = 0.001f;
    while (_city->Loading()) RunFrameAndWorkers();
    EXPECT_EQ(copied, names);
    Drawing::Set(std::make_unique<Drawing>());
}

TEST_F(CityTest, DoesNotWaitForASilentDiskWhenThePlayerLeaves) {
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    std::atomic<bool> isReading = false;
    _city->TileParsed().Add([&](const std::string& name, const KqfTile*) {
        Demo::DiskFaults::FailAllButChanges(_folder.Path, 60'000);
        isReading = true;
        GameData::Bytes("field/kr/" + name + ".walls");
    });
    _city->LoadAround(GameData::ToEngine(10, 10, 0), false);
    while (!isReading) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    const auto start = std::chrono::steady_clock::now();
    Destroy(_city->Object());
    Frame::Run(0.02);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(2));
}

// Otherwise, the player would fall through the missing ground.
TEST_F(CityTest, LoadsItsTilesEvenIfTheDiskIsSilentForLong) {
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    FieldTriangles field;
    _city->TileParsed().Add([&](const std::string& name, const KqfTile* tile) { field.Prepare(name, tile); });
    _city->TileReady.Add([&field](const Ref<SceneObject>& root) { field.Activate(root->Name); });
    Demo::DiskFaults::FailAllButChanges(_folder.Path, 8000);
    const auto start = std::chrono::steady_clock::now();
    _city->SwitchArea("kr", GameData::ToEngine(10, 10, 0));
    // Android reports apps whose main thread is busy for 5 seconds.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    RunUntilLoaded();
    EXPECT_TRUE(field.IsActive("kr_1000_1000"));
}

TEST_F(CityTest, DoesNotWaitLongForDamagedTiles) {
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    std::filesystem::permissions(_folder / "field/kr/kr_1000_1000.kqf", std::filesystem::perms::none);
    _city->Radius = 0;
    const auto start = std::chrono::steady_clock::now();
    for (int visit = 0; visit < 4; ++visit) _city->SwitchArea("kr", GameData::ToEngine(10, 10, 0));
    // Waiting for the disk would take 3 s for each visit.
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(8));
}

// The new tiles get their ground from a ".kqf" file, a ".col" file and a ".walls" file.
TEST_F(CityTest, CompletesNewTilesAlthoughTheDiskFailsForASecond) {
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    Write("field/kr/kr_1002_1002.kqf", Kqf(1002, 1002, {{"road", ""}}));
    Write("field/kr/kr_1002_1000.zvt", Zvt({{"road", ""}}));
    Write("field/kr/kr_1002_1000.col", StreamWriter()('C', '\0', '\0', '1', 3)(
                                           0.0f, 0.0f, 0.0f, 9.0f, 0.0f, 0.0f, 0.0f, 9.0f, 0.0f)(1, 0, 1, 2)
                                           .Bytes);
    Write("field/kr/kr_1002_1001.walls",
          StreamWriter()(1, 0.0f, 0.0f, 9.0f, 9.0f, std::uint16_t{0xFFFF}).Bytes);
    FieldTriangles field;
    std::atomic<int> parsed = 0;
    _city->TileParsed().Add([&](const std::string& name, const KqfTile* tile) {
        ++parsed;
        // The disk fails again while the handlers of a tile need its files.
        if (name == "kr_1002_1000") Demo::DiskFaults::FailAllButChanges(_folder.Path, 300);
        field.Prepare(name, tile);
    });
    _city->TileReady.Add([&field](const Ref<SceneObject>& root) { field.Activate(root->Name); });
    _city->SwitchArea("kr", GameData::ToEngine(10, 522, 0));
    const auto car = SceneObject::Create("car");
    _city->Target = car;

    Demo::DiskFaults::FailAllButChanges(_folder.Path, 1000);
    car->SetPosition(GameData::ToEngine(522, 522, 0));
    Frame::Run(0.02);
    RunUntilLoaded();
    EXPECT_EQ(parsed, 4);  // once for each tile
    for (const char* tile : {"kr_1002_1002", "kr_1002_1000", "kr_1002_1001"}) {
        EXPECT_TRUE(Tile(tile)) << tile;
        EXPECT_TRUE(field.IsActive(tile)) << tile;
    }
    EXPECT_EQ(field.TriangleCount(), 2 + 2 + 1 + 2);
    Destroy(car);
}

// Needs a fresh process, because the app reads the list of an area's signboards only once.
TEST_F(CityTest, MergesSurfacesThatDifferOnlyInTheirTextures) {
    InFreshProcess([this] {
        Write("field/jp/jp_1000_1000.zvt", Zvt({{"road", "light"},
                                                {"grass", "light"},
                                                {"road", "light"},
                                                {"sign", "light"},
                                                {"tree", "", true}}));
        Write("field/jp/jp_1000_1000.col", {'C', 0, 0, '1', 0, 0, 0, 0, 0, 0, 0, 0});
        Write("field/jp/signs.txt", "jp_1000_1000\tsign\tlight\r\nother\n");
        for (const char* name : {"road", "grass", "sign", "tree"})
            Write(std::string("field/tex/") + name + ".kqt", KqtTexture());
        std::vector<std::string> copiedTextures;
        Drawing::Set(std::make_unique<CopiedTextures>(copiedTextures));
        _city->Radius = 0;
        _city->SwitchArea("jp", GameData::ToEngine(10, 10, 0));
        const auto tile = Tile("jp_1000_1000");
        ASSERT_EQ(tile->ChildCount(), 3u);  // the merged mesh, the signboard and the tree
        const auto joined = tile->Child("joined road")->Get<MeshRenderer>();
        EXPECT_EQ(joined->Shape->VertexCount(), 9);
        EXPECT_EQ(joined->Shape->Uv0()[3], (Vec3{0.25f, 0.5f, 1}));
        EXPECT_EQ(joined->Shape->Uv0()[6], (Vec3{0.25f, 0.5f, 0}));
        EXPECT_EQ(joined->Shape->Triangles(), (std::vector<std::uint32_t>{0, 1, 2, 3, 4, 5, 6, 7, 8}));
        EXPECT_TRUE(joined->MainMaterial()->HasKeyword("_KQ_ARRAY"));
        EXPECT_EQ(joined->MainMaterial()->Get("_MainArr").Texture->GetShape().Layers, 2);
        EXPECT_EQ(tile->Child("sign")->Get<MeshRenderer>()->MainMaterial()->Get("_KqSign").Float(), 1);
        RunUntilLoaded();
        // All textures were copied to graphics memory within the time for building, and not when they were
        // drawn.
        std::ranges::sort(copiedTextures);
        EXPECT_EQ(copiedTextures, (std::vector<std::string>{"road +1", "sign", "tree"}));

        // The phone takes away the graphics memory, and its storage cannot read the second layer at first.
        const auto layers = joined->MainMaterial()->Get("_MainArr").Texture;
        layers->OnPixelsCopied();
        DamageTexture("grass");
        Drawing::Replace(std::make_unique<Drawing>());
        std::filesystem::permissions(_folder / "field/tex/grass.kqt", std::filesystem::perms::owner_all);
        EXPECT_TRUE(Testing::RunUntil([&layers] { return !layers->Level(0, 0).empty(); }));
        EXPECT_EQ(layers->GetShape().Layers, 2);
        Write("field/tex/grass.kqt", ByteBuffer());
        EXPECT_THROW(layers->Recreate(), InvalidDataException);

        const auto material = joined->MainMaterial();
        _city->SwitchArea("th", {});
        EXPECT_FALSE(material);
        EXPECT_FALSE(layers);
    });
}

TEST_F(CityTest, ShowsTreesAndRoadEnds) {
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    StreamWriter model;  // a trunk with one triangle and a vertex too many, and one leaf
    model.Zeros(8)(4u);
    for (int i = 0; i < 4; ++i) model(1.0f, 2.0f, 3.0f, 0x00112233u, 0.0f, 0.25f);
    model(1u, 0.0f, 0.0f, 8.0f, 2.0f, 4.0f).Zeros(32)(0xFFFFFFFFu);
    Write("tree/oak.0m", model.Bytes);
    StreamWriter names;  // a file in UTF-16
    for (const char letter :
         std::string_view("<tree name='Birch'/><tree name='OAK'/><tree name='elm'/><tree name='wood'/>"))
        names(letter, '\0');
    Write("tree/tree.xml", names.Bytes);
    Write("tree/elm.0m", ByteBuffer(9));  // damaged
    // An oak, whose size is doubled, a birch, whose file is missing, and an elm. Only the oak appears.
    Write("field/kr/kr_1000_1000.trees", StreamWriter()(3u, 10.0f, 20.0f, 0.0f, 2.0f, 1u, 0u)(
                                             0.0f, 0.0f, 0.0f, 1.0f, 0u, 0u)(0.0f, 0.0f, 0.0f, 1.0f, 2u, 0u)
                                             .Bytes);
    // A tile that only has birches.
    Write("field/kr/kr_1002_1000.trees", StreamWriter()(1u, 0.0f, 0.0f, 0.0f, 1.0f, 0u, 0u).Bytes);
    EXPECT_FALSE(Trees::Prepare("kr", "kr_1002_1000"));
    // A damaged tile with more trees than the memory could hold.
    Write("tree/wood.0m", StreamWriter().Zeros(12)(50'000u).Zeros(50'000 * 56).Bytes);
    StreamWriter woods;
    woods(101u);
    for (int i = 0; i < 101; ++i) woods.Zeros(16)(3u, 0u);
    Write("field/kr/kr_1001_1000.trees", woods.Bytes);
    EXPECT_THROW(Trees::Prepare("kr", "kr_1001_1000"), InvalidDataException);
    // Three road ends: for players below the levels 99 and 100, and one of an unknown kind. The player has
    // level 99.
    StreamWriter ends;
    ends(3);
    for (const auto& [kind, level] : {std::pair(0, 99), std::pair(0, 100), std::pair(7, 0)})
        ends(static_cast<std::uint8_t>(kind), static_cast<std::uint16_t>(level))(0.0f, 0.0f, 0.0f, 20.0f,
                                                                                 0.0f, 0.0f);
    Write("field/kr/kr_1000_1000.roadends", ends.Bytes);
    Write("effect/roadend_level.png", EncodePng({1, 1, {{9, 9, 9, 255}}}));
    _city->Radius = 0;
    _city->SwitchArea("kr", GameData::ToEngine(10, 10, 0));
    const auto tile = Tile("kr_1000_1000");
    const auto trees = tile->Child("trees")->Get<MeshRenderer>()->Shape;
    EXPECT_EQ(trees->VertexCount(), 8);
    EXPECT_EQ(trees->Positions()[0], (Vec3{12, 6, 24}));
    EXPECT_EQ(trees->Positions()[4], (Vec3{10, 16, 20}));  // the centre of the leaf, for all four corners
    EXPECT_EQ(trees->Uv1()[6], (Vec2{2, 4}));
    EXPECT_EQ(trees->Triangles().size(), 9u);

    const auto strip = tile->Child("roadend roadend_level base")->Get<MeshRenderer>();
    EXPECT_FALSE(tile->Child("roadend roadend_level glow"));  // its texture is missing
    EXPECT_EQ(strip->Shape->Uv0()[1], (Vec3{2, 1, 0}));
    EXPECT_FALSE(strip->IsEnabled());
    const auto camera = SceneObject::Create()->Add<Camera>();
    Camera::SetMain(camera);
    Frame::Run(1.5);
    EXPECT_TRUE(strip->IsEnabled());
    // The strip is visible up to 500 m from either end. The ends are at x = 0 and x = 20.
    for (const auto& [x, isVisible] :
         {std::pair(-499.0f, true), {-501.0f, false}, {519.0f, true}, {521.0f, false}}) {
        camera->Object()->SetPosition({x, 0.5f, 0});
        Frame::Run(1.5);
        EXPECT_EQ(strip->IsEnabled(), isVisible) << x;
    }
    Destroy(camera->Object());
}

TEST_F(CityTest, ReadsGroundAndWallsAgainIfTheyCouldNotBeRead) {
    const ByteBuffer ground = StreamWriter()('C', '\0', '\0', '1', 3)(0.0f, 0.0f, 0.0f, 9.0f, 0.0f, 0.0f,
                                                                      0.0f, 9.0f, 0.0f)(1, 0, 1, 2)
                                  .Bytes;
    const ByteBuffer walls = StreamWriter()(1, 0.0f, 0.0f, 9.0f, 9.0f, std::uint16_t{0xFFFF}).Bytes;
    const std::string tile = "th_1010_1010";
    const std::string path = "field/th/" + tile;
    FieldTriangles field;
    // Writes only the first bytes of the tile's two files, and then activates the tile as if the player came
    // back. Returns the number of triangles that cars can collide with.
    const auto visit = [&](std::size_t groundSize, std::size_t wallsSize) {
        Write(path + ".col", ByteBuffer(ground.begin(), ground.begin() + std::ptrdiff_t(groundSize)));
        Write(path + ".walls", ByteBuffer(walls.begin(), walls.begin() + std::ptrdiff_t(wallsSize)));
        field.Prepare(tile, nullptr);
        field.Activate(tile);
        std::vector<std::int32_t> triangles;
        field.Grid.Overlap({{0, 0, 0}, {9, 9, 9}}, triangles);
        EXPECT_EQ(field.IsActive(tile), !triangles.empty());
        return triangles.size();
    };
    for (const std::size_t groundSize : {std::size_t{0}, ground.size() - 1})
        EXPECT_EQ(visit(groundSize, walls.size()), 0u);
    EXPECT_EQ(visit(ground.size(), walls.size() - 1), 1u);
    EXPECT_EQ(visit(ground.size(), walls.size()), 3u);
    field.Deactivate(tile);
    EXPECT_EQ(visit(0, 0), 3u);  // complete tiles are not read again
    // A tile without any files is complete, too.
    FieldTriangles another;
    another.Prepare("th_1011_1010", nullptr);
    another.Activate("th_1011_1010");
    EXPECT_TRUE(another.IsActive("th_1011_1010"));
}

TEST_F(CityTest, FinishesAllTilesDespiteDamagedFilesAndFailingHandlers) {
    for (const char* tile : {"th_1000_1000", "th_1001_1000"})
        Write(std::string("field/th/") + tile + ".kqf", Kqf(1000, 1000, {{"road", ""}}));
    for (const char* kind : {".roadends", ".props", ".trees", ".walls"})
        Write(std::string("field/th/th_1000_1000") + kind, StreamWriter()(3).Bytes);
    Write("field/th/th_1000_1000.col", {'Z', 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0});
    Write("field/th/th_1001_1000.props", StreamWriter()(1u).ShortText("lamp").Zeros(60).Bytes);
    Write("xref/q9x_xref.0m", StreamWriter()(1u, 2u).Bytes);
    Write("field/tex/road.kqt", ByteBuffer(100));
    const auto fail = [](const auto&...) { throw InvalidDataException("a handler that fails"); };
    FieldTriangles field;
    _city->TileParsed().Add(fail);
    _city->TileParsed().Add([&](const std::string& name, const KqfTile* tile) { field.Prepare(name, tile); });
    int ready = 0;
    _city->TileReady.Add(fail);
    _city->TileReady.Add([&ready](const Ref<SceneObject>&) { ++ready; });
    _city->TileRemoved.Add(fail);
    _city->Area = "th";
    _city->LoadAround(GameData::ToEngine(10, 10, 0), false);
    RunUntilLoaded();
    EXPECT_EQ(ready, 2);
    EXPECT_EQ(field.TriangleCount(), 4);
    for (const char* line :
         {"city: tile (1000, 1000) road ends: ", "city: field/th/th_1000_1000.col: no collision file",
          "city: tile th_1000_1000 prop collision: ", "xref/q9x_xref.0m: ", "city: texture road: "})
        EXPECT_GT(_log.Count(line), 0) << line;
    _city->SwitchArea("kr", {});
    EXPECT_EQ(_city->Object()->ChildCount(), 0u);
}

TEST_F(CityTest, LetsHandlersSwitchTheArea) {
    for (const char* area : {"kr", "th", "jp"})
        for (const int x : {1000, 1001, 1002})
            Write(std::string("field/") + area + "/" + KqfTile::Name(area, x, 1000) + ".kqf",
                  Kqf(x, 1000, {{"road", ""}}));
    const auto position = GameData::ToEngine(520, 10, 0);
    _city->TileReady.Add([&](const Ref<SceneObject>& root) {
        if (root->Name.starts_with("kr")) _city->SwitchArea("th", position);
    });
    std::vector<std::string> removed;
    _city->TileRemoved.Add([&](const std::string& name) {
        removed.push_back(name);
        if (name.starts_with("th")) _city->SwitchArea("jp", position);
    });
    _city->LoadAround(position, false);
    RunUntilLoaded();
    EXPECT_TRUE(Tile("th_1000_1000"));
    _city->LoadAround(GameData::ToEngine(2000, 10, 0), false);
    RunUntilLoaded();
    _city->SwitchArea("kr", GameData::ToEngine(1e5, 0, 0));
    EXPECT_EQ(removed.size(), 7u);  // one tile of the first area, and three of each of the others
    EXPECT_EQ(_city->Object()->ChildCount(), 0u);
}

TEST_F(CityTest, CallsNoHandlerAfterItWasDestroyed) {
    for (const int x : {999, 1000, 1001})
        Write("field/kr/" + KqfTile::Name("kr", x, 1000) + ".kqf", Kqf(x, 1000, {{"road", ""}}));
    std::atomic<int> calls = 0, lateCalls = 0;
    std::atomic<bool> isDestroyed = false;
    _city->TileParsed().Add([&](const std::string&, const KqfTile*) {
        ++calls;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        lateCalls += isDestroyed;
    });
    _city->LoadAround(GameData::ToEngine(10, 10, 0), false);
    while (calls == 0) std::this_thread::yield();
    Destroy(_city->Object());
    Frame::Run(0.02);  // waits for the handler that is running
    isDestroyed = true;
    std::this_thread::sleep_for(std::chrono::milliseconds(40));
    EXPECT_EQ(lateCalls, 0);
}

// The prop is a post with a lamp that can break off. On the tile, it is twice as large as in the library, and
// turned to the left.
TEST_F(CityTest, MergesPropsExceptPartsThatCanBreakOff) {
    using namespace Testing;
    StreamWriter hull;
    int corners = 0;
    hull.Inline(9).Append(AreaText("XRefCol", {}, 2)).Append(AreaText("dimension", {{"mass", "12"}}, 0));
    hull.Append(AreaText("mesh", {}, 5));
    for (const char* corner : {"0 0 0", "1 0 0", "1 1 0", "0 1 0"})
        hull.Append(AreaText("vertex", {{"i", std::to_string(corners++)}, {"pos", corner}}, 0));
    hull.Append(AreaText("face", {{"v0", "0"}, {"v1", "1"}, {"v2", "2"}}, 0));
    const StreamWriter body = Triangles({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 5}, {1, 0, 5}, {0, 1, 5}},
                                        {{}, {}, {}, {}, {}, {}}, {0, 1, 2, 3, 4, 5})
                                  .Append(XrefPiece(3, 6, hull));
    StreamWriter library;
    const SceneNode part{
        .Name = "part", .Class = "ReXRefObj", .Properties = {TextureProperty("Metal")}, .Body = body};
    const SceneNode heap{.Name = "heap",
                         .Class = "ReTriList",
                         .Body = Triangles(std::vector<Vec3>(60'000), std::vector<Vec2>(60'000), {})};
    library(2u).Append(SceneNode{.Name = "Post", .Children = {part}}.Written()).Append(heap.Written());
    Write("city_kr/q9x_xref.0m", library.Bytes);
    Write("field/kr/kr_1000_1000.kqf", Kqf(1000, 1000, {{"road", ""}}));
    StreamWriter props;
    props(2u);
    for (const char* name : {"POST", "bench"}) {
        props.ShortText(name);
        for (const float f : {0, -1, 0, 1, 0, 0, 0, 0, 1, 10, 20, 0, 2, 2, 2}) props(f);
    }
    Write("field/kr/kr_1000_1000.props", props.Bytes);
    Write("city_kr/metal.png", EncodePng({1, 1, {{9, 9, 9, 255}}}));
    // A damaged tile with more props than the memory could hold.
    StreamWriter heaps;
    heaps(400u);
    for (int i = 0; i < 400; ++i) heaps.ShortText("heap").Zeros(60);
    Write("field/kr/kr_1001_1000.props", heaps.Bytes);
    EXPECT_THROW(Props::Prepare("kr", "kr_1001_1000"), InvalidDataException);
    Props::Prepare("kr", "kr_1000_1000");
    // Prepare has read the image, so that the main thread need not read it when it shows the props.
    Files::Delete(_folder / "city_kr/metal.png");

    FieldTriangles field;
    _city->TileParsed().Add([&](const std::string& name, const KqfTile* tile) { field.Prepare(name, tile); });
    _city->Radius = 0;
    _city->SwitchArea("kr", GameData::ToEngine(10, 10, 0));
    // Two triangles of the ground, and one of the post, without its lamp.
    EXPECT_EQ(field.TriangleCount(), 3);
    const auto tile = Tile("kr_1000_1000");
    const auto renderer = tile->Child("props metal")->Get<MeshRenderer>();
    EXPECT_TRUE(renderer->MainMaterial()->MainTexture());
    const auto post = renderer->Shape;
    EXPECT_EQ(post->Triangles().size(), 3u);
    EXPECT_EQ(post->Positions()[1], (Vec3{10, 0, 22}));
    ASSERT_EQ(Breakables::All().size(), 1u);
    const Breakables::Piece& lamp = Breakables::All()[0];
    EXPECT_EQ(lamp.Name, "POST");
    EXPECT_EQ(lamp.Mass, 12);
    EXPECT_EQ(lamp.AxisX, (Vec3{0, 1, 0}));
    EXPECT_EQ(lamp.Hull.size(), 12u);
    EXPECT_EQ(lamp.Hull[3], 2);
    EXPECT_EQ(lamp.Go->Get<MeshRenderer>()->Shape->Positions()[0], (Vec3{10, 10, 20}));
    _city->SwitchArea("th", {});
    Breakables::Prune();
    EXPECT_TRUE(Breakables::All().empty());
}

TEST_F(CityTest, OpensWallsWhenThePlayerReachesTheirLevel) {
    // One wall for everybody, one for players below level 20, and one for those below level 50.
    StreamWriter walls;
    walls(3);
    for (const int level : {0xFFFF, 20, 50})
        walls(0.0f, 0.0f, 10.0f, 0.0f, static_cast<std::uint16_t>(level));
    Write("field/kr/kr_1000_1000.walls", walls.Bytes);
    Write("field/kr/kr_1000_1001.col",
          StreamWriter()('C', '0', '0', '1', 3, 0.0f, 0.0f, 0.0f, 1.0f, 0.0f, 0.0f, 0.0f, 1.0f, 0.0f, 4, 0, 1,
                         2, 0, 1, 1, 0, 1, 3, -1, 1, 2)
              .Bytes);
    FieldTriangles field;
    field.Prepare("kr_1000_1000", nullptr);
    field.Prepare("kr_1000_1001", nullptr);
    // Two triangles of the wall for everybody, and one of the ".col" file: its second triangle has no area,
    // and the others name vertices that do not exist.
    EXPECT_EQ(field.TriangleCount(), 3);
    const auto countTriangles = [&field] {
        std::vector<std::int32_t> ids;
        field.Grid.Overlap({{-1, -1, 0}, {11, 1, 1}}, ids);
        return ids.size();
    };
    field.Activate("kr_1000_1000");
    EXPECT_EQ(countTriangles(), 2u);
    FieldTriangles::SetPlayerLevel(20);
    EXPECT_EQ(countTriangles(), 4u);
    FieldTriangles::SetPlayerLevel(19);
    EXPECT_EQ(countTriangles(), 6u);
    field.Deactivate("kr_1000_1000");
    EXPECT_EQ(countTriangles(), 0u);
    field.Activate("kr_1000_1000");
    EXPECT_EQ(countTriangles(), 6u);
    {
        FieldTriangles destroyed;  // must not be told about later changes of the level
        destroyed.Activate("kr_1000_1000");
    }
    FieldTriangles::SetPlayerLevel(99);
    EXPECT_EQ(countTriangles(), 2u);

    // Walls at impossible positions are ignored, and so are those that are far from the tile or much longer
    // than it. Three others of the same file remain.
    StreamWriter damaged;
    damaged(8);
    constexpr float west = 20 * 512, south = 3 * 512;  // the corner of the tile
    for (const auto& [x, length] : {std::pair(NAN, 10.0f),
                                    {0.0f, 10.0f},
                                    {1e7f, 10.0f},
                                    {1e30f, 10.0f},
                                    {1500.0f, 10.0f},
                                    {1600.0f, 10.0f},
                                    {0.0f, 700.0f},
                                    {0.0f, 800.0f}})
        damaged(west + x, south, west + x, south + length, std::uint16_t{0xFFFF});
    Write("field/kr/kr_1020_1003.walls", damaged.Bytes);
    FieldTriangles another;
    another.Prepare("kr_1020_1003", nullptr);
    EXPECT_EQ(another.TriangleCount(), 3 * 2);
}

TEST_F(CityTest, ConvertsBetweenPhysicsSpaceAndGameSpace) {
    FieldTriangles field;
    field.SetFrame({1, 2, 3}, {10, 20, 30}, Radians(90));
    const auto isNear = [](const Vec3& a, const Vec3& b) { return Length(a - b) < 1e-4f; };
    EXPECT_TRUE(isNear(field.ToGame({5, 2, 4}), {10, 24, 31}));
    EXPECT_TRUE(isNear(field.ToPhysics({10, 24, 31}), {5, 2, 4}));
    EXPECT_TRUE(isNear(field.DirToGame({1, 0, 0}), {0, 1, 0}));
}

}  // namespace
}  // namespace Velmora::World

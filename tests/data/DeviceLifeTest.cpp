// A device's game data from the first run on, against the stand-in data server: whatever happens to network,
// disk and process, a file has the server's bytes or is fetched again.
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>

#include "DeviceProcess.h"
#include "base/Errors.h"
#include "base/WorkerPool.h"
#include "data/PackStore.h"
#include "tests/support/TempFolder.h"

namespace Velmora::World {
namespace {

using Demo::DataServer;
using Testing::DeviceEnd;
using Testing::StartDevice;
using Testing::TempFolder;

ByteBuffer Content(const std::string& seed, std::size_t size) {
    ByteBuffer bytes(size);
    std::size_t hash = std::hash<std::string>()(seed);
    for (auto& byte : bytes)
        byte = static_cast<std::uint8_t>((hash = hash * 6364136223846793005u + 1442695040888963407u) >> 56);
    return bytes;
}

DataServer::FileMap SomeCity() {
    DataServer::FileMap files;
    for (const auto& [path, size] : std::map<std::string, std::size_t>{{"cars.txt", 100},
                                                                       {"sound/fx.json", 3000},
                                                                       {"sound/bgm/1.mp3", 1'500'000},
                                                                       {"cars/a.kqm", 20'000},
                                                                       {"cars/b.kqm", 0},
                                                                       {"field/kr/1.zvt", 50'000},
                                                                       {"field/kr/2.zvt", 2'000'000},
                                                                       {"field/tex/a.kqt", 9000}})
        files[path] = Content(path, size);
    return files;
}

struct DeviceLife : testing::Test {
    void Start(const Testing::DeviceStart& start = {}) { End = StartDevice(Phone.Path, Server, start); }

    // What the game would read.
    static std::optional<ByteBuffer> Read(const std::string& phone, const PackStore& store,
                                          const std::string& path) try {
        ByteBuffer bytes;
        return store.Read(path, bytes) ? bytes : Files::ReadAll(phone + "/data/assets/" + path);
    } catch (const IoException&) {
        return std::nullopt;
    }
    static void ExpectAll(const std::string& phone, const DataServer::FileMap& files,
                          const std::string& what) {
        const PackStore store(phone + "/data/paks");
        EXPECT_FALSE(store.HasLosses()) << what;
        for (const auto& [path, bytes] : files)
            EXPECT_TRUE(Read(phone, store, path) == bytes) << path << " " << what;
    }
    void ExpectAll(const std::string& what) { ExpectAll(Phone.Path, City, what + "\n" + End.Log); }

    void Publish(const std::string& version) { Server.Publish(City, version); }
    bool Logged(std::string_view text) const { return End.Log.find(text) != std::string::npos; }

    // An address for each test process, as all data servers share one port.
    DataServer Server{fmt::format("127.{}.{}.1", getpid() / 250 % 250 + 1, getpid() % 250)};
    TempFolder Phone;
    DataServer::FileMap City = SomeCity();
    DeviceEnd End;
};

TEST_F(DeviceLife, FirstRunThenNothingNewThenPatches) {
    Publish("one");
    Start();
    ExpectAll("after the first run");
    EXPECT_TRUE(Logged("game data in: 8 files"));
    Server.TakeRequests();

    Start();
    auto requests = Server.TakeRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_EQ(requests[0], "/manifest2?v=kqt,zvt&have=one");
    EXPECT_TRUE(requests[1].starts_with("/perf LOG Log: patch Test: up to date (one) in ")) << requests[1];

    City["field/kr/1.zvt"] = Content("new", 60'000);
    City["sound/fx.json"] = Content("new", 10);
    City["ui/new.png"] = Content("new", 5000);
    City.erase("field/tex/a.kqt");
    Publish("two");
    Start();
    ExpectAll("after a patch");
    EXPECT_TRUE(Logged("patch: 8 files on the server (kqt,zvt), 3 to download (0.1 MB)")) << End.Log;
    Start();
    EXPECT_TRUE(Logged("patch: data up to date (two)"));
}

TEST_F(DeviceLife, TakesFromTheNetworkWhatIsRight) {
    Server.HasCdn = true;
    Publish("one");
    std::atomic<int> spoilt = 0;
    Server.SetFault([&](const std::string& path, ByteBuffer& body) {
        if (path.starts_with("/net/") && path.ends_with("field_kr.pak")) {
            ++spoilt;
            body[1000] ^= 1;
        }
    });
    Start();
    ExpectAll("after the first run");
    EXPECT_EQ(spoilt, 1);
    EXPECT_TRUE(Logged("cdn: field_kr.pak: wrong content (")) << End.Log;
    EXPECT_TRUE(Logged("cdn: 3 of 3 files from the CDN (1 of 1 big, 2 of 2 small; cdn ")) << End.Log;
    for (const std::string& request : Server.TakeRequests())
        EXPECT_FALSE(request == "/bundle" || request == "/paks/cars.pak");
}

TEST_F(DeviceLife, KeepsAllFilesLooseOnAComputer) {
    Publish("one");
    Start({.IsPhone = false});
    City["cars/a.kqm"] = Content("new", 100);
    Publish("two");
    Start({.IsPhone = false});
    EXPECT_EQ(Files::FilesBelow(Phone / "data/assets").size(), City.size());
    EXPECT_FALSE(Files::FolderExists(Phone / "data/paks"));
    ExpectAll("after a patch");
}

TEST_F(DeviceLife, HealsWhatTheDiskLost) {
    Publish("one");
    Start();
    const std::string pack = Phone / "data/paks/field_kr.pak";
    FileHandle(pack, FileHandle::Mode::Append).Truncate(40'000);
    Start();
    ExpectAll("after a pack was cut short");
    EXPECT_TRUE(Logged("2 to download")) << End.Log;
    Files::Replace(Phone / "data/paks/cars.idx", "KQPK1 and no more");
    Start();
    ExpectAll("after an index was damaged");
    EXPECT_TRUE(Logged("2 to download")) << End.Log;
    Start();
    EXPECT_TRUE(Logged("up to date"));

    // Only a repair finds bytes that changed in place.
    FileHandle(pack, FileHandle::Mode::Append).WriteAt(45'000, Content("spoilt", 10));
    Files::Replace(Phone / "data/assets/sound/fx.json", Content("spoilt", 3000));
    Start({.Repairs = true});
    ExpectAll("after a repair");
}

TEST_F(DeviceLife, LivesWithFilesThatTheServerLacks) {
    Publish("one");
    Start();
    City["cars/a.kqm"] = Content("new", 100);
    City["field/tex/lost.kqt"] = Content("new", 100);
    City["cars/wrong.kqm"] = Content("new", 100);
    Publish("two");
    // What the new textures stand in for goes only once they are there.
    const std::string here = Phone / "data/assets/field/tex/a.png",
                      lost = Phone / "data/assets/field/tex/lost.png";
    Files::CreateFolders(Files::Parent(here));
    for (const std::string& texture : {here, lost}) Files::Replace(texture, "an older kind");
    std::atomic<int> asked = 0;
    std::atomic<bool> breaks = true;
    Server.SetFault([&](const std::string& path, ByteBuffer& body) {
        if (path == "/bundle" && breaks.exchange(false)) throw std::runtime_error("the connection breaks");
        if (path == "cars/wrong.kqm") body[0] ^= 1;
        if (path == "field/tex/lost.kqt") {
            ++asked;
            throw DataServer::NotThere();
        }
    });
    Start();
    EXPECT_TRUE(Logged("data: bundle broke (1): server closed - again")) << End.Log;
    EXPECT_EQ(asked, 1 + 3);  // a broken answer counts for nothing
    EXPECT_TRUE(Logged("patch: 2 file(s) did not come, asked again next start")) << End.Log;
    EXPECT_FALSE(Files::Exists(here));
    EXPECT_TRUE(Files::Exists(lost));
    Server.SetFault({});
    Start();
    EXPECT_TRUE(Logged("2 to download"));
    EXPECT_FALSE(Files::Exists(lost));
    ExpectAll("once the server has them again");
}

TEST_F(DeviceLife, RecordsNothingThatAFullDiskLost) {
    Publish("one");
    Start();
    City["cars/a.kqm"] = Content("new", 300'000);
    City["sound/fx.json"] = Content("new", 100);
    Publish("two");
    Start({.Room = 300'000});
    EXPECT_TRUE(Logged("No space left")) << End.Log;
    Start();
    ExpectAll("once there is room again");
}

// Lets one start after the other be killed, each at a later change to the disk; after each, a normal start
// must mend everything.
template <class Prepare>
void KillEverywhere(const DataServer& server, const DataServer::FileMap& city, const Prepare& prepare) {
    std::atomic<long> next = 1;
    std::atomic<bool> killed = true;
    WorkerPool(8).ForEach(8, [&](int) {
        while (killed) {
            const long change = next++;
            const TempFolder phone;
            prepare(phone);
            const DeviceEnd end = StartDevice(phone.Path, server, {.KillAt = change});
            if (!end.IsKilled) killed = false;
            const DeviceEnd again = StartDevice(phone.Path, server);
            DeviceLife::ExpectAll(phone.Path, city,
                                  fmt::format("killed at {}\n{}\nthen\n{}", change, end.Log, again.Log));
        }
    });
    EXPECT_GT(next, 40);
}

TEST_F(DeviceLife, FirstRunKilledAnywhere) {
    // Each piece of a long file would be one more place to be killed at.
    City["field/kr/2.zvt"].resize(70'000);
    City["sound/bgm/1.mp3"].resize(70'000);
    Publish("one");
    KillEverywhere(Server, City, [](const TempFolder&) {});
}

TEST_F(DeviceLife, PatchKilledAnywhere) {
    City["cars/old.png"] = Content("old", 10);
    Publish("one");
    Start();
    // Loose files of an older app, one of them outdated.
    for (const std::string& path : {std::string("cars/a.kqm"), std::string("ui/loose.png")}) {
        City[path] = Content(path, 20'000 + path.size());
        Files::CreateFolders(Files::Parent(Phone / "data/assets/" + path));
        Files::Replace(Phone / "data/assets/" + path, City[path]);
    }
    City["field/kr/1.zvt"] = Content("new", 60'000);
    City["sound/fx.json"] = Content("new", 10);
    City["glass/first.png"] = Content("new", 5000);
    Publish("two");
    KillEverywhere(Server, City, [&](const TempFolder& phone) {
        std::filesystem::copy(Phone.Path, phone.Path, std::filesystem::copy_options::recursive);
    });
}

}  // namespace
}  // namespace Velmora::World

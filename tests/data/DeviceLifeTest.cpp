// A device's game data from the first run on, against the stand-in data server: whatever happens to network,
// disk and process, a file has the server's bytes or is fetched again.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "base/Errors.h"
#include "base/Random.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataBundles.h"
#include "data/store/PackStore.h"
#include "standins/files/RandomGameFiles.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/Phone.h"
#include "tests/support/Soak.h"

namespace Velmora::World {
namespace {

using Demo::DataServer, Demo::MadeUpBytes, Demo::RandomGameFiles, Demo::Phone;
using Testing::TempFolder;

struct DeviceLife : testing::Test {
    static Phone::End Run(const Phone& phone, const DataServer& server, const Phone::Start& start = {}) {
        Phone::End end = phone.Run(server, start);
        EXPECT_TRUE(end.Code == 0 || end.IsKilled) << "exit code " << end.Code << "\n" << end.Log;
        return end;
    }
    void Start(const Phone::Start& start = {}) { End = Run(Device, Server, start); }

    static void ExpectAll(const Phone& phone, const DataServer::FileMap& files, const std::string& what) {
        EXPECT_FALSE(PackStore(phone.PacksFolder()).HasLostFiles()) << what;
        DataServer::FileMap found = phone.Read(files);
        for (const auto& [path, bytes] : files)
            EXPECT_TRUE(found.contains(path) && found[path] == bytes) << path << " " << what;
    }
    void ExpectAll(const std::string& what) { ExpectAll(Device, City, what + "\n" + End.Log); }

    DataServer::FileMap Kept() const {
        DataServer::FileMap files;
        for (const std::string& path : Files::FilesBelow(Folder / "data"))
            files[path] = Files::ReadAll(Folder / ("data/" + path));
        return files;
    }

    std::int64_t Used() const {
        std::int64_t used = 0;
        for (const std::string& path : Files::FilesBelow(Folder / "data"))
            used += Files::Size(Folder / ("data/" + path));
        return used;
    }
    // With so much room on the disk. Gives how many bytes the server has sent.
    std::int64_t StartWithRoom(std::int64_t room) {
        Server.TakeSent();
        Start({.Room = room});
        return Server.TakeSent();
    }
    // What the screen says meanwhile.
    std::string Watch(Phone::Start start) {
        start.IsShown = true;
        testing::internal::CaptureStdout();
        Start(start);
        return testing::internal::GetCapturedStdout();
    }

    void Publish(const std::string& version) { Server.Publish(City, version); }
    bool Logged(std::string_view text) const { return End.Log.find(text) != std::string::npos; }

    DataServer Server;
    TempFolder Folder;
    Phone Device{Folder.Path};
    DataServer::FileMap City = RandomGameFiles();
    Phone::End End;
};

TEST_F(DeviceLife, FirstRunThenNothingNewThenPatches) {
    Publish("one");
    Start();
    ExpectAll("after the first run");
    EXPECT_TRUE(Logged("game data in: 9 files"));
    Server.TakeRequests();

    Start();
    auto requests = Server.TakeRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_TRUE(requests[0].starts_with("/manifest2?v=kqt,zvt&have=one-")) << requests[0];
    EXPECT_TRUE(requests[1].starts_with("/perf LOG Log: patch Test: up to date (one-")) << requests[1];

    City["field/kr/1.zvt"] = MadeUpBytes("new", 60'000);
    City["sound/fx.json"] = MadeUpBytes("new", 10);
    City["ui/new.png"] = MadeUpBytes("new", 5000);
    City.erase("field/tex/a.kqt");
    Publish("two");
    Start();
    ExpectAll("after a patch");
    EXPECT_TRUE(Logged("patch: 9 files on the server (kqt,zvt), 3 to download (0.1 MB)")) << End.Log;
    Start();
    EXPECT_TRUE(Logged("patch: data up to date (two-"));
}

TEST_F(DeviceLife, ClosesAtAnyMoment) {
    Publish("one");
    for (int round = 0, rounds = Testing::SoakRounds(10); round < rounds; ++round) {
        const TempFolder folder;
        const Phone phone(folder.Path);
        Run(phone, Server, {.CloseAfterMs = static_cast<int>(Random::Next() % 300)});
        if (round % 10 > 0) continue;
        Run(phone, Server);
        ExpectAll(phone, City, "after a start that was closed");
    }
}

TEST_F(DeviceLife, TrustsNoPackThatAPatchHasChanged) {
    Publish("one");
    Start();
    const DataServer::FileMap old = City;
    City["cars/a.kqm"] = MadeUpBytes("new", 20'000);
    Publish("two");
    Start();
    // The server goes back, and the phone begins anew with the packs that it has.
    City = old;
    Publish("one");
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    Start();
    ExpectAll("after a second first run");
}

TEST_F(DeviceLife, TakesOneVersionWhileTheServerPublishesTheNext) {
    Publish("one");
    // The files change places, so the next pack is as long as this one.
    std::atomic<bool> publishes = true, hasPublished = false;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response&) {
        if (path != "/paks/field_kr.pak" || !publishes.exchange(false)) return;
        std::swap(City["field/kr/1.zvt"], City["field/kr/2.zvt"]);
        Publish("two");
        hasPublished = true;
    });
    Start();
    ASSERT_TRUE(hasPublished);
    EXPECT_TRUE(Logged("field_kr.list: wrong content")) << End.Log;
    ExpectAll("after the first run");
}

TEST_F(DeviceLife, LeavesAPackThatTheServerHasNoMore) {
    Publish("one");
    City.erase("field/kr/2.zvt");
    City["field/kr/1.zvt"] = MadeUpBytes("short", 100);
    std::atomic<bool> publishes = true, hasPublished = false;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path != "/paks/field_kr.pak" || !publishes.exchange(false)) return;
        response.CutAt = 50'000;  // more than the next one has
        Publish("two");
        hasPublished = true;
    });
    Start();  // has a minute
    ASSERT_TRUE(hasPublished);
    EXPECT_TRUE(Logged("416")) << End.Log;
    ExpectAll("after the first run");
}

TEST_F(DeviceLife, FinishesAPatchOnceItsRoomIsThere) {
    Publish("one");
    Start();
    for (int i = 0; i < 10; ++i)
        City[fmt::format("cars/new{}.kqm", i)] = MadeUpBytes(std::to_string(i), 400'000);
    Publish("two");
    int starts = 1;
    // Each time the player makes room for a third of it.
    const Phone::Start third = {.Room = 1'400'000, .IsRoomTold = false};
    for (Start(third); Logged("asked again next start") || Logged("playing with the data as it is");
         ++starts) {
        ASSERT_LT(starts, 4) << End.Log;
        Start(third);
    }
    ExpectAll("after a patch in pieces");
    // Nor does a file come again whose line found no room.
    Files::Delete(Folder / "data/manifest2.hash");
    Files::Replace(Folder / "data/manifest2.txt", std::string_view());
    Start();
    EXPECT_TRUE(Logged(" 0 to download")) << End.Log;
    EXPECT_LT(Files::Size(Folder / "data/paks/cars.pak"), 4'100'000);
}

TEST_F(DeviceLife, FetchesNoPatchThatFindsNoRoom) {
    Server.HasCdn = true;
    for (const char* song : {"2", "3"})
        City[fmt::format("sound/bgm/{}.mp3", song)] = MadeUpBytes(song, 2'000'000);
    Publish("one");
    for (int i = 0; i < 2; ++i) Start();
    const DataServer::FileMap before = Kept();
    City["cars/new.kqm"] = MadeUpBytes("new", 1'500'000);
    City["cars/newer.kqm"] = MadeUpBytes("newer", 2'500'000);
    City["sound/bgm/1.mp3"] = MadeUpBytes("as long as the old one", 2'000'000);
    City["sound/bgm/3.mp3"] = MadeUpBytes("may come last", 100);
    Publish("two");
    for (int i = 0; i < 2; ++i) {
        EXPECT_LT(StartWithRoom(4'000'000), 10'000);
        EXPECT_TRUE(Logged("1.9 MB of room are missing")) << End.Log;
        EXPECT_TRUE(Kept() == before) << End.Log;
    }
    const std::string shown = Watch({.Room = 4'000'000});
    EXPECT_NE(shown.find("พื้นที่ว่างในเครื่องไม่พอ - เล่นด้วยข้อมูลเดิม  กรุณาเพิ่มพื้นที่ว่างอีก 2 MB"), std::string::npos)
        << shown;
    EXPECT_LT(StartWithRoom(6'010'000), 6'010'000);
    ExpectAll("with room for all that is new, and for one version more of what is not");

    for (const char* song : {"sound/bgm/1.mp3", "sound/bgm/2.mp3"}) City[song] = MadeUpBytes(song, 2'000'000);
    Publish("three");
    EXPECT_LT(StartWithRoom(2'010'000), 4'010'000);
    ExpectAll("with room for one of the files that replace older ones");
}

TEST_F(DeviceLife, HashesAllFilesOnlyOnceForAPatchThatDoesNotFit) {
    Publish("one");
    Start();
    Files::Delete(Folder / "data/manifest2.txt");  // as after a repair
    const std::size_t inPlace = City.size();
    City["cars/new.kqm"] = MadeUpBytes("new", 1'500'000);
    Publish("two");
    Start({.Room = 1'000'000});
    EXPECT_TRUE(Logged("of room are missing")) << End.Log;
    const DataList kept = DataBundles::Parse(Files::ReadText(Folder / "data/manifest2.txt"));
    EXPECT_EQ(kept.size(), inPlace);
    EXPECT_FALSE(kept.contains("cars/new.kqm"));
}

TEST_F(DeviceLife, FetchesNoFirstRunThatFindsNoRoom) {
    for (const char* group : {"cars", "lamps", "tree"})
        City[fmt::format("{}/big", group)] = MadeUpBytes(group, 1'000'000);
    Publish("one");
    const std::string shown = Watch({.Room = 5'000'000, .CloseAfterMs = 8000});
    EXPECT_NE(shown.find("กรุณาเพิ่มพื้นที่ว่างอีก 2 MB"), std::string::npos) << shown;
    EXPECT_LT(Server.TakeSent(), 10'000);
    EXPECT_EQ(Used(), 0);
    const auto requests = Server.TakeRequests();
    ASSERT_EQ(requests.size(), 4u);  // two lists, and a report of each try: the second asks the disk alone
    EXPECT_TRUE(requests[3].starts_with("/perf LOG Log: firstdata Test: try 2 FAILED")) << requests[3];
    EXPECT_NE(requests[3].find("2.0 MB of room are missing"), std::string::npos) << requests[3];
    EXPECT_LT(StartWithRoom(7'100'000), 7'100'000);
    ExpectAll("with room");

    // Packs that replace others need no more room than these give back.
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    City["sound/bgm/1.mp3"] = {};
    for (const char* group : {"cars", "lamps", "tree"})
        City[fmt::format("{}/big", group)] = MadeUpBytes(std::string("new ") + group, 1'000'000);
    Publish("two");
    EXPECT_LT(StartWithRoom(100'000), 3'200'000);
    ExpectAll("in place of an older version");
}

TEST_F(DeviceLife, LeavesADiskWithoutRoomForTheListAsItWas) {
    for (int i = 0; i < 100; ++i) City[fmt::format("ui/{:0>240}.png", i)] = {};  // 25 KB of the list
    Publish("one");
    for (int i = 0; i < 2; ++i) Start();
    const DataServer::FileMap before = Kept();
    City["cars/new.kqm"] = MadeUpBytes("new", 5000);
    Publish("two");
    for (int i = 0; i < 2; ++i) {
        Start({.Room = 20'000, .IsRoomTold = false});
        EXPECT_TRUE(Logged("No space left on device - playing with the data as it is")) << End.Log;
        EXPECT_TRUE(Kept() == before) << End.Log;
    }
    // What a killed start has left there counts as room.
    Files::Replace(Folder / "data/manifest2.txt.new", std::string(20'000, ' '));
    Start({.Room = 20'000});
    ExpectAll("once there is room");
}

TEST_F(DeviceLife, NeedsRoomForAPackOnlyOnce) {
    City["sound/bgm/1.mp3"] = {};
    for (int i = 0; i < 100; ++i) City[fmt::format("field/kr/{:0>240}.zvt", i)] = {};
    Publish("one");
    // The pack fits, and its index does not.
    Start({.Room = 2'095'000, .IsRoomTold = false, .CloseAfterMs = 1000});
    EXPECT_LT(StartWithRoom(2'300'000 - Used()), 200'000);
    ExpectAll("once there is room for the rest");
}

TEST_F(DeviceLife, LeavesNothingOfAnInterruptedFirstRun) {
    City["sound/is game data.tmp"] = {1};
    Publish("one");
    const std::string half = Folder / "data/paks/cars.pak.part";
    Files::CreateFolders(Files::Parent(half));
    // The packs cannot be had any more; later it is a patch that finds such a thing.
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path == "/paks/index.txt") response.Status = 404;
    });
    for (const char* moment : {"first run", "patch"}) {
        Files::Replace(half, "half a pack");
        Files::Replace(half + ".hash", "of its whole");
        Files::Replace(half + ".hash.tmp", "of its");
        Files::CreateFolders(Device.LooseFolder() + "/sound");
        Files::Replace(Device.LooseFolder() + "/sound/of the last version.json.part", "half a file");
        Files::Delete(Folder / "data/manifest2.hash");
        Start();
        for (const std::string& name : Files::FilesBelow(Folder / "data"))
            EXPECT_EQ(name.find(".part"), name.npos) << name << " after the " << moment;
    }
    ExpectAll("after both");
}

TEST_F(DeviceLife, TakesFromTheNetworkWhatIsRight) {
    Server.HasCdn = true;
    Publish("one");
    std::atomic<int> spoilt = 0;
    std::atomic<bool> isBigAsked = false, isSideBySide = true;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path.ends_with("/1.mp3")) isBigAsked = true;
        if (path.ends_with("/fx.json")) {
            for (int i = 0; i < 500 && !isBigAsked; ++i)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            isSideBySide = isBigAsked.load();
        }
        if (path.starts_with("/net/") && (path.ends_with("field_kr.pak") || path.ends_with("/fx.json"))) {
            ++spoilt;
            response.Body[1000] ^= 1;
        }
    });
    Start();
    ExpectAll("after the first run");
    EXPECT_EQ(spoilt, 2);
    EXPECT_TRUE(isSideBySide);
    EXPECT_TRUE(Logged("cdn: field_kr.pak: wrong content (")) << End.Log;
    EXPECT_TRUE(Logged("cdn: 2 of 3 files from the CDN (1 of 1 big, 1 of 2 small; cdn ")) << End.Log;
    const auto requests = Server.TakeRequests();
    EXPECT_EQ(std::ranges::count(requests, "/bundle"), 1);  // for the spoilt one
    EXPECT_EQ(std::ranges::count(requests, "/paks/cars.pak"), 0);
}

TEST_F(DeviceLife, KeepsAllFilesLooseOnAComputer) {
    Publish("one");
    Start({.IsPhone = false});
    Files::CreateFolders(Folder / "data/assets.old/of a developer");
    Files::Replace(Folder / "data/assets/of a developer.tmp", "x");
    Files::Delete(Folder / "data/manifest2.hash");
    City["cars/a.kqm"] = MadeUpBytes("new", 100);
    Publish("two");
    Start({.IsPhone = false});
    EXPECT_EQ(Files::FilesBelow(Folder / "data/assets").size(), City.size() + 1);
    EXPECT_FALSE(Files::FolderExists(Folder / "data/paks"));
    EXPECT_TRUE(Files::FolderExists(Folder / "data/assets.old/of a developer"));
    ExpectAll("after a patch");
}

TEST_F(DeviceLife, HealsWhatTheDiskLost) {
    Publish("one");
    Start();
    const std::string pack = Folder / "data/paks/field_kr.pak";
    FileHandle(pack, FileHandle::Mode::Append).Truncate(40'000);
    Start();
    ExpectAll("after a pack was cut short");
    EXPECT_TRUE(Logged("2 to download")) << End.Log;
    Files::Replace(Folder / "data/paks/cars.idx", "KQPK1 and no more");
    Start();
    ExpectAll("after an index was damaged");
    EXPECT_TRUE(Logged("2 to download")) << End.Log;
    Files::Delete(Folder / "data/paks/cars.idx");
    Start();
    ExpectAll("after an index was lost");
    Start();
    EXPECT_TRUE(Logged("up to date"));

    // Only a repair finds bytes that changed in place.
    FileHandle(pack, FileHandle::Mode::Append).WriteAt(45'000, MadeUpBytes("spoilt", 10));
    Files::Replace(Folder / "data/assets/sound/fx.json", MadeUpBytes("spoilt", 3000));
    Start({.Repairs = true});
    ExpectAll("after a repair");

    City["cars/a.kqm"] = MadeUpBytes("new", 100);
    Publish("two");
    for (const char* name : {"data/manifest2.hash", "data/manifest2.txt"})
        std::filesystem::permissions(Folder / name, std::filesystem::perms::none);
    Start();
    ExpectAll("after a patch without the list, which the disk does not give any more");
    Start();
    EXPECT_TRUE(Logged("up to date")) << End.Log;
}

// A first run would drop the packs that a patch has changed, to make room for new ones.
TEST_F(DeviceLife, KeepsTheGameWhenTheDiskDoesNotSayWhatExists) {
    City["sound/bgm/1.mp3"] = {};
    City["cars/big"] = MadeUpBytes("big", 1'000'000);
    Publish("one");
    Start();
    City["cars/a.kqm"] = MadeUpBytes("new", 20'000);
    Publish("two");
    Start();
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path.ends_with(".pak")) response.Status = 404;
    });
    for (const int milliseconds : {100, 60'000}) {
        Start({.Room = 500'000, .CloseAfterMs = 8000, .FailLookUpsMs = milliseconds});
        EXPECT_TRUE(Logged("pak: 4 packs, 7 files")) << End.Log;  // for this start, too
        ExpectAll(fmt::format("after {} ms without an answer", milliseconds));
    }
}

TEST_F(DeviceLife, LivesWithFilesThatTheServerLacks) {
    Publish("one");
    for (int i = 0; i < 2; ++i) Start();
    const DataServer::FileMap old = City;
    City["cars/a.kqm"] = MadeUpBytes("new", 100);
    City["field/tex/lost.kqt"] = MadeUpBytes("new", 100);
    City["cars/wrong.kqm"] = MadeUpBytes("new", 100);
    Publish("two");
    // What the new textures stand in for goes only once they are there.
    const std::string here = Folder / "data/assets/field/tex/a.png",
                      lost = Folder / "data/assets/field/tex/lost.png";
    Files::CreateFolders(Files::Parent(here));
    for (const std::string& texture : {here, lost}) Files::Replace(texture, "an older kind");
    std::atomic<int> asked = 0;
    std::atomic<bool> breaks = true;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path == "/bundle" && breaks.exchange(false)) response.CutAt = 20;
        if (path == "cars/wrong.kqm") response.Body[0] ^= 1;
        if (path == "field/tex/lost.kqt") {
            ++asked;
            response.Status = 404;
        }
    });
    Start();
    EXPECT_TRUE(Logged("data: bundle broke (1): server closed")) << End.Log;
    EXPECT_EQ(asked, 1 + 3);  // a broken answer counts for nothing
    EXPECT_TRUE(Logged("patch: 2 file(s) did not come, asked again next start")) << End.Log;
    EXPECT_FALSE(Files::Exists(here));
    EXPECT_TRUE(Files::Exists(lost));
    Server.ChangeResponses({});
    // Half of a version must not pass for the one before.
    Server.Publish(old, "one");
    Start();
    ExpectAll(Device, old, "once the server has gone back");
    Publish("two");
    Start();
    EXPECT_TRUE(Logged("3 to download"));
    EXPECT_FALSE(Files::Exists(lost));
    ExpectAll("once the server has them again");
}

// ---- Starts that end anywhere, or find no room

struct DeviceLifeBroken : DeviceLife {
    DeviceLifeBroken() {
        // Each further pack, and each piece of a long file, would be more places to be killed at.
        City = RandomGameFiles(70'000);
        City.erase("field/tex/a.kqt");
        City.erase("tree/empty.txt");
    }

    // The phone with version one, and a server with version two.
    void PrepareForPatch() {
        City["cars/old.png"] = MadeUpBytes("old", 10);
        Publish("one");
        Start();
        Old = City;
        // Loose files of an older app, one of them outdated.
        for (const std::string& path : {std::string("cars/a.kqm"), std::string("ui/loose.png")}) {
            City[path] = MadeUpBytes(path, 20'000 + path.size());
            Files::CreateFolders(Files::Parent(Files::Join(Device.LooseFolder(), path)));
            Files::Replace(Files::Join(Device.LooseFolder(), path), City[path]);
        }
        City["field/kr/1.zvt"] = MadeUpBytes("new", 60'000);
        City["sound/fx.json"] = MadeUpBytes("new", 10);
        City["glass/first.png"] = MadeUpBytes("new", 5000);
        Publish("two");
    }

    // On a copy of the phone. After the broken start a file may be missing or old, but never another, and the
    // next start mends everything.
    Phone::End BreakAndMend(const Phone::Start& start) const {
        const auto copy = [](const std::string& from, const std::string& to) {
            std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
        };
        const TempFolder folder, seen;
        copy(Folder.Path, folder.Path);
        const Phone phone(folder.Path);
        const Phone::End end = Run(phone, Server, start);
        const std::string what =
            fmt::format("killed at {}, room for {}\n{}", start.KillAt, start.Room, end.Log);
        copy(folder.Path, seen.Path);  // a look at packs may already mend them
        for (const auto& [path, bytes] : Phone(seen.Path).Read(City))
            EXPECT_TRUE(bytes == City.at(path) || (Old.contains(path) && bytes == Old.at(path)))
                << path << " " << what;
        const Phone::End next = Run(phone, Server);
        ExpectAll(phone, City, what + "then\n" + next.Log);
        return end;
    }

    void KillAtEveryChange() const {
        std::atomic<long> next = 1;
        std::atomic<bool> isKilled = true;
        WorkerPool(8).ForEach(8, [&](int) {
            while (isKilled)
                if (!BreakAndMend({.KillAt = next++}).IsKilled) isKilled = false;
        });
        EXPECT_GT(next, 30);
    }

    DataServer::FileMap Old;
};

TEST_F(DeviceLifeBroken, FirstRunKilledAnywhere) {
    Publish("one");
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, FirstRunOverOldPacksKilledAnywhere) {
    Publish("one");
    Start();
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    Old = City;
    City["field/kr/1.zvt"] = MadeUpBytes("new", 50'000);
    City["field/kr/0.zvt"] = MadeUpBytes("first", 100);
    City["sound/fx.json"] = MadeUpBytes("new", 3000);
    Publish("two");
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, PatchAndMigrationKilledAnywhere) {
    PrepareForPatch();
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, HealingOfACutPackKilledAnywhere) {
    City["field/kr/3.zvt"] = MadeUpBytes("3", 50'000);
    City["field/kr/4.zvt"] = MadeUpBytes("4", 50'000);
    Publish("one");
    Start();
    Old = City;
    FileHandle(Folder / "data/paks/field_kr.pak", FileHandle::Mode::Append).Truncate(110'000);
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, PatchAndMigrationOnAFullDisk) {
    PrepareForPatch();
    WorkerPool(8).ForEach(16, [&](int i) {
        const Phone::End end = BreakAndMend({.Room = i * 4000, .IsRoomTold = false});
        EXPECT_NE(end.Log.find("No space left"), std::string::npos) << end.Log;
    });
}

}  // namespace
}  // namespace Velmora::World

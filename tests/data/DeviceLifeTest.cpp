// Downloads and patches the game data of a simulated phone. Whatever happens to the network, the disk and the
// process, each file must have the server's content in the end.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Random.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataBundles.h"
#include "data/store/PackIndex.h"
#include "data/store/PackStore.h"
#include "data/store/ShortHash.h"
#include "standins/files/RandomGameFiles.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/Phone.h"
#include "tests/support/Soak.h"

namespace Velmora::World {
namespace {

using Demo::DataServer, Demo::MadeUpBytes, Demo::RandomGameFiles, Demo::Phone;
using Testing::TempFolder;

struct DeviceLife : testing::Test {
    // Starts the app on a phone. Fails the test if it ends with an error.
    static Phone::End Run(const Phone& phone, const DataServer& server, const Phone::Start& start = {}) {
        Phone::End end = phone.Run(server, start);
        EXPECT_TRUE(end.Code == 0 || end.IsKilled) << "exit code " << end.Code << "\n" << end.Log;
        return end;
    }
    void Start(const Phone::Start& start = {}) { End = Run(Device, Server, start); }

    // Expects that the phone has all these files. `what` is added to the failure messages.
    static void ExpectAll(const Phone& phone, const DataServer::FileMap& files, const std::string& what) {
        EXPECT_FALSE(PackStore(phone.PacksFolder()).HasLostFiles()) << what;
        DataServer::FileMap found = phone.Read(files);
        for (const auto& [path, bytes] : files)
            EXPECT_TRUE(found.contains(path) && found[path] == bytes) << path << " " << what;
    }
    void ExpectAll(const std::string& what) { ExpectAll(Device, City, what + "\n" + End.Log); }

    // All files in the folder of the app, with their content.
    DataServer::FileMap FilesOfTheApp() const {
        DataServer::FileMap files;
        for (const std::string& path : Files::FilesBelow(Folder / "data"))
            files[path] = Files::ReadAll(Folder / ("data/" + path));
        return files;
    }

    // The disk space that the app uses, in bytes.
    std::int64_t UsedSpace() const {
        std::int64_t used = 0;
        for (const std::string& path : Files::FilesBelow(Folder / "data"))
            used += Files::Size(Folder / ("data/" + path));
        return used;
    }
    // Starts the app with this much free disk space. Returns how many bytes the server has sent.
    std::int64_t StartWithFreeSpace(std::int64_t freeSpace) {
        Server.TakeSentBytes();
        Start({.FreeSpace = freeSpace});
        return Server.TakeSentBytes();
    }
    // For Phone::Start::CloseWhen: whether this many tries of the first download have failed.
    std::function<bool()> HasFailed(int tries) {
        const auto reports = std::make_shared<std::atomic<int>>(0);  // the app sends one after each try
        Server.ChangeResponses([reports](const std::string& path, DataServer::Response&) {
            *reports += path.starts_with("/perf");
        });
        return [reports, tries] { return *reports >= tries; };
    }
    // Starts the app and returns the texts of its progress screen.
    std::string StartAndReadScreen(Phone::Start start) {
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

TEST_F(DeviceLife, DownloadsAllFilesOnceThenOnlyChanges) {
    // The server has a pack for newer versions of the app. This version reads sounds only from loose files.
    Server.PackOf = [](std::string_view path) {
        return path.starts_with("sound/") ? std::optional<std::string>("sound") : PackGroup(path);
    };
    const auto looseSound = [this] { return Files::ReadAll(Device.LooseFolder() + "/sound/fx.json"); };
    Publish("one");
    Start();
    ExpectAll("after the first run");
    EXPECT_EQ(looseSound(), City["sound/fx.json"]);
    EXPECT_TRUE(Logged("game data in: 9 files"));
    Server.TakeRequests();

    Start();
    auto requests = Server.TakeRequests();
    ASSERT_EQ(requests.size(), 2u);
    EXPECT_TRUE(requests[0].starts_with("/manifest2?v=kqt,zvt&have=one-")) << requests[0];
    EXPECT_TRUE(requests[1].starts_with("/perf LOG Log: patch Test: up to date (one-")) << requests[1];

    City["field/kr/1.zvt"] = MadeUpBytes("new", 60'000);
    City["sound/fx.json"] = MadeUpBytes("new", 10);
    City["cars/new/lamp/1.png"] = MadeUpBytes("new", 5000);
    City.erase("field/tex/a.kqt");
    Publish("two");
    Start();
    ExpectAll("after a patch");
    EXPECT_EQ(looseSound(), City["sound/fx.json"]);
    // The parts of a car are found by their folders, although the files are packed.
    EXPECT_TRUE(Files::FolderExists(Device.LooseFolder() + "/cars/new/lamp"));
    EXPECT_TRUE(Logged("patch: 9 files on the server (kqt,zvt), 3 to download (0.1 MB)")) << End.Log;
    Start();
    EXPECT_TRUE(Logged("patch: data up to date (two-"));
}

TEST_F(DeviceLife, DownloadsNothingIfTheServersFilesAreNoCompleteGame) {
    City.erase("cars.txt");
    Publish("one");
    Start({.CloseWhen = HasFailed(1)});
    EXPECT_TRUE(Logged("manifest2 without cars.txt or without a city")) << End.Log;
    EXPECT_LT(Server.TakeSentBytes(), 10'000);
}

TEST_F(DeviceLife, StartsTheGameWhileTheServerHasNotConfirmedTheReport) {
    Publish("one");
    Start();
    const auto isOver = std::make_shared<std::atomic<bool>>(false);  // the server may use it after the test
    Server.ChangeResponses([isOver](const std::string& path, DataServer::Response&) {
        if (path.starts_with("/perf")) isOver->wait(false);
    });
    Start({.CloseWhen = [this] {
        return Files::ReadText(Folder / "log").find("the game begins") != std::string::npos;
    }});
    EXPECT_TRUE(Logged("the game begins while the report is being sent")) << End.Log;
    *isOver = true;
    isOver->notify_all();
}

TEST_F(DeviceLife, CanBeClosedAtAnyMoment) {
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

TEST_F(DeviceLife, DoesNotMistakeAPatchedPackForTheServersPack) {
    Publish("one");
    Start();
    const DataServer::FileMap old = City;
    City["cars/a.kqm"] = MadeUpBytes("new", 20'000);
    Publish("two");
    Start();
    // The server returns to the old version. The phone needs a first download, but still has its packs.
    City = old;
    Publish("one");
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    Start();
    ExpectAll("after a second first run");
}

// Otherwise, the packs would arrive so slowly over a slow connection that the app would stop using the CDN.
TEST_F(DeviceLife, DownloadsALargeListBeforeItsPack) {
    for (int i = 0; i < 1000; ++i) City[fmt::format("field/kr/{:040}.zvt", i)] = {1};
    Publish("one");
    std::atomic<bool> hasList = false, isPackEarly = false;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response&) {
        if (path == "/paks/field_kr.list") {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            hasList = true;
        }
        if (path == "/paks/field_kr.pak") isPackEarly = !hasList;
    });
    Start();
    EXPECT_TRUE(hasList);
    EXPECT_FALSE(isPackEarly);
}

TEST_F(DeviceLife, AcceptsPacksWhoseFilesAreInAnotherOrder) {
    Server.HasUnsortedPacks = true;
    Publish("one");
    // Somebody copies a new version to the server, and only this index has arrived yet. Its files have the
    // same sizes as before, but other places.
    PackIndexWriter newIndex(2, 0);
    newIndex.Add({"cars/a.kqm", 0, 20'000});
    newIndex.Add({"cars/b.kqm", 20'000, 0});
    std::atomic<int> listsToRefuse = 0, cityPacks = 0;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path == "/paks/cars.idx") response.Body = newIndex.Bytes();
        if (path == "/paks/tree.list" && listsToRefuse-- > 0) response.Status = 503;
        if (path == "/paks/field_kr.pak") ++cityPacks;
    });
    // A second try must also check the packs of the first one.
    for (const int failedTries : {0, 1}) {
        listsToRefuse = failedTries;
        cityPacks = 0;
        const TempFolder folder;
        const Phone phone(folder.Path);
        End = Run(phone, Server);
        ExpectAll(phone, City, End.Log);
        EXPECT_EQ(listsToRefuse, -1) << "there were more or fewer tries than expected\n" << End.Log;
        EXPECT_EQ(cityPacks, 1) << "a complete pack was downloaded again\n" << End.Log;
        // Three loose files, and the one that is wrong in its pack.
        EXPECT_TRUE(Logged("9 files (kqt,zvt), 4 to download")) << End.Log;
    }
}

// Otherwise, the player would pay for most of the game twice.
TEST_F(DeviceLife, StopsDownloadingPacksThatTheServerHasReplaced) {
    City = RandomGameFiles(10'000);
    const auto changeAllPacks = [this](const std::string& version) {
        for (const char* group : {"cars", "decals", "effect", "glass", "lamps", "person", "plates", "tree",
                                  "ui", "ui4x", "wheels", "xref"})
            City[fmt::format("{}/big", group)] = MadeUpBytes(version + group, 300'000);
        Publish(version);
    };
    changeAllPacks("one");
    std::mutex packMutex;  // lets no pack arrive while the server publishes
    std::atomic<int> packs = 0;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response&) {
        if (!path.ends_with(".pak")) return;
        const std::scoped_lock lock(packMutex);
        if (packs == 2) changeAllPacks("two");
        ++packs;
    });
    Start();
    ASSERT_GT(packs, 2);
    ExpectAll("after the first run");
    // The game has 3.7 MB. Until the app notices the new version, it requests at most eight packs of 0.3 MB.
    EXPECT_LT(Server.TakeSentBytes(), 6'300'000) << End.Log;
}

TEST_F(DeviceLife, DoesNotMixVersionsIfTheServerPublishesDuringADownload) {
    Publish("one");
    std::atomic<bool> hasPublished = false, breaks = true;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        // The phone gets the list and the first half of the pack from version one, the rest from version two.
        if (path == "/paks/field_kr.list" && !hasPublished) {
            // The new version of the pack has the same length, because two of its files swap their contents.
            std::swap(City["field/kr/1.zvt"], City["field/kr/2.zvt"]);
            Publish("two");
            hasPublished = true;
            hasPublished.notify_all();
        }
        if (path != "/paks/field_kr.pak" || !breaks.exchange(false)) return;
        hasPublished.wait(false);
        response.CutAt = 50'000;
    });
    Start();
    ASSERT_TRUE(hasPublished);
    EXPECT_FALSE(Logged("timed out")) << "the list was only requested after the pack\n" << End.Log;
    EXPECT_TRUE(Logged("field_kr.idx: does not match its list")) << End.Log;
    ExpectAll("after the first run");
}

TEST_F(DeviceLife, GivesUpAPackThatTheServerNoLongerHas) {
    Publish("one");
    City.erase("field/kr/2.zvt");
    City["field/kr/1.zvt"] = MadeUpBytes("short", 100);
    std::atomic<bool> publishes = true, hasPublished = false;
    std::promise<void> indexRequested;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path == "/paks/field_kr.idx" && !hasPublished) indexRequested.set_value();
        if (path != "/paks/field_kr.pak" || !publishes.exchange(false)) return;
        // Otherwise the index of the next version could be the first fault that the device notices.
        indexRequested.get_future().wait_for(std::chrono::seconds(30));
        response.CutAt = 50'000;  // the next version of the pack is shorter than this
        Publish("two");
        hasPublished = true;
    });
    Start();  // must succeed within a minute
    ASSERT_TRUE(hasPublished);
    EXPECT_TRUE(Logged("416")) << End.Log;
    ExpectAll("after the first run");
}

TEST_F(DeviceLife, DownloadsPacksAgainThatArriveWrong) {
    City["ui/a.png"] = MadeUpBytes("ui", 50'000);
    Publish("one");
    // Partial packs of an interrupted download. One is longer than the whole pack.
    const auto addPart = [this](const std::string& group, const ByteBuffer& pack, std::size_t size) {
        const std::string part = Folder / ("data/paks/" + group + ".pak.part");
        Files::CreateFolders(Files::Parent(part));
        ByteBuffer bytes = pack;
        bytes.resize(size);
        Files::Replace(part, bytes);
        Files::Replace(part + ".hash", ShortHash(pack));
    };
    addPart("cars", City["cars/a.kqm"], 20'001);
    addPart("ui", City["ui/a.png"], 10'000);
    std::atomic<bool> isFirstUi = true, isFirstTexture = true;
    std::atomic<int> cityRequests = 0;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        // The server sends the whole pack instead of the missing rest. At first, not even that arrives.
        if (path == "/paks/ui.pak") {
            response.IgnoresRange = true;
            if (isFirstUi.exchange(false)) response.CutAt = 5000;
        }
        if (path == "/paks/field_kr.pak") {
            const int request = ++cityRequests;
            if (request == 1) {
                response.IgnoresRange = true;
                response.Body = MadeUpBytes("a page about maintenance", 500);
            }
            if (request == 2) response.Status = 429;
        }
        if (path == "/paks/field_tex.pak" && isFirstTexture.exchange(false)) response.Body[1000] ^= 1;
    });
    Start();
    for (const char* error : {"cars.pak: 20001 of 20000 bytes", "data download: HTTP/1.1 200 OK, again",
                              "data download: HTTP/1.1 429 Not here, again", "field_tex.pak came wrong ("})
        EXPECT_TRUE(Logged(error)) << error << "\n" << End.Log;
    EXPECT_FALSE(Logged("field_kr.pak came wrong")) << End.Log;
    EXPECT_FALSE(Logged("download broke, again")) << "the same bytes were requested without a pause\n"
                                                  << End.Log;
    ExpectAll("after the first run");
}

// Otherwise, the player may pay for the same data every 5 seconds, until the server is repaired.
TEST_F(DeviceLife, WaitsLongerAfterEachDownloadInVain) {
    Publish("one");
    std::atomic<int> tries = 0;  // that have ended
    std::atomic<int> packs = 0;  // that the server has sent
    std::atomic<std::int64_t> lastFailure = Clock::Milliseconds(), longestPause = 0;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path.starts_with("/manifest2"))
            longestPause = std::max<std::int64_t>(longestPause, Clock::Milliseconds() - lastFailure);
        if (path.starts_with("/perf")) {  // the app sends a report after each try
            lastFailure = Clock::Milliseconds();
            ++tries;
        }
        // A wrong pack counts even if the first error is that the server is too busy to send its list.
        if (path == "/paks/cars.pak") {
            ++packs;
            if (tries < 2) response.Body[0] ^= 1;
        }
        if (tries == 0 && path == "/paks/cars.list") response.Status = 503;
        if (tries == 1 && path == "/paks/cars.list") response.Status = 404;
    });
    Start();
    EXPECT_GE(longestPause, 9'500) << End.Log;
    EXPECT_EQ(packs, 2) << "the pack was downloaded although its list was missing\n" << End.Log;
    ExpectAll("once the server is repaired");
}

TEST_F(DeviceLife, FinishesAPatchInStepsWhenTheDiskGetsSpace) {
    Publish("one");
    Start();
    for (int i = 0; i < 10; ++i)
        City[fmt::format("cars/new{}.kqm", i)] = MadeUpBytes(std::to_string(i), 400'000);
    Publish("two");
    int starts = 1;
    // Before each start, the player frees enough space for a third of the patch.
    const Phone::Start third = {.FreeSpace = 1'400'000, .IsFreeSpaceKnown = false};
    for (Start(third); Logged("asked again next start") || Logged("playing with the data as it is");
         ++starts) {
        ASSERT_LT(starts, 4) << End.Log;
        Start(third);
    }
    ExpectAll("after a patch in pieces");
    // Files that are missing from the saved list are not downloaded again if the phone has them.
    Files::Delete(Folder / "data/manifest2.hash");
    Files::Replace(Folder / "data/manifest2.txt", std::string_view());
    Start();
    EXPECT_TRUE(Logged(" 0 to download")) << End.Log;
    EXPECT_LT(Files::Size(Folder / "data/paks/cars.pak"), 4'100'000);
}

TEST_F(DeviceLife, DownloadsNothingOfAPatchThatDoesNotFitOnTheDisk) {
    Server.HasCdn = true;
    for (const char* song : {"2", "3"})
        City[fmt::format("sound/bgm/{}.mp3", song)] = MadeUpBytes(song, 2'000'000);
    Publish("one");
    for (int i = 0; i < 2; ++i) Start();
    const DataServer::FileMap before = FilesOfTheApp();
    City["cars/new.kqm"] = MadeUpBytes("new", 1'500'000);
    City["cars/newer.kqm"] = MadeUpBytes("newer", 2'500'000);
    City["sound/bgm/1.mp3"] = MadeUpBytes("as long as the old one", 2'000'000);
    City["sound/bgm/3.mp3"] = MadeUpBytes("much smaller than the old one", 100);
    Publish("two");
    for (int i = 0; i < 2; ++i) {
        EXPECT_LT(StartWithFreeSpace(4'000'000), 10'000);
        EXPECT_TRUE(Logged("1.9 MB of room are missing")) << End.Log;
        EXPECT_TRUE(FilesOfTheApp() == before) << End.Log;
    }
    const std::string shown = StartAndReadScreen({.FreeSpace = 4'000'000});
    EXPECT_NE(shown.find("พื้นที่ว่างในเครื่องไม่พอ - เล่นด้วยข้อมูลเดิม  กรุณาเพิ่มพื้นที่ว่างอีก 2 MB"), std::string::npos)
        << shown;
    EXPECT_LT(StartWithFreeSpace(6'010'000), 6'010'000);
    ExpectAll("with space for all new files, and for the old and new version of one replaced file");

    for (const char* song : {"sound/bgm/1.mp3", "sound/bgm/2.mp3"}) City[song] = MadeUpBytes(song, 2'000'000);
    Publish("three");
    EXPECT_LT(StartWithFreeSpace(2'010'000), 4'010'000);
    ExpectAll("with space for one of the two files that replace older ones");
}

TEST_F(DeviceLife, HashesAllFilesOnlyOnceForAPatchThatDoesNotFit) {
    Publish("one");
    Start();
    Files::Delete(Folder / "data/manifest2.txt");  // as after a repair
    const std::size_t oldFileCount = City.size();
    City["cars/new.kqm"] = MadeUpBytes("new", 1'500'000);
    Publish("two");
    Start({.FreeSpace = 1'000'000});
    EXPECT_TRUE(Logged("of room are missing")) << End.Log;
    const DataList savedList = DataBundles::Parse(Files::ReadText(Folder / "data/manifest2.txt"));
    EXPECT_EQ(savedList.size(), oldFileCount);
    EXPECT_FALSE(savedList.contains("cars/new.kqm"));
}

TEST_F(DeviceLife, DownloadsNothingIfTheGameDoesNotFitOnTheDisk) {
    for (const char* group : {"cars", "lamps", "tree"})
        City[fmt::format("{}/big", group)] = MadeUpBytes(group, 1'000'000);
    Publish("one");
    const std::string shown = StartAndReadScreen({.FreeSpace = 5'000'000, .CloseWhen = HasFailed(2)});
    EXPECT_NE(shown.find("กรุณาเพิ่มพื้นที่ว่างอีก 2 MB"), std::string::npos) << shown;
    EXPECT_LT(Server.TakeSentBytes(), 10'000);
    EXPECT_EQ(UsedSpace(), 0);
    const auto requests = Server.TakeRequests();
    // Two lists, and a report for each of two tries. The second try checks only the disk.
    ASSERT_EQ(requests.size(), 4u);
    EXPECT_TRUE(requests[3].starts_with("/perf LOG Log: firstdata Test: try 2 FAILED")) << requests[3];
    EXPECT_NE(requests[3].find("2.0 MB of room are missing"), std::string::npos) << requests[3];
    EXPECT_LT(StartWithFreeSpace(7'100'000), 7'100'000);
    ExpectAll("with enough space");

    // New versions of packs need little free space, because the old packs are deleted first.
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    City["sound/bgm/1.mp3"] = {};
    for (const char* group : {"cars", "lamps", "tree"})
        City[fmt::format("{}/big", group)] = MadeUpBytes(std::string("new ") + group, 1'000'000);
    Publish("two");
    EXPECT_LT(StartWithFreeSpace(100'000), 3'200'000);
    ExpectAll("in place of an older version");

    // But deleting an old pack of 50 MB frees nothing if all its bytes are holes.
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    FileHandle(Device.PacksFolder() + "/cars.pak", FileHandle::Mode::Write).Truncate(50 << 20);
    Files::Replace(Device.PacksFolder() + "/cars.idx", PackIndexWriter(0, 50 << 20).Bytes());
    Start({.FreeSpace = 100'000, .CloseWhen = HasFailed(1)});
    EXPECT_TRUE(Logged("of room are missing")) << End.Log;
}

TEST_F(DeviceLife, ChangesNothingIfTheDiskHasNoSpaceForTheList) {
    for (int i = 0; i < 100; ++i) City[fmt::format("ui/{:0>240}.png", i)] = {};  // makes the list 25 KB long
    Publish("one");
    for (int i = 0; i < 2; ++i) Start();
    const DataServer::FileMap before = FilesOfTheApp();
    City["cars/new.kqm"] = MadeUpBytes("new", 5000);
    Publish("two");
    for (int i = 0; i < 2; ++i) {
        Start({.FreeSpace = 20'000, .IsFreeSpaceKnown = false});
        EXPECT_TRUE(Logged("No space left on device - playing with the data as it is")) << End.Log;
        EXPECT_TRUE(FilesOfTheApp() == before) << End.Log;
    }
    Start({.FreeSpace = 30'000});
    EXPECT_TRUE(Logged("of room are missing")) << End.Log;
    // The temporary file of an interrupted patch is deleted first, which frees its space.
    Files::Replace(Folder / "data/manifest2.txt.new", std::string(20'000, ' '));
    Start({.FreeSpace = 20'000});
    ExpectAll("once there is enough space");
}

TEST_F(DeviceLife, DoesNotDownloadAPackAgainIfOnlyItsIndexDidNotFit) {
    City["sound/bgm/1.mp3"] = {};
    for (int i = 0; i < 100; ++i) City[fmt::format("field/kr/{:0>240}.zvt", i)] = {};
    Publish("one");
    // The pack fits on the disk, but its index does not.
    Start({.FreeSpace = 2'095'000, .IsFreeSpaceKnown = false, .CloseWhen = HasFailed(1)});
    EXPECT_LT(StartWithFreeSpace(2'300'000 - UsedSpace()), 200'000);
    ExpectAll("once there is enough space for the rest");
}

TEST_F(DeviceLife, DeletesTheFilesOfInterruptedDownloads) {
    City["sound/is game data.tmp"] = {1};
    Publish("one");
    const std::string partOfPack = Folder / "data/paks/cars.pak.part";
    Files::CreateFolders(Files::Parent(partOfPack));
    const std::string partOfFile = Device.LooseFolder() + ".part/sound/old.json.part";
    Files::CreateFolders(Files::Parent(partOfFile));
    Files::Replace(partOfFile, "half a file");
    // Without packs on the server, the app can only delete the partial pack: first in a first download, then
    // in a patch.
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path == "/paks/index.txt") response.Status = 404;
    });
    for (const char* moment : {"first download", "patch"}) {
        Files::Replace(Folder / "data/paks/tree.pak", "a pack that has lost its index");
        Files::Replace(partOfPack, "half a pack");
        Files::Replace(partOfPack + ".hash", "the hash of the whole pack");
        Files::Replace(partOfPack + ".hash.tmp", "half a hash");
        Files::CreateFolders(Device.LooseFolder() + "/sound");
        Files::Replace(Device.LooseFolder() + "/sound/of the last version.json.part", "half a file");
        Files::Delete(Folder / "data/manifest2.hash");
        Start();
        for (const std::string& name : Files::FilesBelow(Folder / "data"))
            EXPECT_EQ(name.find(".part"), name.npos) << name << " after the " << moment;
    }
    ExpectAll("after both");
}

TEST_F(DeviceLife, AsksForManyFilesInBatchesAndOnlyAFewTimesInVain) {
    Server.HasCdn = true;
    City = {
        {"a/1", ByteBuffer(5 << 20)}, {"a/2", ByteBuffer(5 << 20)}, {"cars.txt", {1}}, {"field/kr/1", {}}};
    for (int i = 0; i < 500; ++i) City[fmt::format("sound/{:03}", i)] = {1};
    Publish("one");
    Server.ChangeResponses([](const std::string& path, DataServer::Response& response) {
        if (path.starts_with("/net/") || path.starts_with("/paks/")) response.Status = 404;
    });
    Start();
    ExpectAll("after the first run");
    EXPECT_TRUE(Logged("0 of 502 small, small ones not on the CDN - from our server")) << End.Log;
    std::multiset<std::ptrdiff_t> batches;
    int requestsInVain = 0;
    for (const std::string& request : Server.TakeFullRequests()) {
        if (request.starts_with("POST /bundle"))
            batches.insert(std::ranges::count(request.substr(request.find("\r\n\r\n")), '\n') - 1);
        requestsInVain += request.starts_with("GET /net/");
    }
    // Two large files do not fit into the same batch, and no batch has more than 400 files.
    EXPECT_EQ(batches, (std::multiset<std::ptrdiff_t>{1, 103, 400}));
    EXPECT_LT(requestsInVain, 100);
}

TEST_F(DeviceLife, KeepsOnlyUndamagedFilesFromTheCdn) {
    Server.HasCdn = true;
    Publish("one");
    std::atomic<int> damaged = 0;
    std::atomic<bool> isBigFileRequested = false, isParallel = true;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path.ends_with("/1.mp3")) isBigFileRequested = true;
        // Delays the small file until the big one is requested, because the app must request both in
        // parallel.
        if (path.ends_with("/fx.json")) {
            for (int i = 0; i < 500 && !isBigFileRequested; ++i)
                std::this_thread::sleep_for(std::chrono::milliseconds(10));
            isParallel = isBigFileRequested.load();
        }
        if (path.starts_with("/net/") && (path.ends_with("field_kr.pak") || path.ends_with("/fx.json"))) {
            ++damaged;
            response.Body[1000] ^= 1;
        }
    });
    Start();
    ExpectAll("after the first run");
    EXPECT_EQ(damaged, 2);
    EXPECT_TRUE(isParallel);
    EXPECT_TRUE(Logged("cdn: field_kr.pak: wrong content (")) << End.Log;
    EXPECT_TRUE(Logged("cdn: 2 of 3 files from the CDN (1 of 1 big, 1 of 2 small; cdn ")) << End.Log;
    const auto requests = Server.TakeRequests();
    EXPECT_EQ(std::ranges::count(requests, "/bundle"), 1);  // for the damaged loose file
    EXPECT_EQ(std::ranges::count(requests, "/paks/cars.pak"), 0);
}

TEST_F(DeviceLife, StoresOnlyLooseFilesOnAComputer) {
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

TEST_F(DeviceLife, DownloadsLostAndDamagedFilesAgain) {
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

    // A pack that the disk does not let the app repair must not stop the patch of all others.
    Files::Delete(Folder / "data/paks/cars.idx");
    Files::CreateFolders(Folder /
                         "data/paks/cars.pakhash");  // deleting this file fails, because it is a folder
    City["field/kr/1.zvt"] = MadeUpBytes("new", 60'000);
    Publish("two");
    std::atomic<int> downloadsInVain = 0;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response&) {
        downloadsInVain += path.starts_with("cars/");
    });
    Start();
    EXPECT_EQ(Device.Read(City)["field/kr/1.zvt"], City["field/kr/1.zvt"]) << End.Log;
    EXPECT_EQ(downloadsInVain, 0);
    Server.ChangeResponses({});
    Files::DeleteTree(Folder / "data/paks/cars.pakhash");
    Start();
    ExpectAll("once the pack can be repaired");

    // Older versions of the app stored all files as loose ones.
    for (const auto& [path, bytes] : City) {
        Files::CreateFolders(Files::Parent(Device.LooseFolder() + "/" + path));
        Files::Replace(Device.LooseFolder() + "/" + path, bytes);
    }
    Files::DeleteTree(Device.PacksFolder());
    Start();
    ExpectAll("after an update from an older version");
    EXPECT_TRUE(Logged("up to date")) << End.Log;
    Files::DeleteTree(Device.PacksFolder());
    Start();
    ExpectAll("after the phone was restored from a backup without the packs");

    // A newer version of the app had the sounds in a pack.
    PackIndexWriter index(1, 0);
    index.Add({"sound/fx.json", 0, 3000});
    Files::Replace(Device.PacksFolder() + "/sound.idx", index.Bytes());
    Files::Rename(Device.LooseFolder() + "/sound/fx.json", Device.PacksFolder() + "/sound.pak");
    Start();
    EXPECT_TRUE(Files::Exists(Device.LooseFolder() + "/sound/fx.json")) << End.Log;
    ExpectAll("after the return from a newer version");
    Start();
    EXPECT_TRUE(Logged("up to date")) << End.Log;

    // Only a repair finds files whose content has changed on the disk.
    FileHandle(pack, FileHandle::Mode::Append).WriteAt(45'000, MadeUpBytes("spoilt", 10));
    Files::Replace(Folder / "data/assets/sound/fx.json", MadeUpBytes("spoilt", 3000));
    Start({.Repairs = true});
    ExpectAll("after a repair");
}

// If the app took the files for missing, it would start a first download, which deletes patched packs to free
// space.
TEST_F(DeviceLife, KeepsTheGameWhenTheDiskCannotSayWhichFilesExist) {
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
    const DataServer::FileMap before = FilesOfTheApp();
    Start({.FreeSpace = 500'000, .CloseAfterMs = 12'000, .FailLookUpsMs = 60'000});
    EXPECT_TRUE(FilesOfTheApp() == before && !Logged("doing without")) << End.Log;  // the start has waited
    Start({.FreeSpace = 500'000, .FailLookUpsMs = 500});
    EXPECT_TRUE(Logged("pak: 4 packs, 7 files")) << End.Log;
    ExpectAll("after the disk has failed for a moment");
}

TEST_F(DeviceLife, FinishesAFirstDownloadAlthoughTheOldDataCannotBeDeleted) {
    Publish("one");
    Start();
    Files::Delete(Device.LooseFolder() + "/cars.txt");
    std::filesystem::permissions(Device.LooseFolder() + "/sound", std::filesystem::perms::none);
    Start();
    ExpectAll("after a second first run");
    std::filesystem::permissions(Device.LooseFolder() + ".replaced-by-download/sound",
                                 std::filesystem::perms::owner_all);
}

TEST_F(DeviceLife, ResumesAFirstDownloadOnceTheDiskAnswers) {
    Publish("one");
    Start();
    // As if the app had been closed before the last step of the download, which had replaced many files of an
    // old pack.
    Files::Rename(Device.LooseFolder(), Device.LooseFolder() + ".part");
    constexpr std::int64_t size = 20'000, dead = 40 << 20;
    PackIndexWriter index(2, dead);
    index.Add({"cars/a.kqm", 0, size});
    index.Add({"cars/b.kqm", size, 0});
    Files::Replace(Device.PacksFolder() + "/cars.idx", index.Bytes());
    FileHandle(Device.PacksFolder() + "/cars.pak", FileHandle::Mode::Append).Truncate(size + dead);
    Server.TakeRequests();
    Start({.FailAllButChangesMs = 1500});
    ExpectAll("after the second start");
    for (const std::string& request : Server.TakeRequests())
        EXPECT_FALSE(request.ends_with(".pak") || request == "/bundle") << request;
}

// Files that stay unreadable while the disk can read others are damaged. If it can read none of them, it must
// read a new one.
TEST_F(DeviceLife, ReplacesDamagedFilesOnce) {
    namespace fs = std::filesystem;
    Publish("one");
    Start();
    City["cars/a.kqm"] = MadeUpBytes("new", 100);
    Publish("two");
    struct Case {
        std::vector<std::string> Damaged;
        const char* Expected;
    };
    const std::vector<Case> cases = {
        {{"paks/cars.idx", "paks/cars.list", "paks/cars.pak", "paks/cars.pakhash"}, " 2 to download"},
        {{"paks/cars.idx", "paks/field_kr.idx", "paks/tree.idx"}, " to download"},
        {{"manifest2.txt", "assets/cars.txt"}, " 2 to download"},
        {{"paks"}, "playing with the data as it is"},
        {{"assets"}, " 1 to download"},
        {Files::FilesBelow(Folder / "data"), " 9 to download"}};
    const auto count = static_cast<int>(cases.size());
    WorkerPool(count).ForEach(count, [&](int i) {
        const auto& [damaged, expected] = cases[static_cast<std::size_t>(i)];
        const TempFolder folder;
        fs::copy(Folder.Path, folder.Path, fs::copy_options::recursive);
        const std::string first = folder / ("data/" + damaged.front());
        const bool isFolder = fs::is_directory(first);
        for (const std::string& name : damaged) fs::permissions(folder / ("data/" + name), fs::perms::none);
        const Phone phone(folder.Path);
        const Phone::End end = Run(phone, Server);  // takes 10 s
        EXPECT_NE(end.Log.find(expected), std::string::npos) << first << "\n" << end.Log;
        if (isFolder) {  // the game has started without this folder, and changed nothing in it
            EXPECT_TRUE(Files::Exists(folder / "data/manifest2.txt")) << "would hash all files of " << first;
            fs::permissions(first, fs::perms::owner_all);
            Run(phone, Server);
        }
        ExpectAll(phone, City, fmt::format("{} was damaged\n{}", first, end.Log));
        EXPECT_NE(Run(phone, Server).Log.find("up to date"), std::string::npos) << first;
    });
}

TEST_F(DeviceLife, KeepsNewFilesWhileTheDiskCannotReadTheSavedList) {
    Publish("one");
    Start();
    // A patch has replaced this loose file by one in a pack, and could not delete it.
    Files::Replace(Device.LooseFolder() + "/cars/a.kqm", "an older version");
    const std::string list = Folder / "data/manifest2.txt";
    Server.ChangeResponses([](const std::string&, auto&) { throw IoException("offline"); });
    std::filesystem::permissions(list, std::filesystem::perms::none);
    Start();
    std::filesystem::permissions(list, std::filesystem::perms::owner_all);
    ExpectAll("after a start without the list");
    EXPECT_FALSE(Logged("doing without this file")) << "each start waits 10 s for the list\n" << End.Log;
}

TEST_F(DeviceLife, StartsTheGameWithoutFilesThatTheServerLacks) {
    Publish("one");
    for (int i = 0; i < 2; ++i) Start();
    const DataServer::FileMap old = City;
    City["cars/a.kqm"] = MadeUpBytes("new", 100);
    City["field/tex/lost.kqt"] = MadeUpBytes("new", 100);
    City["cars/wrong.kqm"] = MadeUpBytes("new", 100);
    Publish("two");
    // Textures in an older format are only deleted once the phone has them in the new one.
    const std::string replacedTexture = Folder / "data/assets/field/tex/a.png";
    const std::string neededTexture = Folder / "data/assets/field/tex/lost.png";
    Files::CreateFolders(Files::Parent(replacedTexture));
    for (const std::string& texture : {replacedTexture, neededTexture})
        Files::Replace(texture, "an older format");
    std::atomic<int> requests = 0;
    std::atomic<bool> breaks = true;
    Server.ChangeResponses([&](const std::string& path, DataServer::Response& response) {
        if (path == "/bundle" && breaks.exchange(false)) response.CutAt = 20;
        if (path == "cars/wrong.kqm") response.Body[0] ^= 1;
        if (path == "field/tex/lost.kqt") {
            ++requests;
            response.Status = 404;
        }
    });
    Start();
    EXPECT_TRUE(Logged("data: bundle broke (1): server closed")) << End.Log;
    EXPECT_EQ(requests, 1 + 3);  // the broken response does not count as one of the three tries
    EXPECT_TRUE(Logged("patch: 2 file(s) did not come, asked again next start")) << End.Log;
    EXPECT_FALSE(Files::Exists(replacedTexture));
    EXPECT_TRUE(Files::Exists(neededTexture));
    Server.ChangeResponses({});
    // The phone has only a part of version two. It must not take its data for version one.
    Server.Publish(old, "one");
    Start();
    ExpectAll(Device, old, "once the server has gone back");
    Publish("two");
    Start();
    EXPECT_TRUE(Logged("3 to download"));
    EXPECT_FALSE(Files::Exists(neededTexture));
    ExpectAll("once the server has them again");
}

// ---- Starts that are killed, or that fill the disk

struct DeviceLifeBroken : DeviceLife {
    DeviceLifeBroken() {
        // A small city keeps the tests short: each further pack, and each piece of a long file, adds changes
        // to the disk, and the tests kill the app at each of them.
        City = RandomGameFiles(70'000);
        City.erase("field/tex/a.kqt");
        City.erase("tree/empty.txt");
    }

    // Gives the phone version one, and the server version two.
    void PrepareForPatch() {
        City["cars/old.png"] = MadeUpBytes("old", 10);
        Publish("one");
        Start();
        Old = City;
        // Adds loose files, as older versions of the app stored them.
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

    // Copies the phone and starts the app there, with the given faults. Afterwards, files may be missing or
    // have their old version, but no other content. Expects that the next start, without faults, repairs
    // everything. Returns how the first start ended.
    Phone::End StartWithFaultsAndRepair(const Phone::Start& start) const {
        const auto copy = [](const std::string& from, const std::string& to) {
            std::filesystem::copy(from, to, std::filesystem::copy_options::recursive);
        };
        const TempFolder folder, copyToRead;
        copy(Folder.Path, folder.Path);
        const Phone phone(folder.Path);
        const Phone::End end = Run(phone, Server, start);
        const std::string what =
            fmt::format("killed at change {}, {} bytes free\n{}", start.KillAt, start.FreeSpace, end.Log);
        // Reads another copy, because opening the packs may already repair them.
        copy(folder.Path, copyToRead.Path);
        for (const auto& [path, bytes] : Phone(copyToRead.Path).Read(City))
            EXPECT_TRUE(bytes == City.at(path) || (Old.contains(path) && bytes == Old.at(path)))
                << path << " " << what;
        const Phone::End next = Run(phone, Server);
        ExpectAll(phone, City, what + "then\n" + next.Log);
        return end;
    }

    // Kills the app at its first change to the disk, then at its second one, and so on until it ends by
    // itself.
    void KillAtEveryChange() const {
        std::atomic<long> nextChange = 1;
        std::atomic<bool> isKilled = true;
        WorkerPool(8).ForEach(8, [&](int) {
            while (isKilled)
                if (!StartWithFaultsAndRepair({.KillAt = nextChange++}).IsKilled) isKilled = false;
        });
        EXPECT_GT(nextChange, 30);
    }

    DataServer::FileMap Old;
};

TEST_F(DeviceLifeBroken, RecoversFromAFirstDownloadKilledAtAnyChange) {
    Publish("one");
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, RecoversFromADownloadOverOldPacksKilledAtAnyChange) {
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

TEST_F(DeviceLifeBroken, RecoversFromAPatchKilledAtAnyChange) {
    PrepareForPatch();
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, RecoversFromARepairOfAShortPackKilledAtAnyChange) {
    City["field/kr/3.zvt"] = MadeUpBytes("3", 50'000);
    City["field/kr/4.zvt"] = MadeUpBytes("4", 50'000);
    Publish("one");
    Start();
    Old = City;
    FileHandle(Folder / "data/paks/field_kr.pak", FileHandle::Mode::Append).Truncate(110'000);
    KillAtEveryChange();
}

TEST_F(DeviceLifeBroken, RecoversFromAPatchOnAFullDisk) {
    PrepareForPatch();
    WorkerPool(8).ForEach(16, [&](int i) {
        const Phone::End end = StartWithFaultsAndRepair({.FreeSpace = i * 4000, .IsFreeSpaceKnown = false});
        EXPECT_NE(end.Log.find("No space left"), std::string::npos) << end.Log;
    });
}

}  // namespace
}  // namespace Velmora::World

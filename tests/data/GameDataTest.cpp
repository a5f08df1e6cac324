// Tests of GameData with the pack store switched on: start words, files, textures, and whether the game can
// start.
#include "data/GameData.h"
#include "data/StartWords.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <future>
#include <thread>

#include "base/Clock.h"
#include "base/Errors.h"
#include "base/Settings.h"
#include "base/WorkerPool.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/DataStart.h"
#include "data/delivery/DataUnpack.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "standins/phone/DiskFaults.h"
#include "standins/servers/DataServer.h"
#include "tests/data/TestPaks.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using Platform::App;

// Each test gets a temporary folder of its own, which serves as the app's data folder and holds
// the root of the loose files. The two picture folders exist from the start, so tests can put
// files there without creating them.
struct GameDataTest : testing::Test {
    GameDataTest() {
        Testing::UsePaks();
        App::DataFolder = Folder.Path;
        GameData::SetRoot(Folder / "root");
        Files::CreateFolders(Folder / "root/ui");
        Files::CreateFolders(Folder / "root/ui4x");
    }
    // The resources go back first, so that the reload no longer sees the start words that a test
    // has set.
    ~GameDataTest() override {
        Platform::Resources::Restore();
        GameData::ReloadArgs();
    }

    Testing::TempFolder Folder;
};

using Words = std::vector<std::string>;

TEST_F(GameDataTest, ReadsStartWordsOnlyFromThePackagedFile) {
    App::CommandLine = {"game", "-fxlog", "plain"};
    Files::Replace(Folder / "config.txt", "-cheat");
    Testing::SetStartWords("-online  host\n\t-pak\r\n");
    // Before the main thread has read the start words, another thread gets only the program name.
    // After the read below, other threads get all four words: the program name and the three from
    // the packaged text, split at spaces, tabs and line breaks.
    std::thread([] { EXPECT_EQ(GameData::Args(), Words{"game"}); }).join();
    const Testing::CaughtLog log;
    EXPECT_EQ(GameData::Args(), (Words{"game", "-online", "host", "-pak"}));
    EXPECT_TRUE(log.Last().ends_with(": cmd -fxlog, config.txt (not read)")) << log.Last();
    EXPECT_EQ(GameData::StoreIgnored(), (Words{"cmd -fxlog", "config.txt (not read)"}));
    std::thread([] { EXPECT_EQ(GameData::Args().size(), 4u); }).join();
    GameData::SetStoreIgnored({"other"});
    EXPECT_EQ(GameData::StoreIgnored(), Words{"other"});
}

TEST_F(GameDataTest, FindsTheDataServerInTheStartWords) {
    // The word after -online wins over the one after -server, wherever they stand. In the third
    // case -online is followed by another switch, so there is no host at all, and -server is not
    // used in its place.
    const std::vector<std::pair<const char*, std::optional<std::string>>> cases = {
        {"-server a", "a"},        {"-server a -online b", "b"}, {"-online -pak -server a", std::nullopt},
        {"-server", std::nullopt}, {"host", std::nullopt},
    };
    for (const auto& [words, host] : cases) {
        Testing::SetStartWords(words);
        EXPECT_EQ(DataUnpack::Host(), host) << words;
    }
}

TEST_F(GameDataTest, StopsTheDownloadWhenItsObjectIsDestroyed) {
    std::promise<void> released;
    Demo::DataServer server;
    std::promise<void> asked;
    // The server reports that it was asked and then holds its answer back, so the download is
    // certain to be under way when its object is destroyed.
    server.ChangeResponses(
        [&, wait = released.get_future().share()](const std::string&, Demo::DataServer::Response&) {
            asked.set_value();
            wait.wait();
        });
    Settings::DataServerPin = server.Pin();
    Testing::SetStartWords("-online " + server.Address());
    ASSERT_TRUE(DataUnpack::Pending());
    DataUnpack::Start_();
    asked.get_future().wait();
    const std::int64_t start = Clock::Milliseconds();
    Destroy(Platform::SceneObject::Find("DataUnpack"));
    Platform::Frame::Run(0.01);
    // Without the stop, the download would wait for 15 seconds or more.
    EXPECT_LT(Clock::Milliseconds() - start, 14'000);
    // Lets the server's waiting handler go on. It comes after the measurement, since an answer
    // before it could end the download by itself.
    released.set_value();
}

// The disk may have lost bytes then, even if it can still read them from its cache.
TEST_F(GameDataTest, DownloadsFilesAgainIfTheDiskFailedToSyncTheirPack) {
    // Each pass has a process of its own, so the second one does not find the first one's packs
    // and settings in memory.
    for (const bool hasPacks : {false, true})
        Testing::InFreshProcess([hasPacks] {
            Demo::DataServer server;
            server.Publish({{"cars.txt", {1}}, {"field/kr/1.zvt", {2}}}, "one", hasPacks);
            Settings::DataServerPin = server.Pin();
            Testing::SetStartWords("-online " + server.Address());
            Demo::DiskFaults::FailPackSyncs(1);
            ASSERT_TRUE(DataUnpack::Pending());
            DataUnpack::Start_();
            EXPECT_TRUE(Testing::RunUntil(GameData::Ready));
            // The first download ends in the failed sync, and the second one replaces it. So two
            // requests are expected, for the single pack or for the whole bundle, depending on how
            // the server publishes.
            EXPECT_EQ(std::ranges::count(server.TakeRequests(), hasPacks ? "/paks/field_kr.pak" : "/bundle"),
                      2);
            Destroy(Platform::SceneObject::Find("DataUnpack"));
            Platform::Frame::Run(0.01);

            // After a patch, the saved list must not claim that the device has the file.
            server.Publish({{"cars.txt", {1}}, {"field/kr/1.zvt", {3}}}, "two");
            // Only field/kr/1.zvt differs between the two versions, so the failing sync hits the
            // pack of the one file that the patch brings.
            Demo::DiskFaults::FailPackSyncs(1);
            bool isDone = false;
            DataPatch::Begin([&isDone] { isDone = true; });
            EXPECT_TRUE(Testing::RunUntil([&isDone] { return isDone; }));
            // The patch still ends and lets the game play. The list keeps cars.txt, which is not
            // in a pack, but leaves out the file whose sync failed, and there is no saved hash
            // that would make the next start take the data for complete.
            const DataList saved = DataBundles::Parse(Files::ReadText(DataBundles::LocalList()));
            EXPECT_TRUE(saved.contains("cars.txt") && !saved.contains("field/kr/1.zvt"));
            EXPECT_FALSE(Files::Exists(DataBundles::LocalHash()));
        });
}

TEST_F(GameDataTest, DoesNotDownloadThePackOfTexturesThatTheDeviceCannotShow) {
    Testing::InFreshProcess([] {
        // Without this texture format, the app asks for the manifest with v=zvt and must become
        // ready although the pack field_tex was never requested. The server does offer that pack,
        // so a request for it would show up in the count.
        Platform::Device::HasAstc = false;
        Demo::DataServer server;
        server.Publish({{"cars.txt", {1}}, {"field/kr/1.zvt", {2}}, {"field/tex/a.kqt", {3}}}, "one");
        Settings::DataServerPin = server.Pin();
        Testing::SetStartWords("-online " + server.Address());
        ASSERT_TRUE(DataUnpack::Pending());
        DataUnpack::Start_();
        EXPECT_TRUE(Testing::RunUntil(GameData::Ready));
        const Words requests = server.TakeRequests();
        EXPECT_EQ(std::ranges::count(requests, "/manifest2?v=zvt"), 1);
        EXPECT_EQ(std::ranges::count(requests, "/paks/field_kr.pak"), 1);
        EXPECT_EQ(std::ranges::count(requests, "/paks/field_tex.pak"), 0);
        Destroy(Platform::SceneObject::Find("DataUnpack"));
        Platform::Frame::Run(0.01);
    });
}

TEST(DataStart, RefusesPacksThatAnotherProcessUses) {
    Testing::InFreshProcess([] {
        const Testing::TempFolder paks;
        // This lock plays the part of the other process. It must live until the end of the block,
        // because DataStart has to find the folder taken when it makes its first step.
        const FolderLock lock(paks.Path);
        Platform::MainThread::Claim();
        Testing::SetStartWords("-pak -pakroot " + paks.Path);
        EXPECT_THROW(DataStart().Next(), InvalidOperationException);
    });
}

// Otherwise, the game would take its files for missing.
TEST_F(GameDataTest, WaitsAtTheStartUntilTheDiskCanLookUpFiles) {
    Demo::DiskFaults::FailLookUps(500);
    DataStart start;
    EXPECT_EQ(start.Next(), DataStart::Step::Play);
    // This would throw if look-ups still failed, so it shows that Next has waited for the disk
    // instead of returning Play too early.
    EXPECT_NO_THROW(Files::Size(GameData::Root()));
}

TEST_F(GameDataTest, NeverReplacesAFolderThatContainsTheHomeFolder) {
    Testing::InFreshProcess([this] {
        // The home folder is placed below the root, so replacing the root would delete it. HOME is
        // changed only in the fresh process, and the other tests keep theirs.
        const std::string home = Folder / "root/home";
        setenv("HOME", home.c_str(), 1);
        Demo::DataServer server;
        server.Publish({{"cars.txt", {1}}}, "one");
        Settings::DataServerPin = server.Pin();
        Testing::SetStartWords("-online " + server.Address());
        const Testing::CaughtLog log;
        ASSERT_TRUE(DataUnpack::Pending());
        DataUnpack::Start_();
        const std::string refusal = "root is no folder for game data: it holds " + home;
        EXPECT_TRUE(Testing::RunUntil([&] { return log.Count(refusal) > 0; })) << log;
        Destroy(Platform::SceneObject::Find("DataUnpack"));
        Platform::Frame::Run(0.01);
    });
}

TEST_F(GameDataTest, PrefersPackedFilesToLooseOnes) {
    Files::CreateFolders(Folder / "root/cars");
    for (const std::string& name : Words{"a", "b"}) Files::Replace(GameData::Path("cars/" + name), "loose");
    // The two versions differ in length, so the sizes below tell which one was read: 1 byte from
    // the pack, 5 bytes from the loose file.
    DataPak::Write("cars/a", ByteBuffer{'p'});
    EXPECT_EQ(GameData::Bytes("cars/a"), ByteBuffer{'p'});
    EXPECT_EQ(GameData::Open("cars/a").Length(), 1);
    EXPECT_EQ(GameData::Bytes("cars/b").size(), 5u);
    EXPECT_EQ(GameData::Open("cars/b").Length(), 5);
    EXPECT_TRUE(GameData::Exists("cars/b"));
    EXPECT_FALSE(GameData::Exists("cars"));
    EXPECT_THROW(GameData::Bytes("cars/none"), IoException);
    EXPECT_THROW(GameData::Open("cars/none"), IoException);
    // The temporary folder takes the loose files with it, but the packed one has to be removed by
    // hand, or later tests could find it.
    DataPak::Delete("cars/a");
}

TEST_F(GameDataTest, IsReadyOnlyWithCarsAndCity) {
    // An empty folder is enough for the city, and an empty cars.txt for the cars. Once the folder
    // is gone, a packed file below field counts as the city too, even one without content.
    Files::CreateFolders(Folder / "root/field");
    EXPECT_FALSE(GameData::Ready());
    Files::Replace(GameData::Path("cars.txt"), "");
    EXPECT_TRUE(GameData::Ready());
    Files::DeleteTree(Folder / "root/field");
    EXPECT_FALSE(GameData::Ready());
    DataPak::Write("field/kr/1.zvt", {});
    EXPECT_TRUE(GameData::Ready());
    DataPak::Delete("field/kr/1.zvt");
    EXPECT_FALSE(GameData::Ready());
}

TEST_F(GameDataTest, DoesNotWaitInEveryFrameForAFailingDisk) {
    Files::Replace(GameData::Path("cars.txt"), "x");
    Demo::DiskFaults::FailReads(1 << 30);
    const auto read = [] { EXPECT_THROW(GameData::Bytes("cars.txt"), IoException); };
    // If each of the 20 reads waited its 61 ms, they would take about 1220 ms, twice the limit. So
    // after the first failures the main thread must give up at once.
    const std::int64_t start = Clock::Milliseconds();
    for (int i = 0; i < 20; ++i) read();
    const std::int64_t end = Clock::Milliseconds();
    EXPECT_LT(end - start, 600);  // one read waits for about 61 ms, but not each of the 20
    WorkerPool::Shared().Run(read).get();
    EXPECT_GE(Clock::Milliseconds() - end, 60);  // worker threads always wait
    // Three errors are still within what one read tolerates, so the main thread must try again
    // here, although it has stopped waiting for the failing disk above.
    Demo::DiskFaults::FailReads(3);
    EXPECT_EQ(GameData::Bytes("cars.txt").size(), 1u);
}

TEST_F(GameDataTest, KeepsTexturesButTriesAgainAfterDiskErrors) {
    Testing::InFreshProcess([] {
        const Testing::CaughtLog log;
        // An image of one red pixel.
        const ByteBuffer png = {0x89, 'P', 'N', 'G', 13,  10,   26,   10,   0,    0,    0,    13,
                                'I',  'H', 'D', 'R', 0,   0,    0,    1,    0,    0,    0,    1,
                                8,    2,   0,   0,   0,   0x90, 0x77, 0x53, 0xDE, 0,    0,    0,
                                12,   'I', 'D', 'A', 'T', 0x78, 0x9C, 0x63, 0xF8, 0xCF, 0xC0, 0,
                                0,    3,   1,   1,   0,   0xC9, 0xFE, 0x92, 0xEF, 0,    0,    0,
                                0,    'I', 'E', 'N', 'D', 0xAE, 0x42, 0x60, 0x82};
        // A missing picture is remembered as missing, so the file that appears afterwards is not
        // picked up. This is no error, and the log must not mention it.
        EXPECT_FALSE(GameData::Png("ui/late.png"));
        Files::Replace(GameData::Path("ui/late.png"), png);
        EXPECT_FALSE(GameData::Png("ui/late.png"));

        Files::Replace(GameData::Path("ui/fine.png"), png);
        Files::Replace(GameData::Path("ui4x/fine.png"), png);
        Files::Replace(GameData::Path("ui/plain.png"), png);
        Files::Replace(GameData::Path("ui/broken.png"), "no picture");
        Demo::DiskFaults::FailReads(8);  // more errors than two reads tolerate
        // A disk error is not remembered like a missing file. UiPng returns nothing, PngOrThrow
        // passes the error on, and later calls get the picture once the errors are used up.
        EXPECT_FALSE(GameData::UiPng("plain"));
        EXPECT_THROW(GameData::PngOrThrow("ui/plain.png"), IoException);
        EXPECT_TRUE(Testing::RunUntil([] { return bool(GameData::UiPng("plain")); }, 0.01));
        Demo::DiskFaults::FailReads(3);
        // fine exists in ui4x and therefore has scale 4, while plain is only in ui and has scale
        // 1. The same name loaded through Png with its ui path is another texture, with its own
        // wrapping and filtering.
        const auto fine = GameData::UiPng("fine");
        const auto plain = GameData::UiPng("plain");
        const auto other = GameData::Png("ui/fine.png", true);
        ASSERT_TRUE(fine && plain && other);
        EXPECT_EQ(GameData::UiScale(fine), 4);
        EXPECT_EQ(GameData::UiScale(plain), 1);
        EXPECT_EQ(GameData::UiScale(other), 1);
        EXPECT_EQ(GameData::UiScale({}), 1);
        EXPECT_EQ(fine->Wrap, Platform::WrapMode::Clamp);
        EXPECT_EQ(fine->MipBias, -0.5f);
        EXPECT_EQ(other->Wrap, Platform::WrapMode::Repeat);
        EXPECT_EQ(other->Filter, Platform::FilterMode::Trilinear);
        EXPECT_EQ(other->Anisotropy, 4);
        EXPECT_TRUE(other->GetShape().IsLinear);
        EXPECT_TRUE(GameData::UiPng("fine") == fine);
        // A file that is no picture gives an empty result even from PngOrThrow, which throws for
        // disk errors. The failure is remembered, so two calls write one line to the log.
        EXPECT_FALSE(GameData::UiPng("broken"));
        EXPECT_FALSE(GameData::PngOrThrow("ui/broken.png"));
        EXPECT_EQ(log.Count("ui/broken.png: "), 1);
        EXPECT_EQ(log.Count("ui/late.png"), 0);

        Files::Replace(GameData::Path("ui/ahead.png"), png);
        // The other thread reads the file ahead. Png must then work from those bytes, because the
        // file is gone by the time it is called.
        std::thread([] { GameData::FetchPng("ui/ahead.png"); }).join();
        Files::Delete(GameData::Path("ui/ahead.png"));
        EXPECT_TRUE(GameData::Png("ui/ahead.png"));
    });
}

TEST_F(GameDataTest, DropsTemporaryTexturesThatNobodyNeedsAnyMore) {
    Testing::InFreshProcess([] {
        const auto pathOf = [](int i) { return "ui/car" + std::to_string(i) + ".png"; };
        for (int i = 0; i < 200; ++i)
            Files::Replace(GameData::Path(pathOf(i)), Platform::EncodePng({1, 1, {{}}}));
        // Three textures with different fates: 0 is held here, 1 is also loaded through Png and so
        // becomes permanent, and of 2 only the id is kept, since a handle would keep the texture
        // alive.
        const auto held = GameData::TemporaryPng(pathOf(0));
        GameData::TemporaryPng(pathOf(1));
        const std::uint64_t permanent = GameData::Png(pathOf(1)).Id();
        const std::uint64_t dropped = GameData::TemporaryPng(pathOf(2)).Id();
        // Number 2 is used again early in this loop, and 197 others follow it, enough to push it
        // out. Numbers 0 and 1 must outlast the same pressure.
        for (int i = 1; i < 200; ++i) EXPECT_TRUE(GameData::TemporaryPng(pathOf(i)));
        EXPECT_LT(GameData::Textures().size(), 110u);
        EXPECT_EQ(GameData::TemporaryPng(pathOf(0)), held);
        EXPECT_EQ(GameData::TemporaryPng(pathOf(1)).Id(), permanent);
        std::thread([&] { GameData::FetchPng(pathOf(2)); }).join();  // reads it once more
        Files::Delete(GameData::Path(pathOf(2)));
        ASSERT_TRUE(GameData::TemporaryPng(pathOf(2)));
        EXPECT_NE(GameData::TemporaryPng(pathOf(2)).Id(), dropped);
    });
}

}  // namespace
}  // namespace Velmora::World

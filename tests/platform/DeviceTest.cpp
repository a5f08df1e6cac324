// Tests of packaged files, preferences, input, clocks and the screen.
#include <SDL.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <filesystem>
#include <thread>

#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/device/Preferences.h"
#include "platform/device/Screen.h"
#include "standins/files/TempFolder.h"
#include "standins/phone/DiskFaults.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"

// HostTest points this at "iOS" for one call and back to "Linux" afterwards, because later tests
// in the same process see the same pointer.
extern const char* platform;  // the name of the system that SDL returns (WindowTest.cpp)

// Replaces SDL's function, which would start a browser.
static std::string openedAddress;
// The test program's own definition is linked in place of the library's. It returns 0, SDL's value
// for success, and keeps the address so that HostTest can compare it.
int SDL_OpenURL(const char* address) {
    openedAddress = address;
    return 0;
}

namespace Velmora::Platform {
namespace {

TEST(ResourcesTest, FindsPackagedFilesByName) {
    MainThread::Claim();
    Resources::Put("hot/aot/b", "two");
    Resources::Put("hot/aot/a", "one");
    // This name starts with the same characters as the folder but is not below it, so a plain
    // prefix comparison would wrongly list it. The list is also expected in sorted order, although
    // b was put before a.
    Resources::Put("hot/aotx", "no");
    EXPECT_EQ(Resources::NamesBelow("hot/aot"), (std::vector<std::string>{"hot/aot/a", "hot/aot/b"}));
    EXPECT_EQ(Resources::Text("hot/aot/b"), "two");
    Resources::Remove("hot/aot/b");
    EXPECT_FALSE(Resources::Text("hot/aot/b"));
    // EXPECT_THROW has to stand inside the thread: an exception that left the thread's function
    // would terminate the whole program.
    std::thread([] { EXPECT_THROW(Resources::Text("hot/aot/a"), WrongThreadException); }).join();
    // Remove hides a packaged file too, not just one added by Put. Restore undoes both: the added
    // a disappears and the removed loading file is back.
    Resources::Remove("loadingstage/loading");
    EXPECT_FALSE(Resources::Text("loadingstage/loading"));
    Resources::Restore();
    EXPECT_FALSE(Resources::Text("hot/aot/a"));
    EXPECT_TRUE(Resources::Text("loadingstage/loading"));
}

// The app's package on a phone is not a folder.
TEST(ResourcesTest, ReadsThePackageOfAPhone) {
    struct PhonePackage : PackagedFiles {
        std::vector<std::string> List() override { return {"Materials/Sky.shader"}; }
        // The content of each file is its own path, so the test sees which path was read: the name
        // "Materials/Sky" has to be resolved to the listed "Materials/Sky.shader".
        ByteBuffer Read(const std::string& path) override { return {path.begin(), path.end()}; }
    };
    Resources::SetFiles(std::make_unique<PhonePackage>());
    EXPECT_EQ(Resources::Text("Materials/Sky"), "Materials/Sky.shader");
    EXPECT_EQ(Resources::NamesBelow("Materials"), std::vector<std::string>{"Materials/Sky"});
    Resources::SetFiles(std::make_unique<PackagedFiles>());
    EXPECT_TRUE(Resources::Text("loadingstage/loading"));
}

TEST(ResourcesTest, WaitsForADiskThatCannotReadThePackageForNow) {
    MainThread::Claim();
    Demo::DiskFaults::FailReads(10);
    {
        const Files::Impatience impatience;  // as in a frame that restores textures
        // While the Impatience object lives, a failed read throws. After its block has ended, the
        // same call outlasts the failures that remain and returns the text.
        EXPECT_THROW(Resources::Text("loadingstage/loading"), IoException);
    }
    EXPECT_TRUE(Resources::Text("loadingstage/loading"));
    Demo::DiskFaults::FailReads(0);
}

TEST(PreferencesTest, KeepsValuesByTheirType) {
    App::DataFolder = testing::TempDir() + "preferences";
    Preferences::Clear();
    Preferences::SetFloat("volume", 8);
    Preferences::SetInt("level", 3);
    Preferences::SetText("deck", "1,2");
    Preferences::Save();
    // std::exchange switches to the new folder and returns the old one. The level is not found
    // there, so values belong to the data folder and not to the process.
    const std::string folder = std::exchange(App::DataFolder, testing::TempDir() + "elsewhere");
    EXPECT_FALSE(Preferences::Has("level"));
    App::DataFolder = folder;
    EXPECT_EQ(Preferences::Float("volume", 1), 8);
    EXPECT_EQ(Preferences::Int("level", 1), 3);
    EXPECT_EQ(Preferences::Text("deck", ""), "1,2");
    // A value of another type counts as absent: deck holds text, so asking for a number gives the
    // default 7.
    EXPECT_EQ(Preferences::Int("deck", 7), 7);
    EXPECT_EQ(Preferences::Float("none", 7), 7);
    Preferences::Clear();
    EXPECT_FALSE(Preferences::Has("level"));
    EXPECT_TRUE(Files::FilesBelow(App::DataFolder).empty());
    Files::DeleteTree(App::DataFolder);
}

TEST(PreferencesTest, StayValidIfTheFileIsDamagedOrTheDiskIsFull) {
    Testing::CaughtLog log;
    const Testing::TempFolder folder;
    App::DataFolder = folder.Path;
    // The closing brace is left out, so the file is not valid JSON and even its level must not be
    // used.
    Files::Replace(folder / "preferences.json", "{\"level\": 3");
    Preferences::SetInt("volume", 8);
    EXPECT_FALSE(Preferences::Has("level"));
    // Saving writes to the .tmp file first. Through this link its writes reach /dev/full, where
    // each one fails for lack of space.
    std::filesystem::create_symlink("/dev/full", folder / "preferences.json.tmp");  // simulates a full disk
    Preferences::Save();
    EXPECT_EQ(Preferences::Int("volume", 1), 8);
    Preferences::WaitUntilSaved();
    // Two problems were caused, the damaged file and the full disk, and two messages are expected.
    // The wait above comes first because saving runs in the background and may still log.
    EXPECT_EQ(log.Take().size(), 2u);
}

TEST(PreferencesTest, AreKeptWhileTheDiskCannotReadThem) {
    Device::System = Device::Kind::Android;
    // The disk fails in two ways: reads return errors, or the folder seems not to be mounted yet.
    for (const bool isMounted : {true, false}) {
        const Testing::TempFolder folder;
        App::DataFolder = folder.Path;
        Files::Replace(folder / "preferences.json", R"({"level": 3, "volume": 1})");
        if (isMounted)
            Demo::DiskFaults::FailReads(1 << 30);
        else
            Demo::DiskFaults::MountLater(folder.Path, 60'000);
        // The file says 3, but it cannot be read yet, so the default is returned.
        EXPECT_EQ(Preferences::Int("level", 7), 7);
        Preferences::SetInt("volume", 8);
        // If this save wrote just what is in memory, it would replace the file with the volume
        // alone and lose the level.
        Preferences::Save();
        Preferences::WaitUntilSaved();
        Demo::DiskFaults::FailReads(0);
        Demo::DiskFaults::MountLater(folder.Path, 0);
        // Frames run until the file has been read at last. The level then comes from the file,
        // while the volume stays 8, because a value set in the meantime wins over the stored 1.
        EXPECT_TRUE(Testing::RunUntil([] { return Preferences::Int("level", 7) == 3; }, 0.01));
        EXPECT_EQ(Preferences::Int("volume", 1), 8);
        Preferences::WaitUntilSaved();
        const std::string saved = Files::ReadText(folder / "preferences.json");
        EXPECT_NE(saved.find(R"("volume": 8)"), saved.npos) << saved;
    }
    Device::System = Device::Kind::Computer;
}

TEST(PreferencesTest, AreSavedAtTheEndIfTheDiskCouldNotReadThemBefore) {
    // App::End runs in a process of its own, so that the tests after this one do not inherit an
    // app that has ended.
    Testing::InFreshProcess([] {
        const Testing::TempFolder folder;
        App::DataFolder = folder.Path;
        Files::Replace(folder / "preferences.json", R"({"level": 3})");
        Demo::DiskFaults::FailReads(1 << 30);
        Preferences::SetInt("volume", 8);
        Demo::DiskFaults::FailReads(0);
        Demo::DiskFaults::FailLookUps(60'000);  // the disk accepts changes all the same
        App::End();
        Demo::DiskFaults::FailLookUps(0);
        // The level comes from the file and the volume from memory: ending the app has to merge
        // them, not overwrite one with the other.
        EXPECT_EQ(Files::ReadText(folder / "preferences.json"), "{\n \"level\": 3,\n \"volume\": 8\n}");
    });
}

TEST(PreferencesTest, AreSavedInTheBackground) {
    const Testing::TempFolder folder;
    App::DataFolder = folder.Path;
    // A full pipe simulates a slow disk: writing to it blocks.
    const std::string path = folder / "preferences.json";
    const std::string busy = path + ".tmp";
    ASSERT_EQ(mkfifo(busy.c_str(), 0600), 0);
    // Opening for reading and writing keeps both ends of the pipe open, so this call does not wait
    // for a partner. Thanks to O_NONBLOCK the loops below end when the pipe is full or empty
    // instead of hanging.
    const int disk = open(busy.c_str(), O_RDWR | O_NONBLOCK);
    std::array<char, 4096> page{};
    while (write(disk, page.data(), page.size()) > 0) {
    }
    // Both calls to Save must return although the pipe accepts nothing; a save on this thread
    // would block here forever.
    for (const int level : {1, 2}) {
        Preferences::SetInt("level", level);
        Preferences::Save();
    }
    EXPECT_FALSE(Files::Exists(path));
    while (read(disk, page.data(), page.size()) > 0) {
    }
    Preferences::WaitUntilSaved();
    // Closing has to wait until the save is done, because this descriptor is the reading end that
    // the writer needs.
    close(disk);
    EXPECT_EQ(Files::ReadText(path), "{\n \"level\": 2\n}");
}

TEST(PreferencesTest, AreSavedWhenThePlayerLeavesTheApp) {
    const Testing::TempFolder folder;
    App::DataFolder = folder.Path;
    const std::string path = folder / "preferences.json";
    const auto leaveApp = [] {
        App::SetInBackground(true);
        Preferences::WaitUntilSaved();
        App::SetInBackground(false);
    };
    // The handler changes a value while the app is going to the background, so the save has to
    // come after the handlers or level 3 would be lost.
    const int handler = App::BackgroundChanged.Add([](bool isInBackground) {
        if (isInBackground) Preferences::SetInt("level", 3);
    });
    Demo::DiskFaults::SetFreeSpace(0);
    leaveApp();
    // Without the handler nothing sets the level again. The file written by the next leaveApp
    // therefore proves that the failed save was remembered as still to be done.
    App::BackgroundChanged.Remove(handler);
    EXPECT_FALSE(Files::Exists(path));
    Demo::DiskFaults::SetFreeSpace(-1);
    leaveApp();
    EXPECT_EQ(Files::ReadText(path), "{\n \"level\": 3\n}");
    // With the file gone, any needless save would show itself by creating it again.
    Files::Delete(path);
    leaveApp();
    EXPECT_FALSE(Files::Exists(path)) << "Preferences are saved although nothing has changed.";
}

TEST(InputTest, ReportsEventsInTheNextFrameOnly) {
    // Events are collected until Frame::Run starts the next frame, so a tap is not visible right
    // after the press.
    Input::Press({10, 20});
    EXPECT_FALSE(Input::IsTapped());
    Frame::Run(0.1);
    EXPECT_TRUE(Input::IsTapped() && Input::CurrentPointer().WentDown);
    Input::Release({10, 20});
    Frame::Run(0.1);
    EXPECT_TRUE(!Input::IsTapped() && Input::CurrentPointer().WentUp && !Input::CurrentPointer().IsDown);
    Input::Type("x");
    Frame::Run(0.1);
    EXPECT_TRUE(Input::IsTapped());
    EXPECT_EQ(Input::Typed(), "x");
    Input::PressKey(Key::Space);
    Input::Scroll(2);
    // Scrolling within one frame is added up: 2 - 0.5 = 1.5. The frame after that starts from 0
    // again.
    Input::Scroll(-0.5f);
    Input::Move({30, 40});  // the mouse, without a button
    Frame::Run(0.1);
    EXPECT_EQ(Input::Typed(), "");
    EXPECT_TRUE(Input::IsTapped());
    EXPECT_EQ(Input::CurrentPointer().Scroll, 1.5f);
    EXPECT_EQ(Input::CurrentPointer().Position, (Vec2{30, 40}));
    EXPECT_TRUE(Input::Touches().empty());
    Input::ReleaseKey(Key::Space);
    Frame::Run(0.1);
    EXPECT_EQ(Input::CurrentPointer().Scroll, 0);
}

TEST(InputTest, TracksHeldKeysAndFingers) {
    const int left = Key::Left, space = Key::Space;
    Input::PressKey(left);
    Input::PressKey(space);
    // A key pressed and released between two frames is not down any more, but WentDown still
    // reports it, so that short presses are not lost.
    Input::ReleaseKey(space);  // before the next frame
    Input::PressKey(4000);     // no keyboard has this key
    Input::Press({10, 20});
    Input::Press({500, 20}, 1);
    Frame::Run(0.1);
    EXPECT_TRUE(Input::IsDown(left) && Input::WentDown(left));
    EXPECT_TRUE(!Input::IsDown(space) && Input::WentDown(space));
    EXPECT_FALSE(Input::IsDown(4000) || Input::IsDown(-1));
    Input::Release({10, 20});
    Input::Move({600, 20}, 1);
    Input::PressKey(left);  // it is down already
    Frame::Run(0.1);
    EXPECT_TRUE(Input::IsDown(left) && !Input::WentDown(left));
    // A lifted finger stays in the list for the frame that reports WentUp, which is why there are
    // still two touches.
    ASSERT_EQ(Input::Touches().size(), 2u);
    EXPECT_TRUE(Input::Touches()[0].WentUp && !Input::Touches()[0].IsDown);
    EXPECT_TRUE(Input::Touches()[1].IsDown && Input::Touches()[1].Position.X == 600);
    // The pointer follows the first finger, here at 10, and not the second one, which has moved to
    // 600.
    EXPECT_EQ(Input::CurrentPointer().Position.X, 10);
    Input::ReleaseKeys();
    Input::Release({600, 20}, 1);
    Frame::Run(0.1);
    // The first frame reports that the second finger was lifted, and the next one drops it from
    // the list.
    Frame::Run(0.1);
    EXPECT_FALSE(Input::IsDown(left));
    EXPECT_TRUE(Input::Touches().empty());
    // While another app is in front, nobody reports that the key was released.
    Input::PressKey(left);
    Frame::Run(0.1);
    App::SetInBackground(true);
    App::SetInBackground(false);
    Frame::Run(0.1);
    EXPECT_FALSE(Input::IsDown(left));
}

TEST(TimeTest, StandsStillDuringPausesAndFollowsTheSpeedOfTheGame) {
    Frame::Run(0);
    const double game = Time::Now();
    const double unscaled = Time::Unscaled();
    const double real = Time::Real();
    Time::SetScale(0.5f);
    Frame::Run(0.2);
    Time::SetScale(1);
    Time::SetPaused(true);
    Frame::Run(0.4);
    Time::SetPaused(false);
    App::IsInBackground = true;
    Frame::Run(0.4);
    App::IsInBackground = false;
    // The game clock gets 0.2 * 0.5 = 0.1 and nothing from the paused or the background frame. The
    // unscaled clock gets 0.2, and the real clock gets all three frames: 0.2 + 0.4 + 0.4 = 1.
    EXPECT_NEAR(Time::Now() - game, 0.1, 1e-6);
    EXPECT_NEAR(Time::Unscaled() - unscaled, 0.2, 1e-6);
    EXPECT_NEAR(Time::Real() - real, 1, 1e-6);

    // Without an argument the frame measures the time itself. This first call sets the starting
    // point, and the second one finds 0.4 seconds, which must be cut to less than 0.34.
    Frame::Run();
    std::this_thread::sleep_for(std::chrono::milliseconds(400));  // as if the system had suspended the app
    Frame::Run();
    EXPECT_LT(Time::UnscaledDelta(), 0.34f);
}

TEST(ScreenTest, ScalesTheSafeAreaWithTheImage) {
    struct Phone : Host {
        explicit Phone(bool& isFull) : IsFull(isFull) {}
        void SetFullScreen(bool on) override { IsFull = on; }
        bool& IsFull;
    };
    bool isFull = false;
    Host::Set(std::make_unique<Phone>(isFull));
    Screen::SetDisplay({1000, 500}, {100, 0, 800, 500});
    Screen::SetRenderScale(0.5f, true);
    EXPECT_TRUE(isFull);
    // The Phone refers to the local isFull, so it has to be replaced before this function returns.
    Host::Set(std::make_unique<Host>());
    EXPECT_EQ(Screen::Size(), (PixelSize{500, 250}));
    // The safe area is halved like the image: 100 becomes 50, 800 becomes 400 and 500 becomes 250.
    EXPECT_EQ(Screen::SafeArea(), (Rect{50, 0, 400, 250}));
    // Without a safe area the image takes the full size of the display, in spite of the scale 0.5
    // set above. In the test of changed displays below, calls with a safe area keep the scale.
    Screen::SetDisplay({1280, 720});
    EXPECT_EQ(Screen::Size(), (PixelSize{1280, 720}));
}

TEST(ScreenTest, CapturesOneFrame) {
    Screen::Capture("frame.png");
    EXPECT_EQ(Screen::TakeCapture(), "frame.png");
    // Taking the name also clears it, so one request leads to one captured frame; an empty name
    // means that none is wanted.
    EXPECT_EQ(Screen::TakeCapture(), "");
}

TEST(ScreenTest, DrawsImagesInTheShapeOfTheDisplayAfterItHasChanged) {
    Screen::SetDisplay({1000, 500});
    Screen::SetRenderScale(0.5f, true);
    // The phone is turned by 180 degrees: the notch is on the other side.
    Screen::SetDisplay({1000, 500}, {100, 0, 900, 500});
    EXPECT_EQ(Screen::Size(), (PixelSize{500, 250}));
    EXPECT_EQ(Screen::SafeArea(), (Rect{50, 0, 450, 250}));
    Screen::SetDisplay({500, 1000}, {0, 0, 500, 900});
    EXPECT_EQ(Screen::Size(), (PixelSize{250, 500}));
    Screen::SetDisplay({0, 0}, {});  // a minimised window
    // An empty display is ignored. The values of the previous one stay: 500 * 0.5 = 250 and 900 *
    // 0.5 = 450.
    EXPECT_EQ(Screen::SafeArea(), (Rect{0, 0, 250, 450}));
    Screen::SetDisplay({1100, 1000}, {0, 0, 1100, 1000});  // the phone is unfolded
    EXPECT_EQ(Screen::Size(), (PixelSize{550, 500}));
    Screen::SetDisplay({1280, 720});
}

TEST(HostTest, ThrowsForAndroidCallsAndForAddressesThatAreNotWebAddresses) {
    EXPECT_THROW(Host::Current().UpdateFromStore(true), NotSupportedException);
    EXPECT_THROW(Host::Current().OpenAddress("/bin/sh"), ArgumentException);
}

TEST(HostTest, OpensLinksToTheAppStoreOnlyOnRealPhones) {
    Device::System = Device::Kind::Ios;  // simulated
    // The device kind says iOS, but SDL still names another system, so the store link is refused.
    // It is opened once both agree.
    EXPECT_THROW(Host::Current().OpenAddress("itms-beta://game"), ArgumentException);
    platform = "iOS";
    Host::Current().OpenAddress("itms-beta://game");
    EXPECT_EQ(openedAddress, "itms-beta://game");
    platform = "Linux";
    Device::System = Device::Kind::Computer;
}

}  // namespace
}  // namespace Velmora::Platform

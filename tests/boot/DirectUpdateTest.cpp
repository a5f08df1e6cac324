// The app's update without a store, and the app's build number.
#include "boot/update/DirectUpdate.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <future>

#include "base/Crypto.h"
#include "base/Errors.h"
#include "base/Files.h"
#include "base/Settings.h"
#include "base/WorkerPool.h"
#include "boot/AppUpdate.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Gui.h"
#include "platform/device/App.h"
#include "platform/device/Host.h"
#include "platform/device/Screen.h"
#include "standins/files/TempFolder.h"
#include "tests/support/CanvasText.h"
#include "tests/support/RawServer.h"
#include "tests/support/Recorded.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Boot {
namespace {

using Platform::Frame, Platform::Gui, Platform::SceneObject;

// Counts the calls of the system's installer.
struct Installer : Platform::Host {
    // Static, because the host takes ownership of the installer and the tests keep no pointer to
    // it. The fixture resets only the count, so a test that sets IsMissing must clear it itself.
    static inline int Calls = 0;
    static inline bool IsMissing = false;
    void InstallDownloadedApp() override {
        // The text of this exception is expected both in the result and on the banner.
        if (IsMissing) throw NotSupportedException("no installer");
        ++Calls;
    }
};

struct DirectUpdateTest : testing::Test {
    // The members are constructed before this body runs, so the folder and the server's port are
    // already known.
    DirectUpdateTest() {
        Platform::App::DataFolder = Folder.Path;
        Settings::PackageAddress = "http://127.0.0.1:" + std::to_string(Server.Port()) + "/download/";
        Platform::Host::Set(std::make_unique<Installer>());
        Installer::Calls = 0;
        Platform::Screen::SetDisplay({2400, 1080});
    }
    ~DirectUpdateTest() override {
        // The update's callback writes to Result, so the update must be over before the members
        // are destroyed. A banner that never ends makes this check fail.
        EXPECT_LT(AwaitEndOfBanner(), 60);
        Settings::PackageAddress.clear();
    }

    // The defaults describe the package "abc": three bytes with the hash below. Other arguments
    // make one thing wrong at a time.
    bool Start(std::string_view name = "game.apk", std::int64_t size = 3) {
        return DirectUpdate::Start(Settings::PackageAddress + std::string(name), size, HashOfAbc, 43,
                                   [this](const std::string& result) { Result += result + ";"; });
    }
    // Accepts one request, and answers it with a body, or with the start of one.
    void AnswerRequest(std::string_view body, std::size_t length = 3) {
        Server.Accept();
        Server.Receive(20);
        // If the length is greater than the body, the client waits for the rest, which keeps the
        // download running for as long as a test needs.
        const std::string text = fmt::format("HTTP/1.1 200 OK\r\nContent-Length: {}\r\n\r\n{}", length, body);
        Server.Send({text.begin(), text.end()});
    }
    void AwaitResult() {
        EXPECT_TRUE(Testing::RunUntil([this] { return !Result.empty(); }));
    }
    static std::string TextOfBanner() {
        // The banner's message is the first drawn item that has a text; its button comes later.
        const auto text =
            std::ranges::find_if(Gui::Drawn(), [](const auto& item) { return !item.Text.empty(); });
        return text == Gui::Drawn().end() ? "" : text->Text;
    }
    // Runs frames until the banner has disappeared, for a minute at most. Returns the seconds that this
    // takes.
    static float AwaitEndOfBanner() {
        float seconds = 0;
        // Time passes in steps of 0.7 s, so a banner of 30 s is measured as slightly more. The
        // tolerance of 0.8 in the tests covers one step.
        for (; SceneObject::Find("DirectUpdate") && seconds < 60; seconds += 0.7f) Frame::Run(0.7);
        return seconds;
    }

    const Testing::TempFolder Folder;
    Testing::RawServer Server;
    // The spaces and capitals are deliberate: neither may make the comparison fail.
    const std::string HashOfAbc = " BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD ";
    std::string Result;  // all results of the update, each followed by a semicolon
};

TEST_F(DirectUpdateTest, InstallsOnlyAPackageWithTheRightHash) {
    EXPECT_TRUE(Start());
    // The second call is accepted but only reports that an update is running. The single request
    // answered below serves both.
    EXPECT_TRUE(Start());
    EXPECT_EQ(std::exchange(Result, ""), "running;");
    AnswerRequest("abc");
    AwaitResult();
    EXPECT_EQ(std::exchange(Result, ""), "installer opened (build 43);");
    EXPECT_EQ(Installer::Calls, 1);
    // The package has to stay on the disk, because the system's installer still reads it.
    EXPECT_EQ(Files::ReadText(DirectUpdate::ApkPath()), "abc");
    EXPECT_EQ(TextOfBanner(), "กด \"ติดตั้ง\" ได้เลย ไม่ต้องลบแอปเดิม ข้อมูลไม่หาย");
    EXPECT_NEAR(AwaitEndOfBanner(), 30, 0.8f);

    EXPECT_TRUE(Start());
    // This body has the right length, so only the hash can reveal the difference. The banner says
    // that the file does not match the server's and was not installed.
    AnswerRequest("abd");
    AwaitResult();
    EXPECT_TRUE(
        Result.starts_with("sha256 a52d159f262b2c6ddb724a61840befc36eb30c88877a4030b65cbe86298449c9 is not"))
        << Result;
    EXPECT_EQ(TextOfBanner(), "ไฟล์ไม่ตรงกับของเซิร์ฟเวอร์ ไม่ได้ติดตั้ง");
    EXPECT_NEAR(AwaitEndOfBanner(), 8, 0.8f);
    EXPECT_EQ(Installer::Calls, 1);
    // Neither this package nor the one from the first update may be left.
    EXPECT_FALSE(Files::Exists(DirectUpdate::ApkPath()));
}

TEST_F(DirectUpdateTest, SaysWhyNothingWasInstalled) {
    Installer::IsMissing = true;
    EXPECT_TRUE(Start());
    AnswerRequest("abc");
    AwaitResult();
    EXPECT_EQ(std::exchange(Result, ""), "installer: no installer;");
    EXPECT_EQ(TextOfBanner(), "เปิดหน้าติดตั้งไม่ได้: no installer");
    EXPECT_NEAR(AwaitEndOfBanner(), 15, 0.8f);
    Installer::IsMissing = false;

    // The ending must be in small letters, and a size of 0 is refused. Both calls report this,
    // while the one without a package address has no callback, so there are two results and not
    // three.
    EXPECT_FALSE(Start("game.APK"));
    EXPECT_FALSE(Start("game.apk", 0));
    const std::string address = std::exchange(Settings::PackageAddress, "");
    EXPECT_FALSE(DirectUpdate::Start(address + "game.apk", 3, HashOfAbc, 43, {}));
    Settings::PackageAddress = address;
    EXPECT_EQ(std::exchange(Result, ""), "refused;refused;");

    // The response is complete with three bytes, but the update was announced with four. The size
    // is compared before the hash, which would be right.
    EXPECT_TRUE(Start("game.apk", 4));
    AnswerRequest("abc");
    AwaitResult();
    EXPECT_EQ(std::exchange(Result, ""), "size 3, the server says 4;");
    EXPECT_EQ(TextOfBanner(), "ไฟล์ที่ดาวน์โหลดไม่ครบ ลองกดอัปเดตอีกครั้งภายหลัง");
    AwaitEndOfBanner();

    EXPECT_TRUE(Start());
    Server.Accept();
    // The connection ends before any response, unlike above, where a complete one arrives.
    Server.Close();
    AwaitResult();
    EXPECT_TRUE(std::exchange(Result, "").starts_with("failed 0 ")) << Result;
    EXPECT_EQ(TextOfBanner(), "ดาวน์โหลดไม่สำเร็จ ลองกดอัปเดตอีกครั้งภายหลัง");
    AwaitEndOfBanner();

    constexpr std::size_t size = 4 << 20;
    // 996,148 / 1,048,576 is just above 0.95 and is rounded to 1.0. The server sends nothing more,
    // so the picture stands still while it is compared with the recorded one.
    constexpr std::size_t sent = 996'148;  // one byte less would be shown as 0.9 MB
    EXPECT_TRUE(Start("game.apk", size));
    AnswerRequest(std::string(sent, 'a'), size);
    EXPECT_TRUE(Testing::RunUntil([] { return TextOfBanner().ends_with("  1.0 / 4.0 MB"); }));
    EXPECT_TRUE(Testing::IsAsRecorded("boot/screens/DirectUpdate.txt", Testing::DescribeGui(),
                                      Testing::CanvasTolerance));
    Gui::Press("ยกเลิก");
    // The press takes effect in this frame, and the new text is expected one frame later.
    Frame::Run(0.1);
    EXPECT_EQ(Result, "cancelled by the player;");
    Frame::Run(0.1);
    EXPECT_EQ(TextOfBanner(), "ยกเลิกการดาวน์โหลดแล้ว");
    EXPECT_NEAR(AwaitEndOfBanner(), 3, 0.8f);
    EXPECT_EQ(Installer::Calls, 0);
}

// All worker threads are busy, so the package is still being checked when the player cancels the update.
TEST_F(DirectUpdateTest, InstallsNothingAfterThePlayerHasCancelled) {
    std::promise<void> end;
    const std::shared_future<void> isOver = end.get_future().share();
    // Far more tasks than the pool has threads, all waiting for the same future, so the check of
    // the package cannot begin before they are released.
    for (int i = 0; i < 1000; ++i) WorkerPool::Shared().Run([isOver] { isOver.wait(); });
    EXPECT_TRUE(Start());
    AnswerRequest("abc");
    // The banner now says that the file is being checked, so the download is over and only the
    // check is outstanding.
    EXPECT_TRUE(Testing::RunUntil([] { return TextOfBanner() == "กำลังตรวจไฟล์"; }));
    Gui::Press("ยกเลิก");
    Frame::Run(0.1);
    // Releasing the workers only after the cancellation lets the check finish late. The frames
    // that follow give its outcome time to arrive, and it must neither open the installer nor add
    // a second result.
    end.set_value();
    EXPECT_NEAR(AwaitEndOfBanner(), 3, 0.8f);
    EXPECT_EQ(Result, "cancelled by the player;");
    EXPECT_EQ(Installer::Calls, 0);
}

TEST(AppUpdateTest, ReadsTheBuildNumberFromThePackagedFile) {
    // White space around the number is ignored, but "4x" gives 0 and not 4. A missing resource
    // gives 0 as well.
    for (const auto& [stamp, build] : {std::pair("\t42\n", 42), {"4x", 0}, {"", 0}}) {
        Platform::Resources::Put("buildstamp", stamp);
        EXPECT_EQ(UI::AppUpdate::Build(), build);
    }
    Platform::Resources::Remove("buildstamp");
    EXPECT_EQ(UI::AppUpdate::Build(), 0);
}

}  // namespace
}  // namespace Velmora::Boot

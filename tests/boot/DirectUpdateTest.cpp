// The app's update without a store, and the app's build number.
#include "boot/update/DirectUpdate.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "base/Crypto.h"
#include "base/Files.h"
#include "base/Settings.h"
#include "boot/AppUpdate.h"
#include "platform/Frame.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Gui.h"
#include "platform/device/App.h"
#include "platform/device/Host.h"
#include "standins/files/TempFolder.h"
#include "tests/support/RawServer.h"
#include "tests/support/RunUntil.h"

namespace Velmora::Boot {
namespace {

using Platform::Frame, Platform::Gui, Platform::SceneObject;

// Counts the calls of the system's installer.
struct Installer : Platform::Host {
    static inline int Calls = 0;
    void InstallDownloadedApp() override { ++Calls; }
};

struct DirectUpdateTest : testing::Test {
    DirectUpdateTest() {
        Platform::App::DataFolder = Folder.Path;
        Settings::PackageAddress = "http://127.0.0.1:" + std::to_string(Server.Port()) + "/download/";
        Platform::Host::Set(std::make_unique<Installer>());
        Installer::Calls = 0;
    }
    ~DirectUpdateTest() override {
        for (int i = 0; i < 40; ++i) Frame::Run(1);  // until the banner has disappeared
        EXPECT_FALSE(SceneObject::Find("DirectUpdate"));
        Settings::PackageAddress.clear();
    }

    bool Start(std::string_view name = "game.apk", std::int64_t size = 3) {
        return DirectUpdate::Start(Settings::PackageAddress + std::string(name), size, HashOfAbc, 43,
                                   [this](const std::string& result) { Result += result + ";"; });
    }
    // Accepts one request, and answers it with a body of three bytes.
    void AnswerRequest(std::string_view body) {
        Server.Accept();
        Server.Receive(20);
        const std::string text = "HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\n" + std::string(body);
        Server.Send({text.begin(), text.end()});
    }
    void AwaitResult() {
        EXPECT_TRUE(Testing::RunUntil([this] { return !Result.empty(); }));
    }

    const Testing::TempFolder Folder;
    Testing::RawServer Server;
    const std::string HashOfAbc = " BA7816BF8F01CFEA414140DE5DAE2223B00361A396177A9CB410FF61F20015AD ";
    std::string Result;  // all results of the update, each followed by a semicolon
};

TEST_F(DirectUpdateTest, InstallsOnlyAPackageWithTheRightHash) {
    EXPECT_TRUE(Start());
    EXPECT_TRUE(Start());
    EXPECT_EQ(std::exchange(Result, ""), "running;");
    AnswerRequest("abc");
    AwaitResult();
    EXPECT_EQ(std::exchange(Result, ""), "installer opened (build 43);");
    EXPECT_EQ(Installer::Calls, 1);
    EXPECT_EQ(Files::ReadText(DirectUpdate::ApkPath()), "abc");
    for (int i = 0; i < 31; ++i) Frame::Run(1);

    EXPECT_TRUE(Start());
    AnswerRequest("abd");
    AwaitResult();
    EXPECT_TRUE(
        Result.starts_with("sha256 a52d159f262b2c6ddb724a61840befc36eb30c88877a4030b65cbe86298449c9 is not"))
        << Result;
    EXPECT_EQ(Installer::Calls, 1);
    EXPECT_FALSE(Files::Exists(DirectUpdate::ApkPath()));
}

TEST_F(DirectUpdateTest, SaysWhyNothingWasInstalled) {
    EXPECT_FALSE(Start("game.APK"));
    EXPECT_FALSE(Start("game.apk", 0));
    const std::string address = std::exchange(Settings::PackageAddress, "");
    EXPECT_FALSE(DirectUpdate::Start(address + "game.apk", 3, HashOfAbc, 43, {}));
    Settings::PackageAddress = address;
    EXPECT_EQ(std::exchange(Result, ""), "refused;refused;");

    EXPECT_TRUE(Start("game.apk", 4));
    AnswerRequest("abc");
    AwaitResult();
    EXPECT_EQ(std::exchange(Result, ""), "size 3, the server says 4;");
    for (int i = 0; i < 9; ++i) Frame::Run(1);

    EXPECT_TRUE(Start());
    Frame::Run(0.1);
    EXPECT_EQ(std::ranges::count(Gui::Drawn(), "กำลังดาวน์โหลดเวอร์ชันใหม่  0.0 / 0.0 MB", &Gui::Item::Text), 1);
    Gui::Press("ยกเลิก");
    Frame::Run(0.1);
    EXPECT_EQ(Result, "cancelled by the player;");
    EXPECT_EQ(Installer::Calls, 0);
}

TEST(AppUpdateTest, ReadsTheBuildNumberFromThePackagedFile) {
    for (const auto& [stamp, build] : {std::pair("\t42\n", 42), {"4x", 0}, {"", 0}}) {
        Platform::Resources::Put("buildstamp", stamp);
        EXPECT_EQ(UI::AppUpdate::Build(), build);
    }
    Platform::Resources::Remove("buildstamp");
    EXPECT_EQ(UI::AppUpdate::Build(), 0);
}

}  // namespace
}  // namespace Velmora::Boot

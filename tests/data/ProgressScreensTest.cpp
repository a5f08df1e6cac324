// Checks what the player sees while the server or the disk is silent during a download or a patch.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <regex>

#include "base/Settings.h"
#include "data/delivery/DataPatch.h"
#include "data/delivery/DataUnpack.h"
#include "platform/Frame.h"
#include "platform/device/Device.h"
#include "platform/device/Screen.h"
#include "standins/files/RandomGameFiles.h"
#include "standins/phone/DiskFaults.h"
#include "tests/data/TestPaks.h"
#include "tests/support/FreshProcess.h"
#include "tests/support/RunUntil.h"

namespace Velmora::World {
namespace {

using Demo::DataServer, Demo::DiskFaults, Demo::MadeUpBytes;

// A phone without game data, and its server.
struct SilentPhone {
    SilentPhone() {
        Files::Replace(Folder / "trusted.pem", Server.Certificate());
        setenv("SSL_CERT_FILE", (Folder / "trusted.pem").c_str(), 1);
        Settings::DataServerPin = Server.Pin();
        Server.HasCdn = true;
        Server.ChangeResponses([this](const std::string& path, DataServer::Response& response) {
            std::unique_lock lock(Mutex);
            const auto responds = [&] { return SilentAt.empty() || path.find(SilentAt) == path.npos; };
            IsSilent |= !responds();
            Changed.wait(lock, responds);
            // The server has these files, but the CDN has not.
            if (path.starts_with("/net/") && (path.ends_with("/b.png") || path.ends_with("/ui.pak")))
                response.Status = 404;
        });
        Platform::App::DataFolder = Folder / "data";
        Files::CreateFolders(Platform::App::DataFolder);
        Platform::Device::System = Platform::Device::Kind::Android;
        Platform::MainThread::Claim();
        Testing::SetStartWords("-online " + Server.Address());
        ProgressScreen::Draw = [this](const ProgressScreen& screen) {
            const std::string text =
                fmt::format("{:.2f}  {}  {}", screen.Progress, screen.Title, screen.Detail);
            // The number of seconds without progress varies, because game time runs faster here than the
            // threads that download.
            Shown = std::regex_replace(text, std::regex("\\d+ วิ"), "N วิ");
        };
    }
    ~SilentPhone() { BeSilentAt(""); }

    // From now on, the server responds to all requests but those whose path contains this text.
    void BeSilentAt(const std::string& path) {
        const std::scoped_lock lock(Mutex);
        SilentAt = path;
        IsSilent = false;
        Changed.notify_all();
    }
    // Waits until the app has sent a request to which the server does not respond.
    bool WaitsForServer() {
        return Testing::RunUntil([this] {
            const std::scoped_lock lock(Mutex);
            return IsSilent;
        });
    }
    // Waits until the screen shows this.
    testing::AssertionResult Shows(const std::string& screen) {
        if (Testing::RunUntil([&] { return Shown == screen; })) return testing::AssertionSuccess();
        return testing::AssertionFailure() << "the screen shows\n" << Shown;
    }

    Testing::TempFolder Folder;
    std::string Shown;  // what the screen shows now
    std::mutex Mutex;   // guards SilentAt and IsSilent
    std::condition_variable Changed;
    std::string SilentAt;
    bool IsSilent = false;  // whether a request has got no response since the last call of BeSilentAt
    DataServer Server;      // the last field, because its threads use the others
};

TEST(ProgressScreens, ShowEachStepOfADownloadAndOfPatches) {
    Testing::InFreshProcess([] {
        constexpr int hour = 3'600'000;  // milliseconds
        SilentPhone phone;
        const auto closeApp = [] {
            Destroy(Platform::SceneObject::Find("DataUnpack"));
            Platform::Frame::Run(0.05);
        };
        DataServer::FileMap city;
        for (const char* path :
             {"cars.txt", "sound/a.mp3", "sound/b.mp3", "cars/a.kqm", "field/kr/1.zvt", "ui/a.png"})
            city[path] = MadeUpBytes(path, 2 << 20);

        DataUnpack::Start_();  // the server has no files yet
        ASSERT_TRUE(
            phone.Shows("-1.00  การเชื่อมต่อขัดข้อง - กำลังลองใหม่ (โหลดต่อจากเดิม)  กรุณาตรวจสอบการเชื่อมต่ออินเทอร์เน็ต"));
        closeApp();
        phone.Server.Publish(city, "one");
        phone.BeSilentAt("/manifest2");
        DataUnpack::Start_();
        ASSERT_TRUE(phone.Shows("-1.00  กำลังเชื่อมต่อเซิร์ฟเวอร์  "));
        phone.BeSilentAt("/cars.pak");
        ASSERT_TRUE(phone.Shows(
            "0.67  กำลังโหลดข้อมูลเกม (ครั้งแรกครั้งเดียว)  4 / 6 MB  ·  หยุดนิ่ง N วิ (เช็กเน็ต) · จะต่อเองอัตโนมัติ"));
        phone.BeSilentAt("/b.mp3");
        ASSERT_TRUE(phone.Shows(
            "0.83  กำลังโหลดข้อมูลเกม (ครั้งแรกครั้งเดียว)  10 / 12 MB  ·  2 ไฟล์  ·  หยุดนิ่ง N วิ (เช็กเน็ต) · "
            "จะต่อเองอัตโนมัติ"));
        closeApp();
        // The next start checks what the phone has already, but the disk does not answer.
        phone.Server.Publish(city, "one", false);
        phone.BeSilentAt("/paks/index.txt");
        DataUnpack::Start_();
        ASSERT_TRUE(phone.WaitsForServer());
        DiskFaults::FailLookUps(hour);
        phone.BeSilentAt("");
        ASSERT_TRUE(phone.Shows("0.00  กำลังตรวจไฟล์ที่โหลดไว้แล้ว  0 / 6 ไฟล์"));
        DiskFaults::FailLookUps(0);
        ASSERT_TRUE(Testing::RunUntil(GameData::Ready));
        closeApp();

        city["sound/a.mp3"] = city["ui/b.png"] = MadeUpBytes("new", 1 << 20);
        city["cars/a.kqm"] = MadeUpBytes("new", 1 << 19);
        phone.Server.Publish(city, "version2");
        phone.BeSilentAt("/manifest2");
        bool isDone = false;
        DataPatch::Begin([&isDone] { isDone = true; });
        ASSERT_TRUE(phone.WaitsForServer());
        ASSERT_TRUE(phone.Shows("0.30  กำลังเชื่อมต่อเซิร์ฟเวอร์  "));
        DiskFaults::FailLookUps(hour);
        phone.BeSilentAt("/bundle");
        ASSERT_TRUE(phone.Shows("0.88  กำลังตรวจสอบไฟล์เกม  ข้อมูล version2"));
        DiskFaults::FailAllButChanges(GameData::Root(), hour);
        DiskFaults::FailLookUps(0);
        ASSERT_TRUE(phone.Shows("0.00  กำลังตรวจสอบการอัปเดต  0 / 3 ไฟล์"));
        DiskFaults::FailAllButChanges("", 0);
        ASSERT_TRUE(phone.Shows(
            "0.60  กำลังดาวน์โหลดข้อมูลเกม  2 / 3 ไฟล์  (1.5 / 2.5 MB)  ·  หยุดนิ่ง N วิ (เช็กเน็ต) · จะต่อเองอัตโนมัติ"));
        ASSERT_TRUE(phone.WaitsForServer());
        // The app waits until the disk answers, instead of downloading the file again.
        phone.Server.TakeRequests();
        DiskFaults::FailAllButChanges(Platform::App::DataFolder, 500);
        phone.BeSilentAt("");
        ASSERT_TRUE(phone.Shows("1.00  อัปเดตข้อมูลเกมเสร็จสิ้น  ข้อมูล version2"));
        ASSERT_TRUE(Testing::RunUntil([&isDone] { return isDone; }));
        EXPECT_EQ(std::ranges::count(phone.Server.TakeRequests(), "/bundle"), 0);

        const auto waitForEnd = [] {
            ASSERT_TRUE(Testing::RunUntil([] { return !Platform::SceneObject::Find("DataPatch"); }));
        };
        DataPatch::Begin({});
        ASSERT_TRUE(phone.Shows("1.00  ตรวจสอบไฟล์เสร็จสิ้น  ข้อมูล version2"));
        waitForEnd();
        phone.BeSilentAt("/manifest2");
        DataPatch::Repair({});
        ASSERT_TRUE(phone.WaitsForServer());
        ASSERT_TRUE(phone.Shows("0.30  กำลังเชื่อมต่อเซิร์ฟเวอร์  "));
        DiskFaults::FailAllButChanges(GameData::Root(), hour);
        phone.BeSilentAt("");
        ASSERT_TRUE(phone.Shows("0.00  กำลังตรวจสอบไฟล์ในเครื่อง (ครั้งแรกเท่านั้น)  0 / 7 ไฟล์"));
        DiskFaults::FailAllButChanges("", 0);
        waitForEnd();

        phone.Server.Publish({}, "nothing");
        DataPatch::Begin({});
        ASSERT_TRUE(phone.Shows("1.00  เชื่อมต่อเซิร์ฟเวอร์ไม่ได้ - เล่นด้วยข้อมูลเดิม  ข้อมูล nothing-"));
        waitForEnd();
        Testing::SetStartWords("-patchdemo -bootshot shot.png 1");
        EXPECT_TRUE(DataPatch::Wanted());
        DataPatch::Begin({});
        for (int i = 0; i < 3; ++i) Platform::Frame::Run(0.05);
        EXPECT_EQ(Platform::Screen::TakeCapture(), "");
        ASSERT_TRUE(phone.Shows("1.00  ตรวจสอบไฟล์เสร็จสิ้น  ข้อมูล 3f9a1c07"));
        EXPECT_EQ(Platform::Screen::TakeCapture(), "shot.png");
    });
}

}  // namespace
}  // namespace Velmora::World

// Saves screenshots of the screens at the start of the app into a folder.
#include <fmt/format.h>

#include <functional>
#include <random>

#include "base/Files.h"
#include "base/Random.h"
#include "boot/screens/GateScreen.h"
#include "boot/screens/IntroStage.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/screens/LoginArt.h"
#include "platform/Frame.h"
#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"

using namespace Velmora;
using namespace Velmora::Platform;
using UI::GateScreen, UI::LoadingScreen;

int main(int count, char** words) {
    const std::string folder = count == 2 ? words[1] : "";
    if (folder.empty() || folder.starts_with("-")) {
        fmt::print("Saves screenshots of the screens at the start of the app.\n\n    {} FOLDER\n", words[0]);
        return folder == "--help" || folder == "-h" ? 0 : 1;
    }
    Files::CreateFolders(folder);
    Screen::SetDisplay({1600, 720}, {64, 0, 1536, 720});
    Random::SetSource(std::mt19937());  // makes the images the same each time
    const GlContext context;
    Drawing::Set(std::make_unique<GlDrawing>());
    const auto saveScreenshot = [&](const char* name) {
        Screen::Capture(Files::Join(folder, fmt::format("{}.png", name)));
        Frame::Run(0.01);
    };
    // No event of the intro is a multiple of this time. Otherwise, rounding errors could move it by a frame.
    constexpr double frameSeconds = 0.047;
    std::function<void()> drawLoading = [] {};  // called in every frame
    const auto wait = [&drawLoading](double seconds) {
        for (; seconds > 0; seconds -= frameSeconds) {
            drawLoading();
            Frame::Run(frameSeconds);
        }
    };
    const auto checking = [] { LoadingScreen::Draw("กำลังตรวจสอบเวอร์ชันเกม", -1, ""); };

    UI::IntroStage::Play([&] { drawLoading = checking; });
    wait(2);
    // From now on, the background is a still image. Otherwise, the images would be different each time,
    // because a worker thread decodes the video.
    UI::LoginArt::StopVideo();
    saveScreenshot("intro-splash");
    wait(2.1);
    saveScreenshot("intro-flip");
    wait(0.3);
    saveScreenshot("intro-turned");
    wait(2);
    saveScreenshot("checking");

    drawLoading = [] {
        LoadingScreen::Draw("กำลังดาวน์โหลด", 0.62f, "12.4 MB/s  ·  310.0 / 500.0 MB", "FieldGameStage");
    };
    wait(1);
    saveScreenshot("loading");
    drawLoading = [] {};
    wait(0.5);
    GateScreen::Show(GateScreen::Kind::NoServer, "เชื่อมต่อไม่ได้", "ตรวจสอบอินเทอร์เน็ต แล้วลองใหม่อีกครั้ง",
                     {"ลองใหม่", {}}, {{"ปิดเกม", {}}}, "Velmora Zelta  ·  แอป 1.0 (42)");
    wait(0.1);
    saveScreenshot("gate-no-server");
    GateScreen::Show(GateScreen::Kind::Forced, "ต้องอัปเดตก่อนเล่น",
                     "เวอร์ชันนี้ใช้เล่นไม่ได้แล้ว\nอัปเดตเป็นเวอร์ชันล่าสุดเพื่อเล่นต่อ", {"อัปเดตเลย", {}}, {},
                     "Velmora Zelta  ·  แอป 1.0 (42)  ·  ต้องใช้รุ่น 50 ขึ้นไป");
    wait(0.1);
    saveScreenshot("gate-forced");
    Drawing::Set(std::make_unique<Drawing>());
    return 0;
}

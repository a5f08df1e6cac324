/*
 * Fetches an app package to one fixed path, compares its size and then its SHA-256 with the
 * expected values, and opens the system's installer. Start admits one update at a time through a
 * shared reference. From then on Update moves the work forward: _download is set while the file
 * arrives, _hash is valid while a worker computes the hash, and once neither holds only the
 * banner's remaining time counts. Success, failure and cancelling all end in Finish, which reports
 * the result and sets that time.
 */
#include "boot/update/DirectUpdate.h"

#include <fmt/format.h>

#include <cmath>
#include <limits>

#include "base/Errors.h"
#include "base/Files.h"
#include "base/Forever.h"
#include "base/Futures.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Settings.h"
#include "base/Text.h"
#include "base/WorkerPool.h"
#include "boot/update/CodeSets.h"
#include "platform/assets/Resources.h"
#include "platform/canvas/Gui.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Host.h"
#include "platform/device/Screen.h"
#include "ui/UiKit.h"

namespace Velmora::Boot {

using namespace Platform;

// Nothing here clears the reference. Start relies on it testing false once Update has destroyed
// the object.
static Ref<DirectUpdate>& RunningUpdate() {
    static auto& running = Forever<Ref<DirectUpdate>>();
    return running;
}

std::string DirectUpdate::ApkPath() { return Files::Join(App::DataFolder, "update.apk"); }

bool DirectUpdate::Start(const std::string& url, std::int64_t size, std::string_view sha256, int build,
                         Result done) {
    // This comes before the checks, so the arguments of a second request are not even looked at.
    if (RunningUpdate()) {
        if (done) done("running");
        return true;
    }
    // InstallIfHashMatches compares the hashes as plain text, so capitals and surrounding spaces
    // must go first.
    Package package{url, ToLower(Trim(sha256)), size, build};
    const std::string& prefix = Settings::PackageAddress;
    // Every text starts with an empty prefix, so without a configured address all updates are
    // refused. The size must be positive because DrawGui divides by it. A SHA-256 has 32 bytes,
    // hence 64 hexadecimal digits.
    if (prefix.empty() || !url.starts_with(prefix) || !url.ends_with(".apk") || size <= 0 ||
        package.Sha256.size() != 64) {
        Log::Warning(fmt::format("direct update: refused (url '{}', size {}, sha256 '{}')", url, size,
                                 package.Sha256));
        if (done) done("refused");
        return false;
    }
    const auto object = SceneObject::Create("DirectUpdate");
    // Without this, a change of scene would end the update halfway.
    object->SurviveLoads();
    RunningUpdate() = object->Add<DirectUpdate>(std::move(package), std::move(done));
    return true;
}

static void DeletePackage() {
    try {
        Files::Delete(DirectUpdate::ApkPath());
    } catch (const IoException&) {
        // The next download overwrites the file.
    }
}

// No time limit applies to the banner until Finish sets one, so _hideAt starts at the highest
// value. A package left from an earlier update is deleted before the new download begins.
DirectUpdate::DirectUpdate(Package package, Result done)
    : _package(std::move(package)),
      _done(std::move(done)),
      _status("กำลังดาวน์โหลดเวอร์ชันใหม่"),
      _hideAt(std::numeric_limits<double>::max()) {
    DeletePackage();
    Log::Info(fmt::format("direct update: downloading build {} {} ({} bytes) -> {}", _package.Build,
                          _package.Url, _package.Size, ApkPath()));
    _download = std::make_unique<Download>(_package.Url, ApkPath());
}

// Takes at most one step per call and never waits: the hash is fetched only when it is ready, so
// the main thread is not blocked.
void DirectUpdate::Update() {
    if (_download) {
        if (_download->IsDone()) HashIfComplete();
    } else if (_hash.valid()) {
        if (IsReady(_hash)) InstallIfHashMatches();
    } else if (Time::Real() > _hideAt) {
        Destroy(Object());
    }
}

void DirectUpdate::HashIfComplete() {
    // Moving the pointer out makes _download null on every path, so Update cannot come here twice,
    // while the local one still gives access to the error and status code.
    const auto download = std::move(_download);
    if (!download->Error().empty())
        return Fail(fmt::format("failed {} {}", download->StatusCode(), download->Error()),
                    "ดาวน์โหลดไม่สำเร็จ ลองกดอัปเดตอีกครั้งภายหลัง");
    // Start accepts only positive sizes, so -1 never matches and an unreadable file ends as a
    // wrong size.
    std::int64_t size = -1;
    try {
        size = Files::Size(ApkPath());
    } catch (const IoException& error) {
        Log::Warning(fmt::format("direct update: {}", error.what()));
    }
    if (size != _package.Size)
        return Fail(fmt::format("size {}, the server says {}", size, _package.Size),
                    "ไฟล์ที่ดาวน์โหลดไม่ครบ ลองกดอัปเดตอีกครั้งภายหลัง");
    _status = "กำลังตรวจไฟล์";
    // The task gets its own copy of the path and does not touch this object, which may be gone
    // before the task ends.
    _hash = WorkerPool::Shared().Run([path = ApkPath()] { return V2Core::Sha256File(path); });
}

void DirectUpdate::InstallIfHashMatches() {
    std::string hash;
    try {
        // get() also makes _hash invalid, which moves Update on to the banner's time.
        hash = _hash.get();
    } catch (const std::exception& error) {
        // The error's text takes the place of the hash, so the comparison fails and the result
        // names the cause.
        hash = error.what();
    }
    if (hash == _package.Sha256) return Install();
    Fail(fmt::format("sha256 {} is not the server's {}", hash, _package.Sha256),
         "ไฟล์ไม่ตรงกับของเซิร์ฟเวอร์ ไม่ได้ติดตั้ง");
}

// Success means only that the installer has opened, not that the player has confirmed. Neither
// outcome deletes the package here.
void DirectUpdate::Install() {
    try {
        Host::Current().InstallDownloadedApp();
    } catch (const std::exception& error) {
        return Finish(fmt::format("installer: {}", error.what()),
                      fmt::format("เปิดหน้าติดตั้งไม่ได้: {}", error.what()), 15);
    }
    Finish(fmt::format("installer opened (build {})", _package.Build),
           "กด \"ติดตั้ง\" ได้เลย ไม่ต้องลบแอปเดิม ข้อมูลไม่หาย", 30);
}

void DirectUpdate::Cancel() {
    // Cancelling is possible while downloading or hashing, so both are cleared; otherwise Update
    // would carry on with the next step.
    _download.reset();
    _hash = {};  // the worker thread finishes, but its result is not needed
    DeletePackage();
    Finish("cancelled by the player", "ยกเลิกการดาวน์โหลดแล้ว", 3);
}

void DirectUpdate::Fail(const std::string& result, std::string status) {
    DeletePackage();
    Finish(result, std::move(status), 8);
}

void DirectUpdate::Finish(const std::string& result, std::string status, double seconds) {
    Log::Info(fmt::format("direct update: {}{}{}", result, status.empty() ? "" : " - ", status));
    _status = std::move(status);
    _hideAt = Time::Real() + seconds;
    // Emptying _done before the call ensures that the caller hears only one result. If the
    // function calls Start again, it gets "running", because this object lives until its banner
    // has gone.
    const Result done = std::exchange(_done, {});
    if (!done) return;
    try {
        done(result);
    } catch (const std::exception&) {
        // The caller's function has failed. The update itself has already ended.
    }
}

void DirectUpdate::DrawGui() {
    if (!_download && !_hash.valid() && Time::Real() > _hideAt) return;
    UI::UiKit::GuiFont();
    Platform::Gui::Depth = -150;
    // All measures are fractions of the screen. At 1920 x 1080 the banner is 1228.8 wide and 183.6
    // high, and its text size is 0.034 * 1080 = 36.72, rounded to 37.
    const auto screenWidth = static_cast<float>(Screen::Size().Width);
    const auto screenHeight = static_cast<float>(Screen::Size().Height);
    const float shorterSide = std::min(screenWidth, screenHeight);
    const float x = 0.18f * screenWidth;
    const float y = 0.02f * screenHeight;
    const float width = 0.64f * screenWidth;
    const float height = 0.17f * shorterSide;
    Platform::Gui::Fill({x, y, width, height}, {0.08f, 0.1f, 0.14f, 0.92f});

    const float left = x + 0.02f * shorterSide;
    const float length = 0.72f * width;
    std::string text = _status;
    if (_download) {
        const std::int64_t received = _download->Received();
        text += fmt::format("  {} / {} MB", Megabytes(received, 1), Megabytes(_package.Size, 1));
        // The clamp keeps the bar inside its track if more bytes arrive than announced. 30 of 120
        // MB fill a quarter.
        const float fraction =
            std::clamp(static_cast<float>(received) / static_cast<float>(_package.Size), 0.0f, 1.0f);
        const Rect track{left, y + 0.66f * height, length, 0.18f * height};
        Platform::Gui::Fill(track, {1, 1, 1, 0.18f});
        Platform::Gui::Fill({track.X, track.Y, length * fraction, track.Height}, {1, 0.78f, 0.25f, 1});
    }
    Platform::Gui::Text({left, y, length, 0.62f * height}, text,
                        {.Size = std::nearbyint(shorterSide * 0.034f), .Align = TextAlign::MiddleLeft});
    // The button exists only while there is something to cancel. It comes last because Cancel
    // resets _download, which the code above uses.
    if ((_download || _hash.valid()) &&
        Platform::Gui::Button(
            {x + 0.76f * width, y + 0.2f * height, 0.21f * width, 0.6f * height}, "ยกเลิก",
            {.Size = std::nearbyint(shorterSide * 0.032f), .Align = TextAlign::MiddleCentre}))
        Cancel();
}

}  // namespace Velmora::Boot

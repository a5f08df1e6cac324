// The screens of the start check, and the actions of their buttons.
#include <fmt/format.h>

#include <utility>

#include "base/Files.h"
#include "base/Log.h"
#include "base/Numbers.h"
#include "base/Settings.h"
#include "boot/screens/GateScreen.h"
#include "boot/screens/LoadingScreen.h"
#include "boot/update/InAppUpdate.h"
#include "boot/update/UpdateV2State.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"

namespace Velmora::Boot {

using Platform::Device;
using UI::GateScreen;

void UpdateV2::Update() {
    State& state = TheState();
    // The button only sets WantsRetry; the retry itself happens here, outside the button's call.
    // Otherwise the store is polled before the boxes are chosen, because PollStoreUpdate can close
    // the recommended box.
    if (!state.WantsRetry) {
        PollStoreUpdate();
        ShowScreens();
        return;
    }
    state.WantsRetry = false;
    Log::Info("v2: the start check again (ลองใหม่)");
    GateScreen::Hide();
    // Goes together with Hide. If Shown kept the value Stop and the new check failed as well,
    // ShowScreens would see no change and leave the screen without a box.
    state.Shown = State::Box::None;
    Retry();
    // Without a network, the check may fail immediately. The player should still see that the app has tried.
    UI::LoadingScreen::Draw(Check::FirstStage, -1, "");
    // Call a copy, because the function may set AfterRetry again.
    if (const auto retried = state.AfterRetry) retried();
}

void UpdateV2::DrawGui() {
    const State& state = TheState();
    if (GateScreen::IsShown() || state.RequiredIsUp || state.RecommendedIsUp || !state.ShowsProgress ||
        state.Done)
        return;
    // Stage, Received and Total are each read once, because the check's thread can change them
    // during drawing. The test and the use must see the same value.
    const char* stage = state.Stage;
    const char* title = *stage ? stage : Check::FirstStage;
    const std::int64_t received = state.Received, total = state.Total;
    // Total is 0 until a download begins, so there is no fraction to calculate and no division by
    // 0. Later, 20 of 50 million bytes give 0.4.
    if (total <= 0) return UI::LoadingScreen::Draw(title, -1, Files::LastingError());
    UI::LoadingScreen::Draw(title, static_cast<float>(received) / static_cast<float>(total),
                            fmt::format("{} / {} MB", Megabytes(received, 1), Megabytes(total, 1)));
}

// ---- Boxes

void UpdateV2::ShowScreens() {
    using Box = State::Box;
    State& state = TheState();
    // The first match wins: a stopped start comes before a required update, and that before a
    // recommended one. Done is asked before GateStop, which the check's thread may still be
    // writing.
    const Box box = state.Done && !state.GateStop.empty() ? Box::Stop
                    : state.RequiredIsUp                  ? Box::Forced
                    : state.RecommendedIsUp               ? Box::Optional
                                                          : Box::None;
    // Acts only when the box changes, so a box that stays up is not built again at each Update.
    if (std::exchange(state.Shown, box) == box) return;
    switch (box) {
        case Box::None: return GateScreen::Hide();
        case Box::Stop: {
            std::optional<GateScreen::Choice> quit;
            if (!IsIos()) quit = {"ปิดเกม", Quit};
            return GateScreen::Show(
                GateScreen::Kind::NoServer, "เชื่อมต่อไม่ได้", "ตรวจสอบอินเทอร์เน็ต แล้วลองใหม่อีกครั้ง",
                {"ลองใหม่", [] { TheState().WantsRetry = true; }}, std::move(quit), VersionLine(0));
        }
        case Box::Forced:
            return GateScreen::Show(GateScreen::Kind::Forced, "ต้องอัปเดตก่อนเล่น",
                                    "เวอร์ชันนี้ใช้เล่นไม่ได้แล้ว\nอัปเดตเป็นเวอร์ชันล่าสุดเพื่อเล่นต่อ",
                                    {"อัปเดตเลย", [] { StartAppUpdate(true); }}, {},
                                    VersionLine(state.Answer ? state.Answer->Min : 0));
        case Box::Optional:
            return GateScreen::Show(GateScreen::Kind::Optional, "มีเวอร์ชันใหม่",
                                    "อัปเดตตอนนี้เพื่อรับสิ่งใหม่ล่าสุด\nหรือเล่นต่อแล้วค่อยอัปเดตทีหลังก็ได้",
                                    {"อัปเดต", [] { StartAppUpdate(false); }}, {{"ไว้ทีหลัง", CloseRecommended}},
                                    VersionLine(0));
    }
}

std::string UpdateV2::VersionLine(int need) {
    const auto& inputs = TheState().CheckInputs;
    // Before Begin has gathered the inputs, the build is shown as "-". For version 1.4 with build
    // 210 and a `need` of 215, the line shows 1.4 (210), followed by 215.
    std::string line = fmt::format("Velmora Zelta  ·  แอป {} ({})", Platform::App::Version,
                                   inputs ? std::to_string(inputs->Build) : "-");
    if (need > 0) line += fmt::format("  ·  ต้องใช้รุ่น {} ขึ้นไป", need);
    return line;
}

void UpdateV2::CloseRecommended() {
    State& state = TheState();
    state.RecommendedIsUp = false;
    state.Flow = State::StoreFlow::None;  // a late failure must not open the store over the running game
    GateScreen::Hide();
    state.Shown = State::Box::None;
    // The callback is taken out of the state before it is called. So it runs once, even if both
    // the button and the store update close the box, and it may register a new one.
    if (const auto closed = std::exchange(state.AfterRecommended, {})) closed();
}

void UpdateV2::Quit() {
    Log::Info("v2: the player closed the app at the start screen");
    // Only sets a flag, so the app is still running when this returns.
    Platform::App::IsQuitting = true;
}

// ---- Stores

void UpdateV2::StartAppUpdate(bool forced) {
    const std::string store = TheState().Answer ? TheState().Answer->Store : "";
    Log::Info(fmt::format("v2: update button ({}) store {}", forced ? "forced" : "optional", store));
    if (!Device::IsPhone()) return Log::Info("v2: a computer - no store opened");
    // Play's update inside the app needs both the store "play" and a successful start. Then Flow
    // tells PollStoreUpdate to watch it; in the other cases, a link is opened right away.
    if (store == "play" && InAppUpdate::PlayUpdateStart(forced))
        TheState().Flow = forced ? State::StoreFlow::Forced : State::StoreFlow::Optional;
    else
        OpenStore(store);
}

// Returns whether the browser or the app store could open the link.
static bool OpenLink(const std::string& link) try {
    Platform::Host::Current().OpenAddress(link);
    return true;
} catch (const std::exception& error) {
    Log::Warning(fmt::format("v2: store link: {}", error.what()));
    return false;
}

void UpdateV2::OpenStore(const std::string& store) {
    if (!Device::IsPhone()) return Log::Info(fmt::format("v2: a computer - no store opened ({})", store));
    const std::string& packages = Settings::PackageAddress;
    // The answer's address is opened only if it begins with the address from the settings. An
    // empty setting is ruled out first, because any text starts with an empty one. If a condition
    // fails, the store page is opened instead.
    if (store == "direct" && TheState().Answer && !packages.empty() &&
        TheState().Answer->Url.starts_with(packages))
        OpenLink(TheState().Answer->Url);
    else if (store == "testflight")
        OpenLink(Settings::TestFlightLink);
    else
        OpenStorePage(store == "appstore" || IsIos() ? "appstore" : "play");
}

void UpdateV2::OpenStorePage(const std::string& store) {
    const std::string& link = store == "appstore" ? Settings::AppStorePage : Settings::PlayStoreLink;
    Log::Info("v2: store page " + link);
    // Only Play has a second link to try. If the App Store page cannot be opened, the log entry
    // from OpenLink is all that happens.
    if (!OpenLink(link) && store == "play") OpenLink(Settings::PlayStorePage);
}

void UpdateV2::PollStoreUpdate() {
    State& state = TheState();
    if (state.Flow == State::StoreFlow::None) return;
    const std::string word = InAppUpdate::PlayUpdateState();
    // An empty word leaves Flow set, so the next Update asks again.
    if (word.empty()) return;
    Log::Info("v2: Play in-app update: " + word);
    // Any other word ends the watching, so it is handled once. "started" closes the box of a
    // recommended update but leaves a forced one up; "none" or a word beginning with "fail" opens
    // the store page in both cases.
    const bool isForced = std::exchange(state.Flow, State::StoreFlow::None) == State::StoreFlow::Forced;
    if (word == "none" || word.starts_with("fail"))
        OpenStorePage("play");
    else if (!isForced && word == "started")
        CloseRecommended();
}

}  // namespace Velmora::Boot

/*
 * Plays the app frame by frame until the playing time is over, the app quits or the start cannot
 * succeed. Each pass first serves a requested screenshot, then runs one ordinary frame and sleeps
 * out the rest of its 16 ms. Drawing rests except while a screenshot is taken.
 */
#include "app/Offscreen.h"

#include <fmt/format.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <thread>

#include "base/Log.h"
#include "boot/screens/GateScreen.h"
#include "boot/update/UpdateV2.h"
#include "data/delivery/DataUnpack.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "platform/scene/Module.h"
#include "platform/sound/Speaker.h"

namespace Velmora::App {

using namespace Platform;

// Draws two frames and saves the second one, because reflections are one frame old.
static void TakeScreenshot(const std::string& path) {
    Drawing::SetResting(false);
    Frame::Run();
    // Must stand between the two frames: before the first, it would save that one, with outdated
    // reflections.
    Screen::Capture(path);
    Frame::Run();
    Drawing::SetResting(true);
}

// Returns why the game cannot start without a player's help, or an empty text if it still may.
static std::string ReasonToGiveUp() {
    if (UI::GateScreen::IsShown())
        return fmt::format("The start waits for a player: {}", Boot::UpdateV2::Report());
    const auto download = SceneObject::Find("DataUnpack");
    if (download && download->Get<World::DataUnpack>()->MissingSpace() > 0)
        return "The disk has no room for the game data.";
    return "";
}

void RunOffscreen(double seconds, bool takesScreenshots) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds frameTime(16);
    constexpr std::chrono::seconds maxStartTime(180);
    Screen::SetDisplay({1280, 720});
    setenv("SDL_AUDIODRIVER", "dummy", 1);  // sounds are played, but not heard
    const Speaker speaker;
    std::optional<GlContext> context;
    if (takesScreenshots) {
        context.emplace();
        Drawing::Set(std::make_unique<GlDrawing>());
    }
    Drawing::SetResting(true);
    const auto start = Clock::now();
    std::optional<Clock::time_point> end;  // no value until the game has started
    // Before the game has started there is no time limit here, so only quitting or one of the
    // reasons below ends the loop.
    while (!Platform::App::IsQuitting && Clock::now() < end.value_or(Clock::time_point::max())) {
        // Taken before the work, so that the work counts towards the 16 ms: after 10 ms of it, the
        // sleep lasts 6.
        const auto nextFrame = Clock::now() + frameTime;
        if (const std::string path = Screen::TakeCapture(); !path.empty()) TakeScreenshot(path);
        Frame::Run();
        // The first loaded module marks the start of the game. The playing time counts from here,
        // so a slow download does not shorten it.
        if (!end && !Module::Loaded().empty())
            end = Clock::now() +
                  std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
        if (!end) {
            const std::string reason = Clock::now() - start > maxStartTime
                                           ? "The game has not started within three minutes."
                                           : ReasonToGiveUp();
            if (!reason.empty()) {
                Log::Error(reason);
                break;
            }
        }
        std::this_thread::sleep_until(nextFrame);
    }
    Platform::App::End();
    // Replaces the GL renderer while its context still exists, since `context` is destroyed only
    // on return.
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace Velmora::App

#include "app/Offscreen.h"

#include <chrono>
#include <cstdlib>
#include <optional>
#include <thread>

#include "base/Log.h"
#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Screen.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "platform/scene/Module.h"
#include "platform/sound/Speaker.h"

namespace Velmora::App {

using namespace Platform;

// Draws a frame before the one that is kept: what is seen in mirrors comes a frame late.
static void TakePicture(const std::string& path) {
    Drawing::SetResting(false);
    Frame::Run();
    Screen::Capture(path);
    Frame::Run();
    Drawing::SetResting(true);
}

void RunOffscreen(double seconds, bool takesPictures) {
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds frame(16);
    constexpr std::chrono::seconds longestStart(180);
    Screen::SetDisplay({1280, 720});
    setenv("SDL_AUDIODRIVER", "dummy", 1);  // all is played, and nothing heard
    const Speaker speaker;
    std::optional<GlContext> context;
    if (takesPictures) {
        context.emplace();
        Drawing::Set(std::make_unique<GlDrawing>());
    }
    Drawing::SetResting(true);
    const auto start = Clock::now();
    std::optional<Clock::time_point> end;
    while (!Platform::App::IsQuitting && Clock::now() < end.value_or(Clock::time_point::max())) {
        const auto next = Clock::now() + frame;
        if (const std::string path = Screen::TakeCapture(); !path.empty()) TakePicture(path);
        Frame::Run();
        if (!end && !Module::Loaded().empty())
            end = Clock::now() +
                  std::chrono::duration_cast<Clock::duration>(std::chrono::duration<double>(seconds));
        if (!end && Clock::now() - start > longestStart) {
            Log::Error("The app does not get to its game.");
            break;
        }
        std::this_thread::sleep_until(next);
    }
    Platform::App::End();
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace Velmora::App

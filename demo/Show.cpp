/*
 * Runs a demo either live in a window or as a series of screenshots in one PNG file, depending on
 * whether there is an argument. Both ways build the scene only once there is something to draw it
 * with, and its temporary folder lives until the window closes or the image is written. For an
 * image, DrawImage replaces the real clock with fixed steps. Exceptions from either way end in the
 * handler of Show, which turns them into a message and exit code 1.
 */
#include "demo/Show.h"

#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <random>
#include <thread>

#include "base/Files.h"
#include "base/Random.h"
#include "platform/Frame.h"
#include "platform/Window.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/files/TempFolder.h"
#include "trace/StackTrace.h"

namespace Velmora::Demo {

using namespace Platform;

static constexpr PixelSize size{1280, 720};

// Draws the scene at each moment that the exhibit names. The image is the same each time.
static Bitmap DrawImage(const Exhibit& exhibit, const std::string& folder) {
    constexpr double frameSeconds = 1 / 60.0;
    // A default-constructed generator has a fixed seed, so the random numbers repeat in each run.
    Random::SetSource(std::mt19937());
    const GlContext context;
    Screen::SetDisplay(size);
    auto drawing = std::make_unique<GlDrawing>();
    GlDrawing& renderer = *drawing;
    Drawing::Set(std::move(drawing));
    // Smooth edges even without a graphics chip, because a single image may take longer than a frame.
    Device::MaxSamples = 4;
    exhibit.Build(folder);

    const auto runFrame = [&exhibit] {
        // Frames of zero seconds let loading continue while the scene's clock stands still. There
        // is no time limit.
        while (!exhibit.IsReady()) {
            Frame::Run(0);
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
        Frame::Run(frameSeconds);
    };
    Bitmap image;
    double now = 0;
    for (const double moment : exhibit.Moments) {
        Drawing::SetResting(true);
        // `now` carries over from one moment to the next, so the moments must ascend. For 0, 3 and
        // 15, this loop runs no frames, then about 180, then about 720.
        for (; now < moment; now += frameSeconds) runFrame();
        Drawing::SetResting(false);
        runFrame();
        const Bitmap drawn = renderer.Screenshot();
        image.Width = drawn.Width;
        image.Height += drawn.Height;
        // The first pixels are the lowest ones.
        image.Pixels.insert(image.Pixels.begin(), drawn.Pixels.begin(), drawn.Pixels.end());
    }
    App::End();
    // Replaces the GL drawing while `context` still exists. `renderer` is invalid from here on.
    Drawing::Set(std::make_unique<Drawing>());
    return image;
}

int Show(int argumentCount, char** arguments, const Exhibit& exhibit) try {
    LogStackTraces();
    const std::string argument = argumentCount > 1 ? arguments[1] : "";
    if (argumentCount > 2 || argument.starts_with("-")) {
        fmt::print(
            "{}\n\n    {}              shows it in a window\n    {} FILE.png     saves an image of it\n",
            exhibit.About, arguments[0], arguments[0]);
        return argument == "--help" || argument == "-h" ? 0 : 1;
    }
    const Testing::TempFolder folder;
    if (!argument.empty()) {
        Files::Replace(argument, EncodePng(DrawImage(exhibit, folder.Path)));
    } else {
        Window window(exhibit.Title, size);
        exhibit.Build(folder.Path);
        window.Run();
    }
    return 0;
} catch (const std::exception& error) {
    // The window and the folder are already destroyed here, but the parameters can still be used.
    App::End();
    fmt::print(stderr, "{}\nTo save an image instead of opening a window: {} image.png\n", error.what(),
               arguments[0]);
    return 1;
}

}  // namespace Velmora::Demo

#include "demo/Show.h"

#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <thread>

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

static void SaveImage(const Exhibit& exhibit, const std::string& folder, const std::string& path) {
    constexpr double frameSeconds = 1 / 60.0;
    const GlContext context;
    Screen::SetDisplay(size);
    exhibit.Build(folder);
    // These frames are not drawn, because there is no renderer yet.
    for (double seconds = 0; seconds < exhibit.Seconds; seconds += frameSeconds) Frame::Run(frameSeconds);
    // Time stands still in the scene while it waits for files.
    while (!exhibit.IsReady()) {
        Frame::Run(0);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    Drawing::Set(std::make_unique<GlDrawing>());
    // The best quality, because a single image may take longer than a frame.
    Device::MaxSamples = 4;
    Device::MaxAnisotropy = 8;
    Screen::Capture(path);
    for (int i = 0; i < 2; ++i) Frame::Run(frameSeconds);
    App::End();
    Drawing::Set(std::make_unique<Drawing>());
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
        SaveImage(exhibit, folder.Path, argument);
    } else {
        Window window(exhibit.Title, size);
        exhibit.Build(folder.Path);
        window.Run();
    }
    return 0;
} catch (const std::exception& error) {
    App::End();
    fmt::print(stderr, "{}\nTo save an image instead of opening a window: {} image.png\n", error.what(),
               arguments[0]);
    return 1;
}

}  // namespace Velmora::Demo

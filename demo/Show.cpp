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

// Nobody draws the frames that pass before.
static void Draw(const Exhibit& exhibit, const std::string& folder, const std::string& path) {
    constexpr double frame = 1 / 60.0;
    const GlContext context;
    Screen::SetDisplay(size);
    exhibit.Build(folder);
    for (double passed = 0; passed < exhibit.Seconds; passed += frame) Frame::Run(frame);
    while (!exhibit.IsReady()) {  // for files; the scene stands still
        Frame::Run(0);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    Drawing::Set(std::make_unique<GlDrawing>());
    Device::MaxSamples = 4, Device::MaxAnisotropy = 8;  // a single picture may take its time
    Screen::Capture(path);
    for (int i = 0; i < 2; ++i) Frame::Run(frame);
    App::End();
    Drawing::Set(std::make_unique<Drawing>());
}

int Show(int count, char** words, const Exhibit& exhibit) try {
    LogStackTraces();
    const std::string word = count > 1 ? words[1] : "";
    if (count > 2 || word.starts_with("-")) {
        fmt::print("{}\n\n    {}              in a window\n    {} FILE.png     as a picture\n", exhibit.About,
                   words[0], words[0]);
        return word == "--help" || word == "-h" ? 0 : 1;
    }
    const Testing::TempFolder folder;
    if (!word.empty()) {
        Draw(exhibit, folder.Path, word);
    } else {
        Window window(exhibit.Title, size);
        exhibit.Build(folder.Path);
        window.Run();
    }
    return 0;
} catch (const std::exception& error) {
    App::End();
    fmt::print(stderr, "{}\nTo get a picture instead, name a file: {} picture.png\n", error.what(), words[0]);
    return 1;
}

}  // namespace Velmora::Demo

// Shows a made-up scene of the game: in a window, or as a picture in the PNG file that is named.
#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "base/WorkerPool.h"
#include "demo/effects/Scene.h"
#include "platform/Frame.h"
#include "platform/Window.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/files/TempFolder.h"

using namespace Velmora;
using namespace Velmora::Platform;

namespace {

constexpr PixelSize size{1280, 720};

void Draw(const std::string& path, const std::string& folder) {
    const GlContext context;
    Screen::Set(size);
    Demo::BuildScene(folder);
    // Lets three seconds pass in the scene before GlDrawing is set, so that the effects are
    // already under way in the picture.
    for (int i = 0; i < 180; ++i) Frame::Run(1 / 60.0);
    Drawing::Set(std::make_unique<GlDrawing>());
    Screen::Capture(path);
    // Capture is asked for first, and these frames are then drawn with OpenGL.
    for (int i = 0; i < 2; ++i) Frame::Run(1 / 60.0);
    // Destroys the GlDrawing while its context still exists; `context` goes only at the end of the
    // function.
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace

int main(int count, char** words) try {
    // Declared outside the branches, so that the scene's files outlast the window and the picture.
    const Testing::TempFolder folder;
    if (count > 1) {
        Draw(words[1], folder.Path);
    } else {
        Window window("Scene", size);
        Demo::BuildScene(folder.Path);
        window.Run();
    }
    WorkerPool::Shared().Stop();
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\nTo get a picture instead, name a file: %s picture.png\n", error.what(),
                 words[0]);
    return 1;
}

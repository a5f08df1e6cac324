// Shows what the platform layer can do: in a window, or as a picture in the PNG file that is named.
#include <cstdio>
#include <exception>
#include <string>

#include "base/WorkerPool.h"
#include "platform/Frame.h"
#include "platform/Window.h"
#include "platform/drawing/gles/GlContext.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "standins/showcase/Showcase.h"

using namespace Velmora;
using namespace Velmora::Platform;

namespace {

constexpr PixelSize size{1280, 720};

void Draw(const std::string& path) {
    const GlContext context;
    Screen::Set(size);
    Drawing::Set(std::make_unique<GlDrawing>());
    Demo::BuildShowcase();
    Screen::Capture(path);
    for (int i = 0; i < 2; ++i) Frame::Run(0.1);
    Drawing::Set(std::make_unique<Drawing>());
}

}  // namespace

int main(int count, char** words) try {
    if (count > 1) {
        Draw(words[1]);
    } else {
        Window window("Showcase", size);
        Demo::BuildShowcase();
        window.Run();
    }
    WorkerPool::Shared().Stop();
    return 0;
} catch (const std::exception& error) {
    std::fprintf(stderr, "%s\nTo get a picture instead, name a file: showcase picture.png\n", error.what());
    return 1;
}

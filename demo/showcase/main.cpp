// Shows what the platform layer can do: in a window, or as a picture in a PNG file that is named.
#include <cstdio>

#include "base/Files.h"
#include "platform/Frame.h"
#include "platform/Screen.h"
#include "platform/gles/GlContext.h"
#include "platform/gles/GlDrawing.h"
#include "showcase/Showcase.h"

using namespace Velmora;
using namespace Velmora::Platform;

int main(int count, char** words) {
    if (count < 2) return 1;
    Screen::Set({1280, 720});
    const GlContext context;
    Drawing::Set(std::make_unique<GlDrawing>());
    Demo::BuildShowcase();
    Screen::Capture(words[1]);
    for (int i = 0; i < 2; ++i) Frame::Run(0.1);
    Drawing::Set(std::make_unique<Drawing>());
    return 0;
}

#include "platform/device/Screen.h"

#include <mutex>
#include <utility>

#include "platform/device/Host.h"

namespace Velmora::Platform {

namespace {

struct Display {
    std::mutex Gate;
    PixelSize Size{1280, 720}, Native{1280, 720};
    Rect Safe{0, 0, 1280, 720};
    std::string Capture;
};

Display& TheDisplay() {
    static Display display;
    return display;
}

template <class T> T Read(T Display::*what) {
    std::scoped_lock lock(TheDisplay().Gate);
    return TheDisplay().*what;
}

Rect Whole(PixelSize size) { return {0, 0, static_cast<float>(size.Width), static_cast<float>(size.Height)}; }

}  // namespace

PixelSize Screen::Size() { return Read(&Display::Size); }
Rect Screen::SafeArea() { return Read(&Display::Safe); }
PixelSize Screen::NativeSize() { return Read(&Display::Native); }

void Screen::SetRenderSize(PixelSize size, bool fullScreen) {
    {
        Display& display = TheDisplay();
        std::scoped_lock lock(display.Gate);
        if (size.Width < 1 || size.Height < 1) return;
        const Rect old = Whole(display.Size);
        const float x = static_cast<float>(size.Width) / old.Width,
                    y = static_cast<float>(size.Height) / old.Height;
        Rect& safe = display.Safe;
        safe = {safe.X * x, safe.Y * y, safe.Width * x, safe.Height * y};
        display.Size = size;
    }
    Host::Current().SetFullScreen(fullScreen);
}

void Screen::KeepAwake() { Host::Current().KeepAwake(); }

void Screen::Capture(std::string path) {
    std::scoped_lock lock(TheDisplay().Gate);
    TheDisplay().Capture = std::move(path);
}

std::string Screen::TakeCapture() {
    std::scoped_lock lock(TheDisplay().Gate);
    return std::exchange(TheDisplay().Capture, {});
}

void Screen::Set(PixelSize size) { Set(size, Whole(size), size); }

void Screen::Set(PixelSize size, const Rect& safeArea, PixelSize nativeSize) {
    Display& display = TheDisplay();
    std::scoped_lock lock(display.Gate);
    display.Size = size, display.Safe = safeArea, display.Native = nativeSize;
}

}  // namespace Velmora::Platform

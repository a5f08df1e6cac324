#include "platform/device/Screen.h"

#include <functional>
#include <mutex>
#include <utility>

#include "platform/device/Host.h"

namespace Velmora::Platform {

namespace {

bool HasArea(PixelSize size) { return size.Width > 0 && size.Height > 0; }

struct Display {
    std::mutex Gate;
    PixelSize Size{1280, 720}, Native{1280, 720};
    Rect Safe{0, 0, 1280, 720};
    PixelSize Asked;  // by the game, whatever the display is; without area: none
    std::string Capture;

    PixelSize Drawn() const { return HasArea(Asked) ? Asked : Size; }
};

Display& TheDisplay() {
    static Display display;
    return display;
}

template <class F> auto Read(F read) {
    std::scoped_lock lock(TheDisplay().Gate);
    return std::invoke(read, TheDisplay());
}

Rect Whole(PixelSize size) { return {0, 0, static_cast<float>(size.Width), static_cast<float>(size.Height)}; }

}  // namespace

PixelSize Screen::Size() { return Read(&Display::Drawn); }
PixelSize Screen::NativeSize() { return Read(&Display::Native); }

Rect Screen::SafeArea() {
    return Read([](const Display& display) {
        const Rect whole = Whole(display.Size), drawn = Whole(display.Drawn()), &safe = display.Safe;
        const float x = drawn.Width / whole.Width, y = drawn.Height / whole.Height;
        return Rect{safe.X * x, safe.Y * y, safe.Width * x, safe.Height * y};
    });
}

void Screen::SetRenderSize(PixelSize size, bool fullScreen) {
    {
        std::scoped_lock lock(TheDisplay().Gate);
        TheDisplay().Asked = size;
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

void Screen::SetDisplay(PixelSize size) {
    SetDisplay(size, Whole(size), size);
    std::scoped_lock lock(TheDisplay().Gate);
    TheDisplay().Asked = {};
}

void Screen::SetDisplay(PixelSize size, const Rect& safeArea, PixelSize nativeSize) {
    if (!HasArea(size)) return;
    Display& display = TheDisplay();
    std::scoped_lock lock(display.Gate);
    const bool isTurned = (size.Width > size.Height) != (display.Asked.Width > display.Asked.Height);
    if (isTurned) std::swap(display.Asked.Width, display.Asked.Height);
    display.Size = size, display.Safe = safeArea, display.Native = nativeSize;
}

}  // namespace Velmora::Platform

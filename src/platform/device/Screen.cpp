/*
 * Keeps the size, safe area, render scale and requested screenshot path of the display behind one
 * mutex. The size and safe area are stored unscaled, and the scale is applied at each read, so a
 * change of either takes effect at the next read. Separately and without the mutex, a flag and a
 * counter decide whether Host keeps the display awake.
 */
#include "platform/device/Screen.h"

#include <algorithm>
#include <cmath>
#include <functional>
#include <mutex>
#include <utility>

#include "platform/device/Host.h"

namespace Velmora::Platform {

namespace {

struct Display {
    std::mutex Mutex;
    PixelSize Size{1280, 720};
    Rect Safe{0, 0, 1280, 720};
    float RenderScale = 1;    // given to SetRenderScale
    std::string CapturePath;  // given to Capture

    // The caller must hold Mutex. A size of 1280 x 720 with a scale of 0.75 gives 960 x 540; a
    // tiny scale still gives at least 1 pixel.
    PixelSize ImageSize() const {
        const auto scaled = [this](int length) {
            return std::max(1, static_cast<int>(std::nearbyint(RenderScale * static_cast<float>(length))));
        };
        return {scaled(Size.Width), scaled(Size.Height)};
    }
};

Display& TheDisplay() {
    static Display display;
    return display;
}

// The mutex is not recursive, so `read` must not call Screen::Size or other functions that lock
// it.
template <class F> auto Read(F read) {
    std::scoped_lock lock(TheDisplay().Mutex);
    return std::invoke(read, TheDisplay());
}

Rect Whole(PixelSize size) { return {0, 0, static_cast<float>(size.Width), static_cast<float>(size.Height)}; }

}  // namespace

PixelSize Screen::Size() { return Read(&Display::ImageSize); }

Rect Screen::SafeArea() {
    return Read([](const Display& display) {
        const PixelSize image = display.ImageSize();
        const float x = static_cast<float>(image.Width) / static_cast<float>(display.Size.Width);
        const float y = static_cast<float>(image.Height) / static_cast<float>(display.Size.Height);
        const Rect& safe = display.Safe;
        return Rect{safe.X * x, safe.Y * y, safe.Width * x, safe.Height * y};
    });
}

void Screen::SetRenderScale(float factor, bool fullScreen) {
    {
        // Unlocks before the call to Host, because code there may call Screen::Size, as
        // Host::SetTypingArea does.
        std::scoped_lock lock(TheDisplay().Mutex);
        TheDisplay().RenderScale = factor;
    }
    Host::Current().SetFullScreen(fullScreen);
}

// Why the display has to stay on. For the main thread.
static bool isKeptAwake = false;  // the last argument of KeepAwake
static int awakeLocks = 0;

static void UpdateSleep() {
    if (isKeptAwake || awakeLocks > 0)
        Host::Current().KeepAwake();
    else
        Host::Current().AllowSleep();
}

void Screen::KeepAwake(bool on) {
    isKeptAwake = on;
    UpdateSleep();
}

Screen::AwakeLock::AwakeLock() {
    ++awakeLocks;
    UpdateSleep();
}

Screen::AwakeLock::~AwakeLock() {
    --awakeLocks;
    UpdateSleep();
}

void Screen::Capture(std::string path) {
    std::scoped_lock lock(TheDisplay().Mutex);
    TheDisplay().CapturePath = std::move(path);
}

std::string Screen::TakeCapture() {
    std::scoped_lock lock(TheDisplay().Mutex);
    // Emptying the path makes each request count once.
    return std::exchange(TheDisplay().CapturePath, {});
}

void Screen::SetDisplay(PixelSize size) {
    // Must come before the lock, because the other overload locks the same mutex.
    SetDisplay(size, Whole(size));
    std::scoped_lock lock(TheDisplay().Mutex);
    TheDisplay().RenderScale = 1;
}

void Screen::SetDisplay(PixelSize size, const Rect& safeArea) {
    // Keeps the last valid size, so SafeArea never divides by zero.
    if (size.Width <= 0 || size.Height <= 0) return;
    Display& display = TheDisplay();
    std::scoped_lock lock(display.Mutex);
    display.Size = size;
    display.Safe = safeArea;
}

}  // namespace Velmora::Platform

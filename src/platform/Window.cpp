#include "platform/Window.h"

#include <SDL.h>

#include <chrono>
#include <optional>
#include <string_view>
#include <thread>

#include "platform/Frame.h"
#include "platform/WindowInput.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "platform/drawing/gles/OpenGl.h"
#include "platform/sound/Speaker.h"

namespace Velmora::Platform {

// Does what an iPhone waits for before it suspends or ends the app. HandleEvents gets the same events, but
// maybe too late. SDL calls this function on the thread that reports the event.
static int HandleUrgentEvent(void*, SDL_Event* event) {
    // iPhones end apps that use the graphics chip in the background, so wait until it has drawn everything.
    if (event->type == SDL_APP_WILLENTERBACKGROUND) glFinish();
    // On Android, another thread reports this, and HandleEvents also gets SDL_QUIT.
    if (event->type == SDL_APP_TERMINATING && MainThread::IsThis()) App::End();
    return 0;  // SDL ignores it
}

struct Window::Handles {
    SDL_Window* Window = nullptr;
    SDL_GLContext Context = nullptr;

    WindowInput Input;
    std::optional<Speaker> Sound;

    ~Handles() {
        Sound.reset();  // first, because its threads use SDL
        SDL_DelEventWatch(HandleUrgentEvent, nullptr);
        if (Context) SDL_GL_DeleteContext(Context);
        if (Window) SDL_DestroyWindow(Window);
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
    }
};

// Phones always have a display. On Linux, environment variables name it. This is checked first, because
// without a display, libraries that SDL uses would print errors.
static bool HasDisplay() {
    const auto isSet = [](const char* variable) { return SDL_getenv(variable) != nullptr; };
    return std::string_view(SDL_GetPlatform()) != "Linux" || isSet("DISPLAY") || isSet("WAYLAND_DISPLAY") ||
           isSet("SDL_VIDEODRIVER");
}

Window::Window(const std::string& title, PixelSize size) : _handles(std::make_unique<Handles>()) {
    const auto require = [](bool isGood) {
        if (!isGood) throw NotSupportedException(std::string("no window: ") + SDL_GetError());
    };
    if (!HasDisplay()) throw NotSupportedException("there is no display");
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");
    // SDL does not have to report fingers as a mouse and the other way round, because Input does that.
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");
    SDL_SetHint(SDL_HINT_MOUSE_TOUCH_EVENTS, "0");
    SDL_SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight");  // never portrait on phones
    // Otherwise, SDL would stop the main thread in the background on Android, so no thread could end the app.
    SDL_SetHint(SDL_HINT_ANDROID_BLOCK_ON_PAUSE, "0");
    // Otherwise, Android's back button would close the app, whatever the game does with it.
    SDL_SetHint(SDL_HINT_ANDROID_TRAP_BACK_BUTTON, "1");
    // Otherwise, a swipe over the lower edge of an iPhone, where the thumbs steer, would leave the game. Now
    // it takes two.
    SDL_SetHint(SDL_HINT_IOS_HIDE_HOME_INDICATOR, "2");
    // Otherwise, SDL would keep the display on all the time, not only after Host::KeepAwake.
    SDL_SetHint(SDL_HINT_VIDEO_ALLOW_SCREENSAVER, "1");
    require(SDL_InitSubSystem(SDL_INIT_VIDEO) == 0);
    // Without a display, SDL may choose a driver that shows nothing.
    const std::string driver = SDL_GetCurrentVideoDriver();
    if (driver == "offscreen" || driver == "dummy") throw NotSupportedException("there is no display");
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
    // Otherwise, iPhones only show 65,536 colours.
    for (const SDL_GLattr bits : {SDL_GL_RED_SIZE, SDL_GL_GREEN_SIZE, SDL_GL_BLUE_SIZE})
        SDL_GL_SetAttribute(bits, 8);
    // Saves memory. The renderer only copies finished images to the window.
    SDL_GL_SetAttribute(SDL_GL_DEPTH_SIZE, 0);
    constexpr int anywhere = SDL_WINDOWPOS_CENTERED;
    _handles->Window = SDL_CreateWindow(title.c_str(), anywhere, anywhere, size.Width, size.Height,
                                        SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
    require(_handles->Window);
    _handles->Context = SDL_GL_CreateContext(_handles->Window);
    require(_handles->Context);
    SDL_AddEventWatch(HandleUrgentEvent, nullptr);
    SDL_GL_SetSwapInterval(1);
    UpdateDisplay();
    auto drawing = std::make_unique<GlDrawing>();
    _drawing = drawing.get();
    Drawing::Set(std::move(drawing));
    _handles->Sound.emplace();
}

Window::~Window() { Drawing::Set(std::make_unique<Drawing>()); }

void Window::UpdateDisplay() {
    PixelSize size;
    SDL_GL_GetDrawableSize(_handles->Window, &size.Width, &size.Height);
    Screen::SetDisplay(size, Host::Current().SafeArea(size));
    SDL_DisplayMode shownOn{};
    SDL_GetCurrentDisplayMode(SDL_GetWindowDisplayIndex(_handles->Window), &shownOn);
    // On iPhones, SDL reports the interval 0, although frames always wait for the display.
    const bool waits = SDL_GL_GetSwapInterval() == 1 || Device::System == Device::Kind::Ios;
    Frame::SetRefreshTime(waits && shownOn.refresh_rate > 0 ? 1.0 / shownOn.refresh_rate : 0);
}

void Window::HandleEvents() {
    for (SDL_Event event; SDL_PollEvent(&event);) {
        _handles->Input.HandleEvent(event, _handles->Window);
        switch (event.type) {
            case SDL_QUIT: App::IsQuitting = true; break;
            case SDL_RENDER_DEVICE_RESET: {
                // A phone has taken away the graphics context, and SDL has created a new one. The old
                // renderer must be destroyed before the new one exists. Otherwise it would free objects of
                // the new one, because these get the same numbers.
                _handles->Context = SDL_GL_GetCurrentContext();
                Drawing::Set(std::make_unique<Drawing>());
                auto drawing = std::make_unique<GlDrawing>();
                _drawing = drawing.get();
                Drawing::Replace(std::move(drawing));
                break;
            }
            case SDL_APP_WILLENTERBACKGROUND: App::SetInBackground(true); break;
            case SDL_APP_DIDENTERFOREGROUND:
                App::SetInBackground(false);
                Frame::SkipTime();
                break;
            case SDL_AUDIODEVICEADDED:
            case SDL_AUDIODEVICEREMOVED: _handles->Sound->HandleEvent(event.adevice); break;
            // A phone that is turned by 180 degrees keeps its size, but the notch moves to the other side.
            case SDL_DISPLAYEVENT: UpdateDisplay(); break;
            case SDL_WINDOWEVENT:
                if (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED ||
                    event.window.event == SDL_WINDOWEVENT_DISPLAY_CHANGED)
                    UpdateDisplay();
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED) App::HasFocus = true;
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) App::HasFocus = false;
                break;
            default: break;
        }
    }
}

void Window::Run() {
    // Calls App::End even if a frame throws.
    struct End {
        ~End() { App::End(); }
    } const end;
    for (;;) {
        HandleEvents();
        // Ends without another frame: an app that Android ends in the background has no graphics context.
        if (App::IsQuitting) return;
        if (App::IsInBackground) {
            // SDL_WaitEvent would look for events a thousand times per second on phones.
            std::this_thread::sleep_for(std::chrono::milliseconds(20));
            continue;
        }
        Frame::Run();
        PixelSize size;
        SDL_GL_GetDrawableSize(_handles->Window, &size.Width, &size.Height);
        _drawing->Present(size);
        SDL_GL_SwapWindow(_handles->Window);
    }
}

}  // namespace Velmora::Platform

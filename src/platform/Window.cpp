#include "platform/Window.h"

#include <SDL.h>

#include <algorithm>
#include <optional>
#include <string_view>

#include "platform/Frame.h"
#include "platform/device/App.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/drawing/gles/GlDrawing.h"
#include "platform/sound/Speaker.h"

namespace Velmora::Platform {

struct Window::Handles {
    SDL_Window* Window = nullptr;
    SDL_GLContext Context = nullptr;

    std::optional<Speaker> Sound;

    ~Handles() {
        if (Context) SDL_GL_DeleteContext(Context);
        if (Window) SDL_DestroyWindow(Window);
        SDL_QuitSubSystem(SDL_INIT_VIDEO);
    }
};

// A phone always has one. On a desktop its variables name it; what SDL looks for without them would complain
// by itself.
static bool HasDisplay() {
    const auto names = [](const char* variable) { return SDL_getenv(variable) != nullptr; };
    return std::string_view(SDL_GetPlatform()) != "Linux" || names("DISPLAY") || names("WAYLAND_DISPLAY") ||
           names("SDL_VIDEODRIVER");
}

Window::Window(const std::string& title, PixelSize size) : _handles(std::make_unique<Handles>()) {
    const auto require = [](bool isGood) {
        if (!isGood) throw NotSupportedException(std::string("no window: ") + SDL_GetError());
    };
    if (!HasDisplay()) throw NotSupportedException("there is no display");
    SDL_SetHint(SDL_HINT_VIDEO_X11_FORCE_EGL, "1");
    SDL_SetHint(SDL_HINT_TOUCH_MOUSE_EVENTS, "0");  // Input makes the first finger the pointer
    SDL_SetHint(SDL_HINT_MOUSE_TOUCH_EVENTS, "0");
    SDL_SetHint(SDL_HINT_ORIENTATIONS, "LandscapeLeft LandscapeRight");  // of a phone; else it turns upright
    require(SDL_InitSubSystem(SDL_INIT_VIDEO) == 0);
    // SDL has drivers for when there is no display; nobody would see what they show.
    const std::string driver = SDL_GetCurrentVideoDriver();
    if (driver == "offscreen" || driver == "dummy") throw NotSupportedException("there is no display");
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_PROFILE_MASK, SDL_GL_CONTEXT_PROFILE_ES);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MAJOR_VERSION, 3);
    SDL_GL_SetAttribute(SDL_GL_CONTEXT_MINOR_VERSION, 0);
    constexpr int anywhere = SDL_WINDOWPOS_CENTERED;
    _handles->Window = SDL_CreateWindow(title.c_str(), anywhere, anywhere, size.Width, size.Height,
                                        SDL_WINDOW_OPENGL | SDL_WINDOW_RESIZABLE | SDL_WINDOW_ALLOW_HIGHDPI);
    require(_handles->Window);
    _handles->Context = SDL_GL_CreateContext(_handles->Window);
    require(_handles->Context);
    SDL_GL_SetSwapInterval(1);
    TakeSize();
    auto drawing = std::make_unique<GlDrawing>();
    _drawing = drawing.get();
    Drawing::Set(std::move(drawing));
    _handles->Sound.emplace();
}

Window::~Window() { Drawing::Set(std::make_unique<Drawing>()); }

void Window::TakeSize() {
    PixelSize size;
    SDL_GL_GetDrawableSize(_handles->Window, &size.Width, &size.Height);
    SDL_DisplayMode display{};
    SDL_GetDesktopDisplayMode(0, &display);
    Screen::SetDisplay(size, Host::Current().SafeArea(size), {display.w, display.h});
}

int Window::FingerNumber(std::int64_t id) {
    auto place = std::ranges::find(_fingers, std::optional(id));
    if (place == _fingers.end()) place = std::ranges::find(_fingers, std::optional<std::int64_t>());
    if (place == _fingers.end()) place = _fingers.emplace(place);
    *place = id;
    return static_cast<int>(place - _fingers.begin());
}

void Window::TakeEvents() {
    // From the window's points, counted from the top, to the pixels that the app draws.
    const auto place = [this](int x, int y) {
        int width = 1, height = 1;
        SDL_GetWindowSize(_handles->Window, &width, &height);
        const PixelSize size = Screen::Size();
        return Vec2{
            (static_cast<float>(x) + 0.5f) * static_cast<float>(size.Width) / static_cast<float>(width),
            static_cast<float>(size.Height) - (static_cast<float>(y) + 0.5f) *
                                                  static_cast<float>(size.Height) /
                                                  static_cast<float>(height)};
    };
    const auto touched = [](const SDL_TouchFingerEvent& finger) {
        const PixelSize size = Screen::Size();
        return Vec2{finger.x * static_cast<float>(size.Width),
                    (1 - finger.y) * static_cast<float>(size.Height)};
    };
    for (SDL_Event event; SDL_PollEvent(&event);) switch (event.type) {
            case SDL_QUIT: App::IsQuitting = true; break;
            case SDL_MOUSEMOTION: Input::Move(place(event.motion.x, event.motion.y)); break;
            case SDL_MOUSEBUTTONDOWN:
                if (event.button.button == SDL_BUTTON_LEFT)
                    Input::Press(place(event.button.x, event.button.y));
                break;
            case SDL_MOUSEBUTTONUP:
                if (event.button.button == SDL_BUTTON_LEFT)
                    Input::Release(place(event.button.x, event.button.y));
                break;
            case SDL_MOUSEWHEEL: Input::Scroll(event.wheel.preciseY); break;
            case SDL_FINGERDOWN:
                Input::Press(touched(event.tfinger), FingerNumber(event.tfinger.fingerId));
                break;
            case SDL_FINGERMOTION:
                Input::Move(touched(event.tfinger), FingerNumber(event.tfinger.fingerId));
                break;
            case SDL_FINGERUP: {
                const int finger = FingerNumber(event.tfinger.fingerId);
                Input::Release(touched(event.tfinger), finger);
                _fingers[static_cast<std::size_t>(finger)].reset();
                break;
            }
            case SDL_TEXTINPUT: Input::PressKey(event.text.text); break;
            case SDL_KEYDOWN: {
                const SDL_Keycode key = event.key.keysym.sym;
                const std::string_view typed = key == SDLK_BACKSPACE ? "\b" : key == SDLK_RETURN ? "\n" : "";
                if (!event.key.repeat) Input::HoldKey(event.key.keysym.scancode);
                if (!typed.empty()) Input::PressKey(typed);
                break;
            }
            case SDL_KEYUP: Input::ReleaseKey(event.key.keysym.scancode); break;
            case SDL_RENDER_DEVICE_RESET: {
                // A phone has taken the context away, and SDL has made another. The old drawing goes first,
                // so that it frees none of the new one's things.
                _handles->Context = SDL_GL_GetCurrentContext();
                Drawing::Set(std::make_unique<Drawing>());
                auto drawing = std::make_unique<GlDrawing>();
                _drawing = drawing.get();
                Drawing::Replace(std::move(drawing));
                break;
            }
            case SDL_APP_WILLENTERBACKGROUND: App::IsInBackground = true; break;
            case SDL_APP_DIDENTERFOREGROUND: App::IsInBackground = false; break;
            case SDL_DISPLAYEVENT: TakeSize(); break;  // half a turn moves the notch and leaves the size
            case SDL_WINDOWEVENT:
                if (event.window.event == SDL_WINDOWEVENT_SIZE_CHANGED) TakeSize();
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_GAINED) App::HasFocus = true;
                if (event.window.event == SDL_WINDOWEVENT_FOCUS_LOST) {
                    App::HasFocus = false;
                    Input::ReleaseKeys();
                }
                break;
            default: break;
        }
}

void Window::Run() {
    struct End {
        ~End() { App::End(); }
    } const end;  // after errors, too
    while (!App::IsQuitting) {
        TakeEvents();
        Frame::Run();
        PixelSize size;
        SDL_GL_GetDrawableSize(_handles->Window, &size.Width, &size.Height);
        _drawing->Present(size);
        SDL_GL_SwapWindow(_handles->Window);
    }
}

}  // namespace Velmora::Platform

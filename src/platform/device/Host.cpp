#include "platform/device/Host.h"

#include <SDL.h>

#include <string_view>

#include "base/Errors.h"

namespace Velmora::Platform {

namespace {

std::unique_ptr<Host>& TheHost() {
    static auto host = std::make_unique<Host>();
    return host;
}

[[noreturn]] void RefuseAndroidCall() { throw NotSupportedException("there is no Android here"); }

}  // namespace

Host& Host::Current() { return *TheHost(); }
void Host::Set(std::unique_ptr<Host> host) { TheHost() = std::move(host); }

void Host::OpenAddress(const std::string& address) {
    // Phones need other links, too, such as those that open the app store. On a computer, even if it
    // simulates a phone, SDL_OpenURL would also open files, and start the programs that belong to them.
    const std::string_view system = SDL_GetPlatform();
    const bool isPhone = system == "Android" || system == "iOS";
    if (!isPhone && !address.starts_with("https://") && !address.starts_with("http://"))
        throw ArgumentException("not a web address: " + address);
    if (SDL_OpenURL(address.c_str()) != 0) throw IoException("cannot open " + address);
}

void Host::SetFullScreen(bool on) {
    if (SDL_Window* window = SDL_GL_GetCurrentWindow())
        SDL_SetWindowFullscreen(window, on ? SDL_WINDOW_FULLSCREEN_DESKTOP : 0);
}
void Host::KeepAwake() { SDL_DisableScreenSaver(); }
void Host::AllowSleep() { SDL_EnableScreenSaver(); }
void Host::SetTypingArea(const Rect& area) {
    SDL_Window* window = SDL_GL_GetCurrentWindow();
    if (!window) return;
    // SDL measures in units of the window, which can be several pixels wide, from the upper left corner.
    PixelSize size;
    SDL_GetWindowSize(window, &size.Width, &size.Height);
    const PixelSize image = Screen::Size();
    const float x = static_cast<float>(size.Width) / static_cast<float>(image.Width);
    const float y = static_cast<float>(size.Height) / static_cast<float>(image.Height);
    const float top = static_cast<float>(image.Height) - area.Y - area.Height;
    const SDL_Rect rect{static_cast<int>(area.X * x), static_cast<int>(top * y),
                        static_cast<int>(area.Width * x), static_cast<int>(area.Height * y)};
    static SDL_Rect last{};
    if (SDL_RectEquals(&rect, &last)) return;
    last = rect;
    SDL_SetTextInputRect(&rect);  // Android uses the new area when the keyboard is opened the next time
}
void Host::ShowKeyboard(bool show) {
    if (SDL_GL_GetCurrentWindow()) show ? SDL_StartTextInput() : SDL_StopTextInput();
}
Rect Host::SafeArea(PixelSize display) {
    return {0, 0, static_cast<float>(display.Width), static_cast<float>(display.Height)};
}

void Host::UpdateFromStore(bool) { RefuseAndroidCall(); }
std::optional<std::string> Host::StoreUpdateState() { RefuseAndroidCall(); }
void Host::InstallDownloadedApp() { RefuseAndroidCall(); }

}  // namespace Velmora::Platform

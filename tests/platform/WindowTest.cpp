// Where a window is opened. SDL says on what system the program runs; here the tests say so.
#include "platform/Window.h"

#include <SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/Errors.h"

static const char* platform = "Linux";
const char* SDL_GetPlatform() { return platform; }

namespace Velmora::Platform {
namespace {

std::string WhyNone() try {
    const Window window("", {64, 64});
    return "";
} catch (const NotSupportedException& error) {
    return error.what();
}

TEST(WindowTest, APhoneNeedsNoVariableThatNamesItsDisplay) {
    for (const char* variable : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) unsetenv(variable);
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "that of a phone");
    EXPECT_EQ(WhyNone(), "there is no display");
    platform = "Android";
    EXPECT_EQ(WhyNone(), "no window: that of a phone not available");
    EXPECT_STREQ(SDL_GetHint(SDL_HINT_ORIENTATIONS), "LandscapeLeft LandscapeRight");  // never upright
    platform = "Linux";
    SDL_ResetHint(SDL_HINT_VIDEODRIVER);
}

}  // namespace
}  // namespace Velmora::Platform

// Tests when a window can be opened.
#include "platform/Window.h"

#include <SDL.h>
#include <gtest/gtest.h>

#include <cstdlib>

#include "base/Errors.h"

// Replaces SDL's function for this test program, so that tests can pretend to run on another system.
const char* platform = "Linux";
const char* SDL_GetPlatform() { return platform; }

namespace Velmora::Platform {
namespace {

// Returns why no window can be opened.
std::string WindowError() try {
    const Window window("", {64, 64});
    return "";
} catch (const NotSupportedException& error) {
    return error.what();
}

TEST(WindowTest, OpensOnAPhoneWithoutEnvironmentVariablesForTheDisplay) {
    for (const char* variable : {"DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER"}) unsetenv(variable);
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "that of a phone");
    EXPECT_EQ(WindowError(), "there is no display");
    platform = "Android";
    EXPECT_EQ(WindowError(), "no window: that of a phone not available");
    EXPECT_STREQ(SDL_GetHint(SDL_HINT_ORIENTATIONS), "LandscapeLeft LandscapeRight");
    EXPECT_STREQ(SDL_GetHint(SDL_HINT_IOS_HIDE_HOME_INDICATOR), "2") << "One swipe leaves the game.";
    platform = "Linux";
    SDL_ResetHint(SDL_HINT_VIDEODRIVER);
}

}  // namespace
}  // namespace Velmora::Platform

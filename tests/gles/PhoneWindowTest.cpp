// Tests what phones need from a window. SDL's driver "offscreen" simulates the phone's display.
#include <SDL.h>
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "platform/Window.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/scene/SceneObject.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"

// These functions replace SDL's. The first one hides the name of the driver, because Window refuses it.
static int shownFrames = 0;
static SDL_Rect typingArea;
const char* SDL_GetCurrentVideoDriver() { return "phone"; }
void SDL_GL_SwapWindow(SDL_Window*) { ++shownFrames; }
void SDL_SetTextInputRect(const SDL_Rect* area) { typingArea = *area; }

namespace Velmora::Platform {
namespace {

// Runs the test in a process of its own, because the app cannot start again after Window::Run.
template <class F> void InPhoneWindow(F run) {
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    Testing::InFreshProcess([&] {
        const Testing::CaughtLog log;
        Window window("", {640, 320});
        run(window);
        EXPECT_EQ(log.Lines(), std::vector<std::string>{});
    });
}

void Push(Uint32 type) {
    SDL_Event event{.type = type};
    SDL_PushEvent(&event);
}

// Leaves the app in the first two frames. Returns after the first one, to a new graphics context. After the
// second one, a thread ends the app.
class Player : public Component {
  public:
    void Update() override {
        const std::size_t frame = _frames++;
        if (frame >= _elsewhere.size()) return;
        EXPECT_EQ(Time::Delta(), 0) << "Game time has not stood still.";
        Push(SDL_APP_WILLENTERBACKGROUND);
        _elsewhere[frame] = std::jthread([frame] {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            if (frame > 0) {
                App::IsQuitting = true;
            } else {
                Push(SDL_RENDER_DEVICE_RESET);
                Push(SDL_APP_DIDENTERFOREGROUND);
            }
        });
    }

  private:
    std::size_t _frames = 0;
    std::array<std::jthread, 2> _elsewhere;
};

TEST(PhoneWindowTest, DrawsNothingInTheBackground) {
    InPhoneWindow([](Window& window) {
        SceneObject::Create("player")->Add<Player>();
        window.Run();
        EXPECT_EQ(shownFrames, 2);
    });
}

// An iPhone calls exit() as soon as the event has been reported.
TEST(PhoneWindowTest, ShutsDownBeforeAnIPhoneEndsTheApp) {
    InPhoneWindow([](Window&) {
        SceneObject::Create("car");
        Push(SDL_APP_TERMINATING);
        EXPECT_EQ(Thing::Count<SceneObject>(), 0u);
    });
}

TEST(PhoneWindowTest, LeavesAndroidsBackButtonToTheGame) {
    struct Game : Component {};
    InPhoneWindow([](Window& window) {
        EXPECT_TRUE(SDL_GetHintBoolean(SDL_HINT_ANDROID_TRAP_BACK_BUTTON, SDL_FALSE));
        SceneObject::Create("game")->Add<Game>()->RunCoroutine([]() -> Coroutine {
            SDL_Event button{.type = SDL_KEYDOWN};
            button.key.keysym = {.scancode = SDL_SCANCODE_AC_BACK, .sym = SDLK_AC_BACK};
            SDL_PushEvent(&button);
            co_await NextFrame{};
            EXPECT_TRUE(Input::WentDown(Key::Escape) && Input::IsDown(Key::Escape));
            button.type = SDL_KEYUP;
            SDL_PushEvent(&button);
            co_await NextFrame{};
            EXPECT_FALSE(Input::WentDown(Key::Escape) || Input::IsDown(Key::Escape));
            App::IsQuitting = true;
        });
        window.Run();
    });
}

TEST(PhoneWindowTest, LetsTheDisplaySwitchOffUnlessSomethingNeedsIt) {
    InPhoneWindow([](Window&) {
        EXPECT_TRUE(SDL_IsScreenSaverEnabled());
        Screen::KeepAwake();
        EXPECT_FALSE(SDL_IsScreenSaverEnabled());
        {
            const Screen::AwakeLock download;
            Screen::KeepAwake(false);
            EXPECT_FALSE(SDL_IsScreenSaverEnabled());
        }
        EXPECT_TRUE(SDL_IsScreenSaverEnabled());
    });
}

TEST(PhoneWindowTest, TellsTheKeyboardWhichPartOfTheWindowToLeaveFree) {
    InPhoneWindow([](Window&) {
        Screen::SetRenderSize({1280, 640}, false);
        Host::Current().SetTypingArea({200, 400, 100, 40});
        EXPECT_EQ(typingArea.x, 100);
        EXPECT_EQ(typingArea.y, 100);
        EXPECT_EQ(typingArea.w, 50);
        EXPECT_EQ(typingArea.h, 20);
    });
}

}  // namespace
}  // namespace Velmora::Platform

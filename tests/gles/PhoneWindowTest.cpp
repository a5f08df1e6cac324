// Tests what phones need from a window. SDL's driver "offscreen" simulates the phone's display.
#include <SDL.h>
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "platform/Window.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Device.h"
#include "platform/device/Host.h"
#include "platform/device/Input.h"
#include "platform/drawing/gles/OpenGl.h"
#include "platform/scene/SceneObject.h"
#include "platform/sound/Sound.h"
#include "standins/files/SoundFiles.h"
#include "tests/support/CaughtLog.h"
#include "tests/support/FreshProcess.h"

// These functions replace SDL's. The first one hides the name of the driver, because Window refuses it.
static int shownFrames = 0;
static SDL_Rect typingArea;
const char* SDL_GetCurrentVideoDriver() { return "phone"; }
// Counts the frame and shows nothing. It also returns at once, so frames are not slowed to the
// pace of a display here.
void SDL_GL_SwapWindow(SDL_Window*) { ++shownFrames; }
// Claims a display of 10 Hz, so an even frame lasts 0.1 s. MovesEvenlyOnAnIPhone measures against
// this number.
int SDL_GetCurrentDisplayMode(int, SDL_DisplayMode* mode) {
    mode->refresh_rate = 10;
    return 0;
}
void SDL_SetTextInputRect(const SDL_Rect* area) { typingArea = *area; }

// The phone's loudspeaker. Nothing can open it during a call.
static std::atomic<bool> isInCall = false;
static std::atomic<bool> wasRefused = false;        // whether the app has tried to open it during the call
static std::atomic<bool> wasOpenedUnheard = false;  // whether the app has opened it in the background
// Rises with a successful opening and falls with a closing. Ear expects exactly 1, which shows
// that a lost device was closed before or after its successor was opened.
static std::atomic<int> openDevices = 0;
static std::atomic<SDL_AudioDeviceID> loudspeaker = 0;  // the device that is playing, or 0
// Besides the rate, this keeps the app's callback and its userdata, through which Ear::Hear
// fetches samples.
static SDL_AudioSpec speakerFormat;
static std::string audioCategory;  // the category that an iPhone's sound had when it was opened
SDL_AudioDeviceID SDL_OpenAudioDevice(const char*, int, const SDL_AudioSpec* wanted, SDL_AudioSpec* given,
                                      int changes) {
    // The first device gets 2, because SDL uses 0 for a failure and 1 for its older SDL_OpenAudio.
    // A new opening gets a new number, so Ear can tell a replacement from the device that was
    // taken away.
    static SDL_AudioDeviceID last = 1;
    const char* category = SDL_GetHint(SDL_HINT_AUDIO_CATEGORY);
    // The text is copied while the device is being opened, because the hint is expected to be
    // unset again afterwards. SDL_GetHint returns null for an unset hint, which a std::string must
    // not be given.
    audioCategory = category ? category : "";
    if (isInCall) {
        wasRefused = true;
        SDL_SetError("in a call");
        return 0;
    }
    if (Velmora::Platform::App::IsInBackground) wasOpenedUnheard = true;
    speakerFormat = *wanted;
    // The rate differs from the wanted one only if the caller allows it. This lets Ear check both
    // cases: a first opening that settles on 44,100 Hz, and later ones that must keep the rate the
    // app already uses.
    if (changes & SDL_AUDIO_ALLOW_FREQUENCY_CHANGE) speakerFormat.freq = 44'100;
    *given = speakerFormat;
    ++openDevices;
    return ++last;
}
// SDL opens devices paused, so a device counts as playing from this call on, not from its opening.
// The flag is not looked at.
void SDL_PauseAudioDevice(SDL_AudioDeviceID device, int) { loudspeaker = device; }
void SDL_CloseAudioDevice(SDL_AudioDeviceID) {
    --openDevices;
    loudspeaker = 0;
}

namespace Velmora::Platform {
namespace {

// Runs the test in a process of its own, because the app cannot start again after Window::Run.
template <class F> void InPhoneWindow(F run, const std::vector<std::string>& expectedLog = {}) {
    // SDL reads both variables when it starts, so they must be set before the Window is created.
    // The 1 overwrites values from the environment of whoever runs the tests.
    setenv("SDL_VIDEODRIVER", "offscreen", 1);
    setenv("SDL_AUDIODRIVER", "dummy", 1);
    Testing::InFreshProcess([&] {
        // Must come before the window, so that messages from the window's constructor are caught
        // too. The comparison runs while the window still exists, so it does not cover messages
        // from its destructor.
        const Testing::CaughtLog log;
        Window window("", {640, 320});
        run(window);
        EXPECT_EQ(log.Lines(), expectedLog);
    });
}

// Returns an event of this type, whose other fields are zero.
SDL_Event EventOf(Uint32 type) {
    SDL_Event event;
    SDL_zero(event);
    event.type = type;
    return event;
}

void Push(Uint32 type) {
    SDL_Event event = EventOf(type);
    // SDL copies the event, so the local variable may go. Event filters and watchers run inside
    // this call, on the calling thread, before the event waits in the queue.
    SDL_PushEvent(&event);
}

// Leaves the app in the first two frames. Returns after the first one, to a new graphics context. After the
// second one, a thread ends the app.
class Player : public Component {
  public:
    void Update() override {
        const std::size_t frame = _frames++;
        // There is one thread for each of the two frames. A further frame would do nothing here,
        // but the count of shown frames would give it away.
        if (frame >= _elsewhere.size()) return;
        // Holds for both frames: the first has no predecessor, and the half second in the
        // background before the second must not count as game time.
        EXPECT_EQ(Time::Delta(), 0) << "Game time has not stood still.";
        Push(SDL_APP_WILLENTERBACKGROUND);
        // The frame number is captured by value because the thread runs on after Update has
        // returned. A jthread joins when it is destroyed, so the component cannot vanish before
        // its threads have ended.
        _elsewhere[frame] = std::jthread([frame] {
            std::this_thread::sleep_for(std::chrono::milliseconds(500));
            if (frame > 0) {
                // The app is still in the background at this moment, so Run must notice the wish
                // to quit there as well.
                App::IsQuitting = true;
            } else {
                // The reset is queued before the return to the foreground, so the app learns of
                // the new graphics context before it may draw again.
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
        EXPECT_EQ(SDL_GL_GetSwapInterval(), 1) << "The window does not wait for the display.";
        window.Run();
        // One frame for each of Player's two updates. Drawing during either half second in the
        // background would raise the count.
        EXPECT_EQ(shownFrames, 2);
    });
}

TEST(PhoneWindowTest, NeedsNoMemoryForTheDepthOfTheWindow) {
    InPhoneWindow([](Window&) {
        // Framebuffer 0 is the window's own. Without this, the query could describe another
        // framebuffer that is still bound.
        glBindFramebuffer(GL_FRAMEBUFFER, 0);
        // A failed query leaves the variable alone, so -1 keeps a failure from passing as 0 bits.
        GLint depthBits = -1;
        glGetIntegerv(GL_DEPTH_BITS, &depthBits);
        EXPECT_EQ(depthBits, 0);
    });
}

// SDL gives the position of a finger as a share of the window, from 0 to 1: in a window 640 wide,
// 0.25 becomes 160. PushMouse takes window coordinates instead.
void PushFinger(Uint32 type, SDL_FingerID id, float x) {
    SDL_Event event = EventOf(type);
    event.tfinger.fingerId = id;
    event.tfinger.x = x;
    SDL_PushEvent(&event);
}

void PushMouse(Uint32 type, int x) {
    SDL_Event event = EventOf(type);
    // Motion and button events are different members of one union, so the position has to go into
    // the member that fits the type.
    if (type == SDL_MOUSEMOTION) {
        event.motion.x = x;
    } else {
        event.button.button = SDL_BUTTON_LEFT;
        event.button.x = x;
    }
    SDL_PushEvent(&event);
}

// Uses fingers and a mouse, and writes down what the game sees in each frame: the number and the position of
// each touch, and whether it has begun (+), ended (-) or been cancelled (x).
class Touching : public Component {
  public:
    static inline std::vector<std::string> Seen;
    void Update() override {
        std::string touches;
        for (const Input::Touch& touch : Input::Touches()) {
            // One mark per touch: a cancellation hides an end, and an end hides a beginning.
            const char* change = touch.IsCancelled ? "x" : touch.WentUp ? "-" : touch.WentDown ? "+" : "";
            touches += fmt::format("{}{} {:.0f}, ", touch.Finger, change, touch.Position.X);
            EXPECT_TRUE((Rect{0, 0, 640, 320}).Contains(touch.Position)) << "The touch hits nothing.";
        }
        Seen.push_back(touches);
        // The entry for this frame has just been added, so the size is the number of the frame,
        // counted from 1. Events pushed here show up in the next entry.
        switch (Seen.size()) {
            case 1:
                PushFinger(SDL_FINGERDOWN, 70, 0.25f);
                PushFinger(SDL_FINGERDOWN, 80, 0.5f);
                break;
            case 2:
                // Without a pressed button, this movement must not make a touch. The press comes
                // before finger 80 is lifted, so number 1 is still taken and the mouse becomes
                // touch 2. The last movement falls into the same frame, hence "2+ 20" and not "2+
                // 10".
                PushMouse(SDL_MOUSEMOTION, 10);
                PushMouse(SDL_MOUSEBUTTONDOWN, 10);
                PushFinger(SDL_FINGERUP, 80, 0.5f);
                PushMouse(SDL_MOUSEMOTION, 20);
                break;
            case 3:
                // The phone never reports the end of finger 70, but goes on reporting its movements.
                Push(SDL_APP_WILLENTERBACKGROUND);
                // Leaving the app cancels both touches where they were, at 160 and 20. The
                // movement to 0.75, which is 480, must neither shift the cancelled touch nor begin
                // a new one, now or in the next frame.
                Push(SDL_APP_DIDENTERFOREGROUND);
                PushFinger(SDL_FINGERMOTION, 70, 0.75f);
                break;
            case 4:
                PushFinger(SDL_FINGERMOTION, 70, 0.75f);
                // Number 0 is free again after the cancellation. The position is printed without
                // decimals, so "640" may stand for a value just inside the edge.
                PushFinger(SDL_FINGERDOWN, 90, 1);  // at the right edge
                break;
            case 5: App::IsQuitting = true; break;
            default: break;
        }
    }
};

TEST(PhoneWindowTest, KeepsFingersAndTheMouseApart) {
    InPhoneWindow([](Window& window) {
        SceneObject::Create("player")->Add<Touching>();
        window.Run();
        EXPECT_EQ(Touching::Seen, (std::vector<std::string>{"", "0+ 160, 1+ 320, ", "0 160, 1- 320, 2+ 20, ",
                                                            "0x 160, 2x 20, ", "0+ 640, "}));
    });
}

// An iPhone calls exit() as soon as the event has been reported.
TEST(PhoneWindowTest, ShutsDownBeforeAnIPhoneEndsTheApp) {
    InPhoneWindow([](Window&) {
        SceneObject::Create("car");
        // Run is not called in this test, so no loop reads the queue. The objects must be gone
        // when SDL_PushEvent returns, which is as late as an iPhone allows.
        Push(SDL_APP_TERMINATING);
        EXPECT_EQ(Thing::Count<SceneObject>(), 0u);
    });
}

TEST(PhoneWindowTest, LeavesAndroidsBackButtonAndTheKeypadToTheGame) {
    struct Game : Component {};
    InPhoneWindow([](Window& window) {
        EXPECT_TRUE(SDL_GetHintBoolean(SDL_HINT_ANDROID_TRAP_BACK_BUTTON, SDL_FALSE));
        // The lambda must not capture anything: the coroutine goes on after the lambda object is
        // gone, and captures would go with it.
        SceneObject::Create("game")->Add<Game>()->RunCoroutine([]() -> Coroutine {
            struct Case {
                SDL_Keysym Pressed;
                int Seen;
                std::string Typed;
            };
            const Case cases[] = {
                {{.scancode = SDL_SCANCODE_AC_BACK, .sym = SDLK_AC_BACK}, Key::Escape, ""},
                {{.scancode = SDL_SCANCODE_KP_ENTER, .sym = SDLK_KP_ENTER}, Key::Return, "\n"}};
            for (const auto& [pressed, key, typed] : cases) {
                SDL_Event button = EventOf(SDL_KEYDOWN);
                button.key.keysym = pressed;
                SDL_PushEvent(&button);
                // The event waits in the queue until the next frame reads it, so the checks must
                // not come earlier.
                co_await NextFrame{};
                EXPECT_TRUE(Input::WentDown(key) && Input::IsDown(key)) << key;
                EXPECT_EQ(Input::Typed(), typed);
                button.type = SDL_KEYUP;
                SDL_PushEvent(&button);
                co_await NextFrame{};
                EXPECT_FALSE(Input::WentDown(key) || Input::IsDown(key)) << key;
            }
            App::IsQuitting = true;
        });
        window.Run();
    });
}

TEST(PhoneWindowTest, MovesEvenlyOnAnIPhone) {
    struct Game : Component {};
    InPhoneWindow([](Window& window) {
        SDL_GL_SetSwapInterval(0);  // what SDL reports on iPhones
        Push(SDL_DISPLAYEVENT);
        SceneObject::Create("game")->Add<Game>()->RunCoroutine([]() -> Coroutine {
            for (int i = 0; i < 5; ++i) co_await NextFrame{};  // the first frames take long
            Device::System = Device::Kind::Ios;
            Push(SDL_DISPLAYEVENT);
            const auto start = std::chrono::steady_clock::now();
            int evenFrames = 0;
            for (int i = 1; i <= 16; ++i) {  // every other frame begins late
                // Frames begin at 120, 200, 320, 400 ms and so on, so the gaps alternate between
                // 80 and 120 ms. Measured plainly, no delta would come within 0.01 of 0.1 s.
                // Waiting for fixed times keeps delays from adding up.
                std::this_thread::sleep_until(start + std::chrono::milliseconds(100 * i + i % 2 * 20));
                co_await NextFrame{};
                evenFrames += std::abs(Time::Delta() - 0.1) < 0.01;
            }
            // Asks for just over half of the 16 frames, which leaves room for a busy computer.
            EXPECT_GT(evenFrames, 8);
            App::IsQuitting = true;
        });
        window.Run();
    });
}

TEST(PhoneWindowTest, LetsTheDisplaySwitchOffUnlessSomethingNeedsIt) {
    InPhoneWindow([](Window&) {
        EXPECT_TRUE(SDL_IsScreenSaverEnabled());
        {
            // Holds until the end of the block. KeepAwake(false) withdraws only the game's own
            // wish and must not override the lock.
            const Screen::AwakeLock download;
            EXPECT_FALSE(SDL_IsScreenSaverEnabled());
            Screen::KeepAwake(false);
            EXPECT_FALSE(SDL_IsScreenSaverEnabled());
        }
        EXPECT_TRUE(SDL_IsScreenSaverEnabled());
        Screen::KeepAwake();
        EXPECT_FALSE(SDL_IsScreenSaverEnabled());
    });
}

TEST(PhoneWindowTest, TellsTheKeyboardWhichPartOfTheWindowToLeaveFree) {
    InPhoneWindow([](Window&) {
        Screen::SetRenderScale(2, false);
        // At scale 2 the game sees 1280 x 640 and measures y from the bottom, whereas SDL measures
        // from the top in window units. So y becomes (640 - 400 - 40) / 2 = 100, and the other
        // values are halved.
        Host::Current().SetTypingArea({200, 400, 100, 40});
        EXPECT_EQ(typingArea.x, 100);
        EXPECT_EQ(typingArea.y, 100);
        EXPECT_EQ(typingArea.w, 50);
        EXPECT_EQ(typingArea.h, 20);
    });
}

// Hears a tone while the phone takes the loudspeaker away, and gives it back.
class Ear : public Component {
  public:
    void Start() override { RunCoroutine(Listen()); }
    // Ends the test after 30 s, because the waiting loops in Listen would otherwise go on forever
    // if no loudspeaker came.
    void Update() override {
        if (Time::Real() < 30) return;
        ADD_FAILURE() << "There is no sound.";
        App::IsQuitting = true;
    }

  private:
    Coroutine Listen() {
        // Read before the loop, which changes isInCall. Without a device at the start, the app is
        // expected to settle on 48,000 Hz; otherwise it takes the 44,100 Hz it is given.
        const int rate = isInCall ? 48'000 : 44'100;
        const auto source = Object()->Add<SoundSource>();
        source->Clip = SoundClip::FromPackage("tone", Testing::OggTone(0.2));
        // The first loudspeaker is lost to a call, so the second round begins with the branch
        // below. The other two are merely taken away and must be replaced at once.
        for (int device = 0; device < 3; ++device) {
            if (isInCall) {
                while (!wasRefused) co_await NextFrame();
                source->Loops = false;
                source->Play();
                double start = Time::Real();
                while (source->IsPlaying()) co_await NextFrame();  // the sound ends although nobody hears it
                EXPECT_GT(Time::Real() - start, 0.1) << "The sound has ended too early.";
                // The call must be over before the new device is announced, or the attempt would
                // be refused again. The announcement arrives in the background, where the app has
                // to wait with the opening until the thread brings it back.
                isInCall = false;
                Push(SDL_APP_WILLENTERBACKGROUND);
                Push(SDL_AUDIODEVICEADDED);
                const std::jthread player([] {
                    std::this_thread::sleep_for(std::chrono::milliseconds(300));
                    Push(SDL_APP_DIDENTERFOREGROUND);
                });
                start = Time::Real();
                while (!loudspeaker) co_await NextFrame();
                EXPECT_LT(Time::Real() - start, 3);
                EXPECT_FALSE(wasOpenedUnheard) << "The loudspeaker was opened in the background.";
            }
            while (!loudspeaker) co_await NextFrame();
            EXPECT_EQ(openDevices, 1);
            source->Loops = true;
            source->Play();
            const SDL_AudioDeviceID playing = loudspeaker;
            // Push leaves the device number at 0, which does not name the playing device. The next
            // 0.1 s give the app time to react wrongly.
            Push(SDL_AUDIODEVICEREMOVED);  // headphones that were not used
            const double end = Time::Real() + 0.1;
            while (Time::Real() < end) co_await NextFrame();
            EXPECT_EQ(loudspeaker, playing) << "A working loudspeaker was closed.";
            // Nothing has called the callback since Play, so no sample has been played.
            EXPECT_EQ(source->Position(), 0)
                << "The sound goes on although the loudspeaker does not play it.";
            const std::vector<float> first = Hear();
            EXPECT_NEAR(Pitch(first), 440, 5);
            EXPECT_LT(LoudnessAtStart(first), 0.05f) << "The loudspeaker begins with a click.";
            EXPECT_GT(LoudnessAtStart(Hear()), 0.4f);
            EXPECT_EQ(Sound::Output.Rate, rate) << "Others rely on the first rate.";

            // The phone takes this loudspeaker away, the first one for a call.
            wasRefused = false;
            // Set before the event is pushed, so that the app's attempt to find a replacement
            // already meets the call.
            isInCall = device == 0;
            SDL_Event event = EventOf(SDL_AUDIODEVICEREMOVED);
            event.adevice.which = loudspeaker;
            SDL_PushEvent(&event);
            while (loudspeaker == event.adevice.which) co_await NextFrame();
        }

        // After a while in the background, the loudspeaker needs a moment to start again.
        while (!loudspeaker) co_await NextFrame();
        source->Play();
        Push(SDL_APP_WILLENTERBACKGROUND);
        const std::jthread player([] {
            std::this_thread::sleep_for(std::chrono::milliseconds(600));
            Push(SDL_APP_DIDENTERFOREGROUND);
        });
        const double end = Time::Real() + 0.7;
        while (Time::Real() < end) co_await NextFrame();
        EXPECT_EQ(source->Position(), 0) << "The sound goes on before the loudspeaker has started again.";

        // An iPhone stops the loudspeaker during a call, but reports nothing.
        Hear();
        // At 440 Hz, 0.1006 s are about 44.26 waves. The extra quarter wave ends near a crest,
        // where a sudden stop would click most. The half second before it gets past the soft
        // beginning.
        const float last = Hear(0.1006).back();
        EXPECT_GT(std::abs(last), 0.4f);
        source->Loops = false;
        // From here on nobody fetches samples, as on the stopped loudspeaker, yet the sound must
        // come to its end. The next sample fetched has to continue from the last one, and half a
        // second later there must be silence.
        source->Play();
        while (source->IsPlaying()) co_await NextFrame();
        EXPECT_NEAR(Hear().front(), last, 0.01f) << "The loudspeaker goes on with a click.";
        EXPECT_EQ(Hear().front(), 0);
        App::IsQuitting = true;
    }

    // Returns what the loudspeaker plays next.
    static std::vector<float> Hear(double seconds = 0.5) {
        // The cast comes before the doubling, so the buffer holds whole pairs of left and right:
        // 0.1006 s at 44,100 Hz give 4436 pairs, or 8872 floats.
        std::vector<float> samples(2 * static_cast<std::size_t>(seconds * speakerFormat.freq));
        // Does what SDL's audio thread would do, but on the test's thread and only on request. The
        // length is in bytes.
        speakerFormat.callback(speakerFormat.userdata, reinterpret_cast<Uint8*>(samples.data()),
                               static_cast<int>(samples.size() * sizeof(float)));
        return samples;
    }
    static double Pitch(const std::vector<float>& samples) {
        int waves = 0;
        // Steps through one channel and counts the changes from negative to positive, one per
        // wave.
        for (std::size_t i = 2; i < samples.size(); i += 2) waves += samples[i - 2] < 0 && samples[i] >= 0;
        // Doubled because the samples last half a second: 220 waves mean 440 Hz. Other lengths
        // would need another factor.
        return 2 * waves;
    }
    static float LoudnessAtStart(const std::vector<float>& samples) {
        // A fiftieth of half a second is 10 ms, long enough for more than four waves of the tone,
        // so a crest is included.
        return std::ranges::max(std::span(samples).first(samples.size() / 50));
    }
};

TEST(PhoneWindowTest, FindsALoudspeakerAfterACallAndWhenItIsTakenAway) {
    for (const bool startsInCall : {false, true}) {
        // Set before the window exists, so that even the first attempt to open the loudspeaker
        // meets the call. That refusal adds a line to the log, besides the one from the call that
        // Ear starts after the first round.
        isInCall = startsInCall;
        InPhoneWindow(
            [](Window& window) {
                SceneObject::Create("ear")->Add<Ear>();
                window.Run();
                EXPECT_EQ(audioCategory, "AVAudioSessionCategoryAmbient") << "A muted iPhone is not silent.";
                // The ambient category obeys the mute switch but does not allow recording, so the
                // hint must not outlast the opening of the loudspeaker.
                EXPECT_FALSE(SDL_GetHint(SDL_HINT_AUDIO_CATEGORY))
                    << "An iPhone's microphone cannot be opened.";
            },
            std::vector<std::string>(startsInCall ? 2 : 1, "no sound: in a call"));
    }
}

}  // namespace
}  // namespace Velmora::Platform

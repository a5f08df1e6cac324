#include "platform/Frame.h"

#include <atomic>
#include <chrono>
#include <cmath>
#include <mutex>
#include <vector>

#include "base/Forever.h"
#include "platform/FrameTimes.h"
#include "platform/canvas/TextInput.h"
#include "platform/canvas/UiPainter.h"
#include "platform/core/Profiler.h"
#include "platform/core/Time.h"
#include "platform/device/App.h"
#include "platform/device/Input.h"
#include "platform/drawing/SceneDrawing.h"
#include "platform/scene/Scene.h"

namespace Velmora::Platform {

namespace {

struct Clocks {
    double Now = 0, Unscaled = 0;
    float Delta = 0, UnscaledDelta = 0, RealDelta = 0, Scale = 1;
    bool Paused = false;
    std::uint64_t Frame = 0;
    double LastReal = -1;  // Time::Real() at the start of the last frame; -1 if the next one takes no time

    void Advance(double seconds) {
        RealDelta = static_cast<float>(seconds);
        if (Paused || App::IsInBackground) seconds = 0;
        UnscaledDelta = static_cast<float>(seconds);
        Delta = static_cast<float>(seconds * Scale);
        Unscaled += seconds;
        Now += seconds * Scale;
    }
};
Clocks clocks;
FrameTimes frameTimes;

// The time that Time::RealNanoseconds returns while a test calls Frame::Run(seconds); -1 while the clock runs
// by itself.
std::atomic<std::int64_t> heldNanoseconds = -1;

std::int64_t RunningNanoseconds() {
    static const auto start = std::chrono::steady_clock::now();
    return std::chrono::nanoseconds(std::chrono::steady_clock::now() - start).count();
}

struct PostedWork {
    std::mutex Mutex;
    std::vector<std::function<void()>> Waiting;
};
// The work that was posted for the next frame. The list is never destroyed, because threads may still post
// work when the process ends.
PostedWork& Posted() {
    static PostedWork& posted = Forever<PostedWork>();
    return posted;
}

void RunPosted() {
    std::vector<std::function<void()>> work;
    {
        const std::scoped_lock lock(Posted().Mutex);
        work.swap(Posted().Waiting);
    }
    for (const auto& function : work) Scene::CallAndLogErrors("posted work", function);
}

bool mayRun = true;
// While an object of this class exists, no other frame may run: it would call the same components again, and
// change the lists that this frame goes through.
struct NoOtherFrames {
    NoOtherFrames() { mayRun = false; }
    ~NoOtherFrames() { mayRun = true; }
};

}  // namespace

double Time::Now() { return clocks.Now; }
float Time::Delta() { return clocks.Delta; }
double Time::Unscaled() { return clocks.Unscaled; }
float Time::UnscaledDelta() { return clocks.UnscaledDelta; }
float Time::RealDelta() { return clocks.RealDelta; }
std::uint64_t Time::FrameNumber() { return clocks.Frame; }
float Time::Scale() { return clocks.Scale; }
void Time::SetScale(float scale) { clocks.Scale = scale; }
bool Time::IsPaused() { return clocks.Paused; }
void Time::SetPaused(bool paused) { clocks.Paused = paused; }

std::int64_t Time::RealNanoseconds() {
    const std::int64_t held = heldNanoseconds;  // read only once, because another thread may change it
    return held < 0 ? RunningNanoseconds() : held;
}
double Time::Real() { return static_cast<double>(RealNanoseconds()) / NanosecondsPerSecond; }

void Frame::Post(std::function<void()> work) {
    const std::scoped_lock lock(Posted().Mutex);
    Posted().Waiting.push_back(std::move(work));
}

static void CheckMayRun() {
    MainThread::Check();
    if (!mayRun)
        throw InvalidOperationException("a frame is already running; a coroutine can wait for the next one");
}

static void RunFrame(double seconds) {
    Scene& scene = Scene::Get();
    ++scene.FramesBegun;
    clocks.Advance(seconds);
    Input::NextFrame();
    RunPosted();
    {
        const NoOtherFrames untilUpdated;
        scene.RunStarts();
        Profiler::Measure(Profiler::Updates, [&] { scene.RunUpdates(); });
    }
    scene.RunCoroutines();
    {
        const NoOtherFrames untilDrawn;
        // Start components that were just created, so that they get their first LateUpdate in this frame.
        scene.RunStarts();
        Profiler::Measure(Profiler::LateUpdates, [&] { scene.RunLateUpdates(); });
        Profiler::Measure(Profiler::Cameras, [&] { SceneDrawing::Get().DrawCameras(); });
        Drawing::Current().BeginScreen();
        Profiler::Measure(Profiler::Gui, [&] { UiPainter::Get().DrawScreen(); });
        Profiler::Measure(Profiler::Presenting, [&] { Drawing::Current().EndFrame(); });
    }
    RenderTexture::EndFrame();
    Drawing::RestoreLater();
    Profiler::Measure(Profiler::Release, [&] { scene.ReleaseDestroyed(); });
    scene.LoadPending();
    Scene::CallAndLogErrors("keyboard", TextInput::UpdateKeyboard);
    ++clocks.Frame;
}

void Frame::Run() {
    CheckMayRun();
    constexpr double longest = 0.333;  // seconds; a longer interruption counts as this much time
    heldNanoseconds = -1;
    const double now = Time::Real();
    const double last = clocks.LastReal < 0 ? now : clocks.LastReal;
    clocks.LastReal = now;
    const double seconds = std::min(frameTimes.Next(now - last), longest);
    Profiler::Measure(Profiler::Frame, [&] { RunFrame(seconds); });
}

void Frame::SkipTime() { clocks.LastReal = -1; }
void Frame::SetRefreshTime(double seconds) { frameTimes.SetRefreshTime(seconds); }

void Frame::Run(double seconds) {
    CheckMayRun();
    heldNanoseconds = Time::RealNanoseconds() + std::llround(seconds * Time::NanosecondsPerSecond);
    RunFrame(seconds);
}

}  // namespace Velmora::Platform

#include "platform/Frame.h"

#include <chrono>
#include <mutex>
#include <vector>

#include "platform/SceneState.h"
#include "platform/Time.h"

namespace Velmora::Platform {

namespace {

struct Clocks {
    double Now = 0, Unscaled = 0;
    float Delta = 0, UnscaledDelta = 0, Scale = 1;
    bool Paused = false;
    std::uint64_t Frame = 0;
    double LastReal = -1;  // when the last frame began

    void Advance(double seconds) {
        UnscaledDelta = static_cast<float>(seconds);
        Delta = Paused ? 0 : static_cast<float>(seconds * Scale);
        Unscaled += seconds;
        Now += Paused ? 0 : seconds * Scale;
    }
};
Clocks clocks;

struct PostedWork {
    std::mutex Gate;
    std::vector<std::function<void()>> Waiting;
};
PostedWork& Posted() {
    static PostedWork posted;
    return posted;
}

void RunPosted() {
    std::vector<std::function<void()>> work;
    {
        const std::scoped_lock lock(Posted().Gate);
        work.swap(Posted().Waiting);
    }
    for (const auto& function : work) Scene::Guard("posted work", function);
}

}  // namespace

double Time::Now() { return clocks.Now; }
float Time::Delta() { return clocks.Delta; }
double Time::Unscaled() { return clocks.Unscaled; }
float Time::UnscaledDelta() { return clocks.UnscaledDelta; }
std::uint64_t Time::Frame() { return clocks.Frame; }
float Time::Scale() { return clocks.Scale; }
void Time::SetScale(float scale) { clocks.Scale = scale; }
bool Time::IsPaused() { return clocks.Paused; }
void Time::SetPaused(bool paused) { clocks.Paused = paused; }

std::int64_t Time::Ticks() {
    static const auto start = std::chrono::steady_clock::now();
    return std::chrono::nanoseconds(std::chrono::steady_clock::now() - start).count();
}
double Time::Real() { return static_cast<double>(Ticks()) / TicksPerSecond; }

void Frame::Post(std::function<void()> work) {
    const std::scoped_lock lock(Posted().Gate);
    Posted().Waiting.push_back(std::move(work));
}

// A stop of the whole app counts as one short frame, not as time that the game has missed.
void Frame::Run() {
    constexpr double longest = 0.333;
    const double now = Time::Real(), last = clocks.LastReal < 0 ? now : clocks.LastReal;
    clocks.LastReal = now;
    Run(std::min(now - last, longest));
}

void Frame::Run(double seconds) {
    MainThread::Check();
    Scene& scene = Scene::Get();
    clocks.Advance(seconds);
    RunPosted();
    scene.RunStarts();
    scene.RunUpdates();
    scene.RunRoutines();
    scene.RunLateUpdates();
    scene.RunGui();
    scene.Release();
    scene.LoadPending();
    ++clocks.Frame;
}

}  // namespace Velmora::Platform

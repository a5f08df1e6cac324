#include "platform/core/Perf.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "base/Numbers.h"
#include "platform/core/Profiler.h"
#include "platform/core/Time.h"

namespace Velmora::World {

using Platform::Profiler;

std::array<double, Perf::Count> Perf::Now{}, Perf::Last{};
std::function<int(const std::string&)> Perf::NamedId;
std::function<void(int, double, std::int64_t)> Perf::NamedAdd;

namespace {

std::uint64_t frameOfNow = ~std::uint64_t{0};  // the frame that the times in Perf::Now belong to

// The measurements of CountFrame.
struct {
    // Both are counted since the last call of MemoryText. GrownBytes adds up only the frames in which the
    // heap grew.
    std::int64_t GrownBytes = 0;
    int Frames = 0;
    std::int64_t HeapBytesInLastFrame = -1;
} memory;
bool hasEngineBeenCalled = false;

}  // namespace

double Perf::T() {
    static const auto start = std::chrono::steady_clock::now();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

void Perf::Add(int what, double ms) {
    if (std::exchange(frameOfNow, Platform::Time::FrameNumber()) != frameOfNow) Last = std::exchange(Now, {});
    if (what >= 0 && what < Count) Now[static_cast<std::size_t>(what)] += ms;
}

Perf::NMark Perf::NBegin() { return NamedAdd ? NMark{T(), Profiler::HeapBytes()} : NMark{}; }

void Perf::NEnd(int& id, std::string_view name, const NMark& mark) {
    if (!NamedAdd || !NamedId) return;
    if (id < 0) id = NamedId(std::string(name));
    NamedAdd(id, T() - mark.T, Profiler::HeapBytes() - mark.Heap);
}

Perf::Sample::~Sample() noexcept(false) {
    if (!NamedAdd) return;
    try {
        NEnd(_id, _id < 0 ? std::string(_component) + std::string(_step) : "", _mark);
    } catch (...) {
        if (std::uncaught_exceptions() == _exceptionsAtStart) throw;
    }
}

void Perf::CountFrame() {
    const std::int64_t heap = Profiler::HeapBytes();
    if (memory.HeapBytesInLastFrame >= 0)
        memory.GrownBytes += std::max<std::int64_t>(0, heap - memory.HeapBytesInLastFrame);
    memory.HeapBytesInLastFrame = heap;
    ++memory.Frames;
}

std::string Perf::LastText() {
    constexpr const char* names[] = {"phys", "ticks", "stream", "fx", "main", "load", "ui", "npc"};
    std::string text;
    for (std::size_t i = 0; i < Last.size(); ++i)
        text += fmt::format(" {}={}", names[i], ShortFixed(Last[i], 1));
    return text;
}

// "gcs" is the number of garbage collections. It is always 0, because C++ has none; readers of the log expect
// it.
std::string Perf::MemoryText(float seconds) {
    const double kilobytes = static_cast<double>(std::exchange(memory.GrownBytes, 0)) / 1024;
    const int frames = std::exchange(memory.Frames, 0);
    return fmt::format("alloc={}KB/s ({}KB/f) gcs=0", Fixed(kilobytes / std::max(0.1f, seconds), 0),
                       Fixed(frames ? kilobytes / frames : 0, 1));
}

std::string Perf::Engine() {
    // Updates is in this list twice; readers of the log expect both entries. This build does not measure the
    // stages that are plain texts here, so they never appear.
    constexpr std::string_view markers[] = {
        Profiler::Frame,       "PresentWait",    "RenderThreadWait",  Profiler::Presenting,
        Profiler::Cameras,     "FixedPhysics",   "PhysicsSimulation", "HeapCollection",
        "AsyncLoading",        "TextureUpload",  "FrameRateWait",     Profiler::Updates,
        Profiler::LateUpdates, "FixedUpdates",   "TimeUpdate",        "FinishRendering",
        "GraphicsCommands",    "SemaphoreWait",  "Canvases",          "UiEvents",
        "CanvasBatches",       "CanvasOverlays", Profiler::Gui,       Profiler::Updates};
    std::string text;
    if (!std::exchange(hasEngineBeenCalled, true)) return text;
    constexpr std::int64_t leastNanoseconds = 2'000'000;
    for (const auto marker : markers)
        if (const auto stage = Profiler::Last(marker); stage.IsValid && stage.Nanoseconds > leastNanoseconds)
            text += fmt::format(" {}={}", marker, Fixed(static_cast<double>(stage.Nanoseconds) / 1e6, 0));
    return text;
}

}  // namespace Velmora::World

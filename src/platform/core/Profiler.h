// Measures how long each stage of a frame takes, and how much memory is in use. (A game logic with a profiler
// of its own connects it to the hooks in Perf.) Main thread only, except HeapBytes.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

namespace Velmora::Platform {

class Profiler {
  public:
    // The duration of a stage in the last frame. It is not valid if this build does not measure the stage.
    struct Stage {
        bool IsValid = false;
        std::int64_t Nanoseconds = 0;
    };
    static Stage Last(std::string_view stage);
    static void Record(std::string_view stage, std::int64_t nanoseconds);

    // The stages that are measured. `Frame` is the whole frame; the others follow in the order in which they
    // run.
    static constexpr std::string_view Frame = "Frame", Updates = "Updates", LateUpdates = "LateUpdates",
                                      Cameras = "Cameras", Gui = "Gui", Presenting = "Presenting",
                                      Release = "Release";

    template <class F> static void Measure(std::string_view stage, F work) {
        const std::int64_t start = Now();
        work();
        Record(stage, Now() - start);
    }

    // The name of a component's sample in Perf is its class name and one of these, such as "SkyDome.Late".
    static constexpr std::string_view UpdateSuffix = ".Update", LateSuffix = ".Late";

    static std::int64_t HeapBytes();  // the memory in use on the heap; any thread may call it

  private:
    // Nanoseconds on the machine's clock. Time::RealNanoseconds would not work here, because it stands still
    // within the frames of a test.
    static std::int64_t Now() {
        return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    }
};

}  // namespace Velmora::Platform

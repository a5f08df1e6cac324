// The time that each stage of a frame took, and the memory in use. A game logic that brings a profiler of its
// own finds the hooks for it in Perf.
#pragma once

#include <chrono>
#include <cstdint>
#include <string_view>

namespace Velmora::Platform {

class Profiler {
  public:
    // A stage of the last frame. One that this build does not measure is not valid.
    struct Stage {
        bool IsValid = false;
        std::int64_t Nanoseconds = 0;
    };
    static Stage Last(std::string_view stage);
    static void Record(std::string_view stage, std::int64_t nanoseconds);

    // The stages that a frame measures, in its order.
    static constexpr std::string_view Frame = "Frame", Updates = "Updates", LateUpdates = "LateUpdates",
                                      Cameras = "Cameras", Gui = "Gui", Presenting = "Presenting",
                                      Release = "Release";

    template <class F> static void Measure(std::string_view stage, F work) {
        const std::int64_t start = Now();
        work();
        Record(stage, Now() - start);
    }

    // Samples of a component are named after its class and the step that they time: "SkyDome.Late".
    static constexpr std::string_view UpdateSuffix = ".Update", LateSuffix = ".Late";

    static std::int64_t HeapBytes();  // in use; for any thread

  private:
    // The clock of the machine: that of the frames stands still while tests hold it.
    static std::int64_t Now() {
        return std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch()).count();
    }
};

}  // namespace Velmora::Platform

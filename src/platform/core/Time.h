// The clocks of a frame. Game time follows the game's speed, the unscaled clock does not; both stand still
// while the game is paused or the app in the background.
#pragma once

#include <cstdint>

namespace Velmora::Platform {

class Time {
  public:
    static double Now();
    static float Delta();  // length of this frame
    static double Unscaled();
    static float UnscaledDelta();
    static std::uint64_t FrameNumber();  // number of this frame

    static float Scale();
    static void SetScale(float scale);
    static bool IsPaused();
    static void SetPaused(bool paused);

    // For any thread: seconds since the start, and the fine clock behind it.
    static double Real();
    static std::int64_t RealNanoseconds();
    static constexpr std::int64_t NanosecondsPerSecond = 1'000'000'000;
};

}  // namespace Velmora::Platform

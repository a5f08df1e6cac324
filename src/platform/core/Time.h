// The clocks of the game. Except RealNanoseconds and Real, they only advance between two frames. Now and
// Unscaled stand still while the game is paused or the app is in the background. Main thread only, except
// where noted.
#pragma once

#include <cstdint>

namespace Velmora::Platform {

class Time {
  public:
    // Game time in seconds. It follows the speed that SetScale sets.
    static double Now();
    static float Delta();  // the game time that this frame adds, in seconds
    // The game time that would have passed at normal speed, without SetScale.
    static double Unscaled();
    static float UnscaledDelta();
    // The real time that this frame adds, in seconds. Unlike the others, it is not 0 in a pause. For menus,
    // because the player uses them in a pause, too.
    static float RealDelta();
    static std::uint64_t FrameNumber();  // the number of frames before this one

    static float Scale();
    static void SetScale(float scale);  // the speed of game time; 1 is real time
    static bool IsPaused();
    static void SetPaused(bool paused);

    // The time since the first call, in seconds and in nanoseconds. It also advances during a frame and in a
    // pause. (Only Frame::Run(seconds), which tests and demos use, makes it stand still.) Any thread may call
    // these.
    static double Real();
    static std::int64_t RealNanoseconds();
    static constexpr std::int64_t NanosecondsPerSecond = 1'000'000'000;
};

}  // namespace Velmora::Platform

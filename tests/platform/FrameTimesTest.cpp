/*
 * Checks how FrameTimes evens out the times between frames, using simulated measurements with a
 * fixed random seed. The tests pass them to Next one by one. If the frame rate fits the reported
 * refresh rate, the results must become even without drifting away from real time; otherwise they
 * must equal the input. Single results are judged only after the first 100 frames.
 */
#include "platform/FrameTimes.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

namespace Velmora::Platform {
namespace {

// Returns the measured times between frames that a display shows at this rate, if the work of each frame
// delays the start of the next one by 2 to 4 ms.
std::vector<double> MeasuredTimes(double framesPerSecond) {
    std::minstd_rand random(1);
    std::vector<double> times;
    double last = 0;
    for (int i = 1; i < 3000; ++i) {
        // The delay is added to the ideal time, not to the previous start, so delays never add up.
        const double start = i / framesPerSecond + 0.002 + 0.002 * (random() % 1000) / 1000;
        times.push_back(start - last);
        last = start;
    }
    return times;
}

constexpr std::size_t settlingFrames = 100;

TEST(FrameTimes, AreEvenWithVerticalSyncAndFollowRealTime) {
    struct Case {
        double ReportedRate, FramesPerSecond;
    };
    for (const auto& [rate, framesPerSecond] : {Case{60, 60}, {59, 59.94}, {120, 120}, {60, 30}}) {
        FrameTimes times;
        times.SetRefreshTime(1 / rate);
        const std::vector<double> measured = MeasuredTimes(framesPerSecond);
        double lag = 0;
        for (std::size_t i = 0; i < measured.size(); ++i) {
            const double next = times.Next(measured[i]);
            // The sum of all differences so far. It is checked from the first frame on and may
            // reach a quarter of a refresh, about 4.2 ms at 60 Hz.
            lag += measured[i] - next;
            ASSERT_NEAR(lag, 0, 0.25 / rate) << rate << " " << framesPerSecond;
            if (i < settlingFrames) continue;
            ASSERT_NEAR(next, 1 / framesPerSecond, 0.0003) << rate << " " << framesPerSecond;
        }
    }
}

TEST(FrameTimes, AreTheMeasuredOnesIfTheDisplayDoesNotWorkAsReported) {
    // At 60 frames per second, a frame would last 1.25, 1.5 or 2.4 refreshes of these displays,
    // never a whole number.
    for (const double refreshTime : {0.0, 1 / 75.0, 1 / 90.0, 1 / 144.0}) {
        FrameTimes times;
        times.SetRefreshTime(refreshTime);
        const std::vector<double> measured = MeasuredTimes(60);
        for (std::size_t i = 0; i < measured.size(); ++i) {
            const double next = times.Next(measured[i]);
            if (i < settlingFrames) continue;
            ASSERT_NEAR(next, measured[i], 1e-9) << refreshTime;
        }
    }
}

}  // namespace
}  // namespace Velmora::Platform

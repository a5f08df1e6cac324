#include "demo/logic/Autopilot.h"

#include <gtest/gtest.h>

#include "platform/Frame.h"
#include "standins/files/RoadWriter.h"

namespace Velmora::Main {
namespace {

TEST(Autopilot, ReversesWhenItIsStuck) {
    Testing::RoadWriter w;
    w(1u);
    w.Lane(1, 1, 2, {{0, 0, 0}, {100, 0, 0}});
    w(1u);
    w.Way(2, 70, {1});
    w.Zeros(4 * 4);  // the other lists of the file are empty
    const World::RoadNetwork roads(w.Bytes);

    Autopilot pilot;
    constexpr double frame = 0.05;
    double forward = 0, backward = 0;  // seconds
    for (int i = 0; i < 140; ++i) {    // 7 s
        Platform::Frame::Run(frame);
        // A car that pushes against something jerks a little.
        const float x = 20 + 0.1f * static_cast<float>(i % 3);
        const auto controls = pilot.Drive(roads, {x, 0, 0}, {1, 0, 0}, static_cast<float>(i % 3), {});
        (controls.Throttle > 0 ? forward : backward) += frame;
    }
    EXPECT_NEAR(forward, 5, 0.2);
    EXPECT_NEAR(backward, 2, 0.2);
}

}  // namespace
}  // namespace Velmora::Main

#include "demo/logic/Autopilot.h"

#include <gtest/gtest.h>

#include "platform/Frame.h"
#include "standins/files/RoadWriter.h"

namespace Velmora::Main {
namespace {

TEST(Autopilot, BacksOffWhereItGetsNoFurther) {
    Testing::RoadWriter w;
    w(1u);
    w.Lane(1, 1, 2, {{0, 0, 0}, {100, 0, 0}});
    w(1u);
    w.Way(2, 70, {1});
    w.Zeros(4 * 4);  // the empty sections
    const World::RoadNetwork roads(w.Bytes);

    Autopilot pilot;
    constexpr double frame = 0.05;
    double pushes = 0, backsOff = 0;
    for (int i = 0; i < 140; ++i) {  // 7 s
        Platform::Frame::Run(frame);
        // It jerks where it pushes.
        const float x = 20 + 0.1f * static_cast<float>(i % 3);
        const auto pedals = pilot.Drive(roads, {x, 0, 0}, {1, 0, 0}, static_cast<float>(i % 3), {});
        (pedals.Throttle > 0 ? pushes : backsOff) += frame;
    }
    EXPECT_NEAR(pushes, 5, 0.2);
    EXPECT_NEAR(backsOff, 2, 0.2);
}

}  // namespace
}  // namespace Velmora::Main

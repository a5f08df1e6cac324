// The clocks and keys of the controllers in the newer effects.
#include <gtest/gtest.h>

#include <bit>

#include "effects/playing/FxKeysEval.h"

namespace Velmora::World::FxPcSys {
namespace {

// Each case has a clock of its own that goes through its times in order, because the result of a
// PingPong depends on the updates before.
TEST(FxKeysTest, ComputesTheTimeOfAControllerFromItsCycle) {
    struct Case {
        FxCycle Cycle;
        std::uint32_t Begin, End;
        float Frequency;
        std::vector<std::uint32_t> Times, LocalTimes;
    };
    // A Repeat goes from 2500 to 500, but an exact multiple stays at the end: 1500 at twice the
    // speed is 3000, which gives 1000 and not 0. Once is held between its limits, and a range
    // without length stays at its only time.
    const Case cases[] = {
        {FxCycle::Repeat, 0, 1000, 1, {400, 2500}, {400, 500}},
        {FxCycle::Repeat, 0, 1000, 2, {1500}, {1000}},
        // From 2000 to 4100, two cycles pass, but the controller turns only once.
        {FxCycle::PingPong, 0, 1000, 1, {400, 1500, 2000, 4100}, {400, 500, 0, 900}},
        {FxCycle::Once, 100, 900, 1, {50, 500, 5000}, {100, 500, 900}},
        {FxCycle::Repeat, 300, 300, 1, {500}, {300}},
    };
    for (const Case& test : cases) {
        FxCtlDef controller;
        controller.Begin = test.Begin;
        controller.End = test.End;
        controller.Frequency = test.Frequency;
        FxCtlTime clock;
        clock.Cycle = test.Cycle;
        // A start other than zero reveals a clock that uses the time of the app instead of the
        // time since its start.
        constexpr std::uint32_t start = 7;
        clock.Start(start);
        for (std::size_t i = 0; i < test.Times.size(); ++i) {
            clock.Update(controller, start + test.Times[i]);
            EXPECT_EQ(clock.LocalTime, test.LocalTimes[i])
                << "cycle " << static_cast<int>(test.Cycle) << " at " << test.Times[i];
        }
    }
}

enum : std::uint32_t { Hermite = 0, Linear = 1, UnknownType = 2, Step = 3, Bezier = 6 };

// Gives each key flat slopes and handles of a third. A Hermite curve then follows 3tt - 2ttt: a
// quarter of the way from 0 to 8 it is at 0.15625 * 8 = 1.25.
FxTrack Track(std::uint32_t type, std::vector<std::uint32_t> times, std::vector<float> values) {
    FxTrack track;
    track.Type = type;
    track.Times = std::move(times);
    track.Values = std::move(values);
    const std::size_t n = track.Values.size();
    track.InSlopes.assign(n, 0);
    track.OutSlopes.assign(n, 0);
    track.InHandles.assign(n, 1.0f / 3);
    track.OutHandles.assign(n, 1.0f / 3);
    return track;
}

TEST(FxKeysTest, ComputesTheValueOfATrackAtATime) {
    struct Case {
        FxTrack Track;
        std::vector<std::pair<std::uint32_t, float>> Values;
    };
    // A Step takes its new value just after the time of the key, so 100 still gives 1. Of two keys
    // at the same time the later one counts. Times outside the keys give the nearest value, and a
    // track without keys gives 0.
    const Case cases[] = {
        {Track(Linear, {0, 1000}, {0, 10}), {{500, 5}, {1000, 10}, {5000, 10}, {250, 2.5f}}},
        {Track(Step, {0, 100, 200}, {1, 2, 3}), {{100, 1}, {200, 2}, {201, 3}, {50, 1}}},
        {Track(Hermite, {0, 1000}, {0, 8}), {{500, 4}, {250, 1.25f}}},
        {Track(Bezier, {0, 1000}, {0, 8}), {{500, 4}, {1000, 8}}},
        {Track(Linear, {100, 200}, {3, 4}), {{50, 3}, {150, 3.5f}}},  // a time before the first key
        {Track(Linear, {100, 100, 200}, {3, 4, 5}), {{100, 4}, {200, 5}}},
        {Track(UnknownType, {0, 1000}, {0, 10}), {{500, 5}}},
        {Track(Linear, {}, {}), {{5, 0}}},
    };
    for (const Case& test : cases) {
        // The cursor is kept from one sample to the next within a track. Some cases go back in
        // time, where a cursor that only moves forwards would give the wrong keys.
        std::uint32_t cursor = 0;
        for (const auto& [time, value] : test.Values)
            EXPECT_NEAR(FxKeysEval::SampleFloat(time, test.Track, cursor), value, 0.025f)
                << "type " << test.Track.Type << " at " << time;
    }
}

TEST(FxKeysTest, ComputesColoursAndFactorsOfParticles) {
    // Two keys at 500 make the colour jump. At 300 it is halfway to the first of them, and at 500
    // it already has the value of the second.
    const FxKeyList colours{{100, 500, 500, 900}, {0, 0xFF0000FF, 0x00FF0000, 0x00FF0000}};
    constexpr std::uint32_t fallback = 7;
    EXPECT_EQ(FxKeysEval::ColourAt(colours, 50, fallback), 0u);
    EXPECT_EQ(FxKeysEval::ColourAt(colours, 300, fallback), 0x80000080u);  // 127.5 is rounded to 128
    EXPECT_EQ(FxKeysEval::ColourAt(colours, 500, fallback), 0x00FF0000u);
    EXPECT_EQ(FxKeysEval::ColourAt({}, 500, fallback), fallback);
    // Factors are in the same kind of list as colours, as the bits of a float. At 250 the result
    // is 1 + 0.25 * 2 = 1.5, and after the last key it stays at 3.
    const FxKeyList factors{{0, 1000},
                            {std::bit_cast<std::uint32_t>(1.0f), std::bit_cast<std::uint32_t>(3.0f)}};
    EXPECT_EQ(FxKeysEval::FloatAt(factors, 250), 1.5f);
    EXPECT_EQ(FxKeysEval::FloatAt(factors, 2000), 3);
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

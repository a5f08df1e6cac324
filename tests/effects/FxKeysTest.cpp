// Clocks and keys of the newer effects' controllers.
#include <gtest/gtest.h>

#include <bit>

#include "effects/playing/FxKeysEval.h"

namespace Velmora::World::FxPcSys {
namespace {

TEST(FxKeysTest, RunsControllersByTheirCycle) {
    enum { Loop, PingPong, Clamp };
    struct Case {
        std::uint32_t Cycle, Begin, End;
        float Frequency;
        std::vector<std::uint32_t> At, Expected;
    };
    const Case cases[] = {
        {Loop, 0, 1000, 1, {400, 2500}, {400, 500}},
        {Loop, 0, 1000, 2, {1500}, {1000}},
        {PingPong, 0, 1000, 1, {400, 1500, 2000, 4100}, {400, 500, 0, 900}},  // turns once in a frame
        {Clamp, 100, 900, 1, {50, 500, 5000}, {100, 500, 900}},
        {Loop, 300, 300, 1, {500}, {300}},
    };
    for (const Case& one : cases) {
        FxCtlDef def;
        def.Begin1C = one.Begin, def.End20 = one.End, def.Freq14 = one.Frequency;
        FxCtlTime time;
        time.Cycle10 = one.Cycle;
        time.StartD84A24(7);
        for (std::size_t i = 0; i < one.At.size(); ++i) {
            time.D84A66(def, 7 + one.At[i]);
            EXPECT_EQ(time.T24, one.Expected[i]) << one.Cycle << " at " << one.At[i];
        }
    }
}

FxTrack Track(std::uint32_t type, std::vector<std::uint32_t> times, std::vector<float> values) {
    FxTrack track;
    track.Type = type, track.T = std::move(times), track.V = std::move(values);
    const std::size_t n = track.V.size();
    track.A.assign(n, 0), track.B.assign(n, 0), track.C.assign(n, 1.0f / 3), track.D.assign(n, 1.0f / 3);
    return track;
}

TEST(FxKeysTest, SamplesTracks) {
    struct Case {
        FxTrack Track;
        std::vector<std::pair<std::uint32_t, float>> Values;
    };
    const Case cases[] = {
        {Track(1, {0, 1000}, {0, 10}), {{500, 5}, {1000, 10}, {5000, 10}, {250, 2.5f}}},
        {Track(3, {0, 100, 200}, {1, 2, 3}), {{100, 1}, {200, 2}, {201, 3}, {50, 1}}},
        {Track(0, {0, 1000}, {0, 8}), {{500, 4}, {250, 1.25f}}},  // flat at both ends
        {Track(6, {0, 1000}, {0, 8}), {{500, 4}, {1000, 8}}},
        {Track(1, {100, 200}, {3, 4}), {{50, 3}, {150, 3.5f}}},  // nothing before the first key
        {Track(1, {100, 100, 200}, {3, 4, 5}), {{100, 4}, {200, 5}}},
        {Track(2, {0, 1000}, {0, 10}), {{500, 5}}},
        {Track(1, {}, {}), {{5, 0}}},
    };
    for (const Case& one : cases) {
        std::uint32_t cursor = 0;
        for (const auto& [time, value] : one.Values)
            EXPECT_NEAR(FxKeysEval::D7E369(time, one.Track, cursor), value, 0.05f)
                << one.Track.Type << " at " << time;
    }
}

TEST(FxKeysTest, SamplesLists) {
    const FxKeys8 list{{100, 500, 500, 900}, {0, 0xFF0000FF, 0x00FF0000, 0x00FF0000}};
    EXPECT_EQ(FxKeysEval::DE0AA0(list, 50, 7), 0u);
    EXPECT_EQ(FxKeysEval::DE0AA0(list, 300, 7), 0x80000080u);  // halves to the even number
    EXPECT_EQ(FxKeysEval::DE0AA0(list, 500, 7), 0x00FF0000u);
    EXPECT_EQ(FxKeysEval::DE0AA0({}, 500, 7), 7u);
    const FxKeys8 floats{{0, 1000}, {std::bit_cast<std::uint32_t>(1.0f), std::bit_cast<std::uint32_t>(3.0f)}};
    EXPECT_EQ(FxKeysEval::DE0B6B(floats, 250), 1.5f);
    EXPECT_EQ(FxKeysEval::DE0B6B(floats, 2000), 3);
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

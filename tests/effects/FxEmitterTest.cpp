// How the emitters of the newer effects create, place and move particles.
#include "effects/playing/FxEmitter.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "base/Random.h"

namespace Velmora::World::FxPcSys {
namespace {

using Platform::Vec3;

// Three rows of four numbers, of which the fourth is the translation. This one changes nothing, so
// positions in the world equal those relative to the emitter.
constexpr Mat34 AtOrigin{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
// The view matrix of a camera at the origin that looks along y.
constexpr Mat34 View{-1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1, 0};

// Two particles each 100 ms, three times. They live for a second.
FxEmitterDef ThreePairs() {
    // With this schedule, pairs are due at 0, 100 and 200 ms. What is not set here keeps the
    // default of the definition.
    FxEmitterDef d;
    d.Life = 1000;
    d.Interval = 100;
    d.Count = 2;
    d.MostEmissions = 3;
    d.Shape = FxEmitterShape::Point;
    d.Size = {1, 1, 1};
    return d;
}
// Takes life, shape and size from ThreePairs. The number of particles that live at a time is thus
// about count * 1000 / interval, unless the emitter is full.
FxEmitterDef Endless(std::uint32_t interval, std::uint32_t count) {
    FxEmitterDef d = ThreePairs();
    d.Interval = interval;
    d.Count = count;
    d.MostEmissions = 0xFFFFFFFF;
    return d;
}

// Fixes the arguments that most tests do not vary. The flag is true only in the test of particles
// that stay in the world, which calls the emitter directly.
void Emit(FxEmitter& emitter, std::uint32_t time) { emitter.Emit(time, false, AtOrigin, 1); }
void Update(FxEmitter& emitter, std::uint32_t time, const Mat34& toWorld = AtOrigin) {
    emitter.Update(time, false, toWorld, 1, View);
}

TEST(FxEmitterTest, CatchesUpWithItsScheduleAfterALongFrame) {
    FxEmitterDef d = ThreePairs();
    FxEmitter emitter(d);
    // The pairs of 0, 100 and 200 are created at once, each with the time at which it was due. The
    // third particle is therefore the first of the pair of 100.
    Emit(emitter, 250);
    EXPECT_EQ(emitter.LiveCount(), 6u);
    EXPECT_EQ(emitter.NextEmission(), 300u);
    EXPECT_EQ(emitter.Particles()[2]->BornAt, 100u);
    // The limit of three emissions has been reached, so the long time adds nothing.
    Emit(emitter, 5000);
    EXPECT_EQ(emitter.Emissions(), 3u);
    Update(emitter, 1000);
    EXPECT_EQ(emitter.LiveCount(), 6u);  // includes those that die at 1000
    Update(emitter, 1001);
    EXPECT_EQ(emitter.LiveCount(), 4u);
    emitter.Reset();
    // The pairs of 0 and 100 would have died at 1000 and 1100. They count as emissions but get no
    // particles, and only the pair of 200, which lives until 1200, remains.
    Emit(emitter, 1150);  // the first two pairs would already be dead
    EXPECT_EQ(emitter.Emissions(), 3u);
    EXPECT_EQ(emitter.LiveCount(), 2u);

    // The emitter refers to d instead of copying it, so this change reaches the existing emitter.
    // It also means that d must outlive it.
    d.LifeRandom = 300;
    Random::SetSource([] { return 0x80000000; });  // adds 184 ms to each life
    emitter.Reset();
    Emit(emitter, 1150);
    EXPECT_EQ(emitter.LiveCount(), 6u);
    // The source is shared by the whole process, so a fixed one would otherwise also serve the
    // tests that follow.
    Random::SetSource({});
}

TEST(FxEmitterTest, LimitsTheWorkPerFrameIfTheIntervalIsZero) {
    // At an interval of zero the next emission is never later than now, so waiting for the
    // schedule to pass the current time would not end. Here the number of particles sets the
    // limit.
    FxEmitterDef d = Endless(0, 0xFFFFFFFF);
    FxEmitter crowded(d);
    Emit(crowded, 5);
    EXPECT_EQ(crowded.LiveCount(), FxEmitter::MostParticles);
    // Without particles the emitter does not fill up, so something other than their number must
    // end the loop.
    d.Count = 0;
    FxEmitter empty(d);
    Emit(empty, 5);
    EXPECT_EQ(empty.LiveCount(), 0u);
    // The count was set to zero above and has to be restored. Particles whose life may be zero do
    // not fill the emitter reliably either, and one emission has to be enough for this call.
    d.Count = 0xFFFFFFFF;
    d.Life = 0;
    d.LifeRandom = 1;
    FxEmitter withoutLife(d);
    Emit(withoutLife, 0);
    EXPECT_EQ(withoutLife.Emissions(), 1u);
}

TEST(FxEmitterTest, AllowsTheLongestRandomInterval) {
    FxEmitterDef d = ThreePairs();
    d.IntervalRandom = 0xFFFFFFFF;
    FxEmitter emitter(d);
    Emit(emitter, 0);
    // The random part adds from 0 to 32767 ms to the interval of 100, however large its setting
    // is. No source is set, so only the range can be checked.
    EXPECT_TRUE(emitter.NextEmission() >= 100 && emitter.NextEmission() < 100 + 32768);
}

TEST(FxEmitterTest, KeepsCreatingParticlesWhenItIsFull) {
    // Ten particles per millisecond that live for 1000 ms would need room for 10000. The schedule
    // must go on while there is no room, and recent particles must still appear: the last one has
    // to be from the final 200 ms.
    const FxEmitterDef d = Endless(1, 10);
    FxEmitter emitter(d);
    for (std::uint32_t time = 0; time <= 5000; time += 20) {
        Emit(emitter, time);
        Update(emitter, time);
    }
    EXPECT_GT(emitter.NextEmission(), 5000u);
    EXPECT_GT(emitter.Particles().back()->BornAt, 4800u);
    EXPECT_LE(emitter.LiveCount(), FxEmitter::MostParticles);
}

TEST(FxEmitterTest, HasAsManyParticlesAfterALongFrameAsBefore) {
    // Five particles per millisecond with a life of 1000 ms make 5000. Both frames are far longer
    // than usual, and in the second one the particles of about 7000 ms are already dead when their
    // turn comes.
    const FxEmitterDef d = Endless(1, 5);
    FxEmitter emitter(d);
    for (const std::uint32_t time : {1000u, 9000u}) {
        Emit(emitter, time);
        Update(emitter, time);
        EXPECT_EQ(emitter.LiveCount(), 5000u);
    }
}

// ---- Shapes

void SetRingOfFourPoints(FxEmitterDef& d) {
    d.Shape = FxEmitterShape::Ring;
    // The first number is how many points the ring has. The size is its radius here, so the points
    // are at 0 2 0, then 2 0 0, 0 -2 0 and -2 0 0.
    d.ShapeInner = {4, 0, 0};
    d.ShapeSize = {2, 2, 2};
}

TEST(FxEmitterTest, CountsThePointsOfParticlesThatItSkips) {
    FxEmitterDef d = ThreePairs();
    d.Count = 1;
    // Eight emissions are due until 700, which the three of ThreePairs would not allow.
    d.MostEmissions = 100;
    // Shorter than the interval, so that the particle of 600 is dead at 650 and a single one is
    // left at 700.
    d.Life = 50;
    SetRingOfFourPoints(d);
    FxEmitter emitter(d);
    Emit(emitter, 700);  // seven particles are skipped: the eighth one belongs to the last point
    ASSERT_EQ(emitter.LiveCount(), 1u);
    EXPECT_LT(Length(emitter.Particles()[0]->BirthPosition - Vec3{-2, 0, 0}), 1e-4f);
    emitter.Reset();
    Emit(emitter, 0);  // starts again with the first point
    EXPECT_LT(Length(emitter.Particles().at(0)->BirthPosition - Vec3{0, 2, 0}), 1e-4f);
}

// Takes the definition by value, so that the count changes only in the copy. One emission at time
// 0 creates as many particles as are asked for, in the order in which the shape hands out its
// points.
std::vector<Vec3> BirthPositions(FxEmitterDef d, std::uint32_t count) {
    d.Count = count;
    FxEmitter emitter(d);
    Emit(emitter, 0);
    std::vector<Vec3> positions;
    for (const auto& p : emitter.Particles()) positions.push_back(p->BirthPosition);
    return positions;
}
void ExpectNear(const std::vector<Vec3>& a, const std::vector<Vec3>& b) {
    // The loop indexes both lists, so it must not run if their sizes differ.
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t i = 0; i < a.size(); ++i) EXPECT_LT(Length(a[i] - b[i]), 1e-4f) << i;
}

TEST(FxEmitterTest, PutsParticlesOnThePointsOfItsShapeInOrder) {
    FxEmitterDef d = ThreePairs();
    SetRingOfFourPoints(d);
    ExpectNear(BirthPositions(d, 5), {{0, 2, 0}, {2, 0, 0}, {0, -2, 0}, {-2, 0, 0}, {0, 2, 0}});
    // The axes change places: what was y is now x, and what was x is now z. The point 0 2 0
    // becomes 2 0 0, and 2 0 0 becomes 0 0 2.
    d.AxisOrder = 1;
    ExpectNear(BirthPositions(d, 2), {{2, 0, 0}, {0, 0, 2}});
    d.AxisOrder = 0;
    d.Shape = FxEmitterShape::Lattice;
    // The two ends on the z axis come first, then the ring of four. That makes six points, so the
    // seventh particle is back at the first.
    d.ShapeInner = {4, 0, 1};
    ExpectNear(BirthPositions(d, 7),
               {{0, 0, 2}, {0, 0, -2}, {0, 2, 0}, {2, 0, 0}, {0, -2, 0}, {-2, 0, 0}, {0, 0, 2}});
    d.Shape = FxEmitterShape::Grid;
    // For a grid the size is the whole width, so two points lie at -1 and 1. A count of zero along
    // z still leaves one layer.
    d.ShapeInner = {2, 1, 0};
    ExpectNear(BirthPositions(d, 3), {{-1, 0, 0}, {1, 0, 0}, {-1, 0, 0}});
}

TEST(FxEmitterTest, SpreadsRandomPositionsEvenlyOverAllCells) {
    FxEmitterDef d = ThreePairs();
    d.SpreadsEvenly = 1;
    FxEmitter emitter(d);
    Random::SetSource(std::mt19937(4));  // with this seed, no result lies exactly between two cells
    for (int round = 0; round < 2; ++round) {
        std::set<int> cells;
        for (int i = 0; i < 64; ++i) {
            // Splits the unit cube into 4 * 4 * 4 cells and numbers them. For example, 0.3 0.6 0.9
            // becomes 1.2 2.4 3.6 and thus cell 1 * 16 + 2 * 4 + 3 = 27. 64 results in 64
            // different cells mean that none was hit twice, and the second round shows that this
            // holds again afterwards.
            const Vec3 p = emitter.ThreeRandoms() * 4;
            cells.insert(static_cast<int>(p.X) * 16 + static_cast<int>(p.Y) * 4 + static_cast<int>(p.Z));
        }
        EXPECT_EQ(cells.size(), 64u);
    }
    Random::SetSource({});
}

TEST(FxEmitterTest, StaysAtTheFirstPointOfARingIfItSpreadsAndScatters) {
    FxEmitterDef d = ThreePairs();
    SetRingOfFourPoints(d);
    d.SpreadsEvenly = 1;
    // Large enough to count as scattering, but below the tolerance of ExpectNear, so the point
    // itself can still be recognised.
    d.Scatter = 1e-5f;
    ExpectNear(BirthPositions(d, 3), {{0, 2, 0}, {0, 2, 0}, {0, 2, 0}});
}

// ---- Movement

TEST(FxEmitterTest, ListsTheParticlesInFrontOfTheCameraFromFarToNear) {
    FxEmitterDef d = ThreePairs();
    d.Count = 3;
    d.MostEmissions = 1;
    d.Life = 4000;
    d.Shape = FxEmitterShape::Grid;  // at -1001, 0 and 1001 on the y axis
    d.ShapeInner = {1, 3, 1};
    d.ShapeSize = {0, 2002, 0};
    d.Offset = {0, 10, 0};
    // After one second this has moved the particles by 2 / 2 * 1 * 1 = 1 along x.
    d.Acceleration = {2, 0, 0};
    constexpr std::uint32_t three = 0x40400000;  // the bits of 3.0f
    d.WidthKeys = {{0}, {three}};
    FxEmitter emitter(d);
    Emit(emitter, 0);
    // With the offset, the particles are at -991, 10 and 1011 along the view, and only the middle
    // one is drawn. The scale doubles the width of 3 to 6 but leaves the position alone.
    emitter.Update(1000, false, AtOrigin, /*scale*/ 2, View);
    ASSERT_EQ(emitter.Drawn().size(), 1u);
    const FxEmitter::Particle& p = *emitter.Drawn()[0];
    EXPECT_EQ(p.Position, (Vec3{1, 10, 0}));
    EXPECT_EQ(p.Width, 6);
    EXPECT_EQ(p.Depth, 10);
    const Mat34 farAway{1, 0, 0, 0, 0, 1, 0, 995, 0, 0, 1, 0};
    Update(emitter, 1000, farAway);  // one is behind the camera, one too far away
    ASSERT_EQ(emitter.Drawn().size(), 1u);
    // Halves the distances and adds 400, which gives -95.5, 405 and 905.5. Two are in range now,
    // and the one at 905.5 has to come first, because blended particles are drawn over those
    // behind them.
    const Mat34 closer{1, 0, 0, 0, 0, 0.5f, 0, 400, 0, 0, 1, 0};
    Update(emitter, 1000, closer);
    ASSERT_EQ(emitter.Drawn().size(), 2u);
    EXPECT_GT(emitter.Drawn()[0]->Depth, emitter.Drawn()[1]->Depth);
}

TEST(FxEmitterTest, LeavesParticlesBehindInTheWorldUnlessTheyAreHoming) {
    FxEmitterDef d = ThreePairs();
    d.StaysInWorld = 1;
    d.MostEmissions = 1;
    const Mat34 movedOn{1, 0, 0, 100, 0, 1, 0, 50, 0, 0, 1, 0};
    for (const bool isHoming : {false, true}) {
        d.IsHoming = isHoming;
        // The acceleration points along x alone. If the particle also moves along y, it must have
        // turned towards the emitter, which has moved on to 100 50.
        d.Acceleration = isHoming ? Vec3{10, 0, 0} : Vec3{};
        FxEmitter emitter(d);
        emitter.Emit(0, true, AtOrigin, 1);
        for (const std::uint32_t time : {100u, 200u, 300u}) emitter.Update(time, true, movedOn, 1, View);
        const Vec3 position = emitter.Particles()[0]->Position;
        EXPECT_EQ(position.X > 0.1f && position.Y > 0.05f, isHoming);
    }
}

}  // namespace
}  // namespace Velmora::World::FxPcSys

// Births, shapes and lives of the newer effects' particles.
#include "effects/playing/FxEmitter.h"

#include <gtest/gtest.h>

#include <random>
#include <set>

#include "base/Random.h"

namespace Velmora::World::FxPcSys {
namespace {

using Platform::Vec3;

constexpr Mat34 Here{1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0};
// Looks along y from the origin.
constexpr Mat34 View{-1, 0, 0, 0, 0, -1, 0, 0, 0, 0, 1, 0};

FxEmitterDef Steady() {
    FxEmitterDef d;
    d.Life10 = 1000, d.Int18 = 100, d.Count20 = 2, d.MaxEmit24 = 3;
    d.Shape29 = 5, d.SizeMin6C = {1, 1, 1};
    return d;
}

TEST(FxEmitterTest, CatchesUpAndKeepsToItsSchedule) {
    const FxEmitterDef d = Steady();
    FxEmitter emitter(d);
    emitter.E1243A(250, false, Here, 1);
    EXPECT_EQ(emitter.LiveCount(), 6u);
    EXPECT_EQ(emitter.Next(), 300u);
    EXPECT_EQ(emitter.Live()[2]->p0, 100u);
    emitter.E1243A(5000, false, Here, 1);
    EXPECT_EQ(emitter.Emitted(), 3u);
    emitter.E1086F(1000, false, Here, 1, View);
    EXPECT_EQ(emitter.LiveCount(), 6u);  // also those that die right now
    emitter.E1086F(1001, false, Here, 1, View);
    EXPECT_EQ(emitter.LiveCount(), 4u);
    emitter.E0EA46();
    emitter.E1243A(1150, false, Here, 1);  // the first pair is gone by then
    EXPECT_EQ(emitter.Emitted(), 3u);
    EXPECT_EQ(emitter.LiveCount(), 2u);
}

TEST(FxEmitterTest, EndsWhereTimeNeverGetsAhead) {
    FxEmitterDef d = Steady();
    d.Int18 = 0, d.MaxEmit24 = d.Count20 = 0xFFFFFFFF;
    FxEmitter emitter(d);
    emitter.E1243A(5, false, Here, 1);
    EXPECT_EQ(emitter.LiveCount(), FxEmitter::MostLive);
    d.Count20 = 0;
    FxEmitter idle(d);
    idle.E1243A(5, false, Here, 1);
    EXPECT_EQ(idle.LiveCount(), 0u);
    d.Count20 = 0xFFFFFFFF, d.Life10 = 0, d.LifeRand14 = 1;  // all die as they are born
    FxEmitter barren(d);
    barren.E1243A(0, false, Here, 1);
    EXPECT_EQ(barren.Emitted(), 1u);
}

TEST(FxEmitterTest, ShowsYoungParticlesAlsoWhereItMakesTooMany) {
    FxEmitterDef d = Steady();
    d.Int18 = 1, d.Count20 = 10, d.MaxEmit24 = 0xFFFFFFFF;
    FxEmitter emitter(d);
    for (std::uint32_t t = 0; t <= 5000; t += 20) {
        emitter.E1243A(t, false, Here, 1);
        emitter.E1086F(t, false, Here, 1, View);
    }
    EXPECT_GT(emitter.Next(), 5000u);
    EXPECT_GT(emitter.Live().back()->p0, 4800u);
}

TEST(FxEmitterTest, IsAsThickAsBeforeAfterNobodyLooked) {
    FxEmitterDef d = Steady();
    d.Int18 = 1, d.Count20 = 5, d.MaxEmit24 = 0xFFFFFFFF;
    FxEmitter emitter(d);
    for (const std::uint32_t t : {1000u, 9000u}) {
        emitter.E1243A(t, false, Here, 1);
        emitter.E1086F(t, false, Here, 1, View);
        EXPECT_EQ(emitter.LiveCount(), 5000u);
    }
}

// While nobody looks, a ring goes on as if all had been born.
TEST(FxEmitterTest, KeepsTheOrderOfItsPointsOverALongFrame) {
    FxEmitterDef d = Steady();
    d.Count20 = 1, d.MaxEmit24 = 100, d.Life10 = 50, d.Shape29 = 2, d.In38 = {4, 0, 0}, d.Size2C = {2, 2, 2};
    FxEmitter emitter(d);
    emitter.E1243A(600, false, Here, 1);
    ASSERT_EQ(emitter.LiveCount(), 1u);
    EXPECT_LT(Length(emitter.Live()[0]->p7 - Vec3{0, -2, 0}), 1e-4f);
}

std::vector<Vec3> Points(const FxEmitterDef& d, std::uint32_t count) {
    FxEmitterDef all = d;
    all.Count20 = count;
    FxEmitter emitter(all);
    emitter.E1243A(0, false, Here, 1);
    std::vector<Vec3> points;
    for (const auto& p : emitter.Live()) points.push_back(p->p7);
    return points;
}
void ExpectNear(const std::vector<Vec3>& a, const std::vector<Vec3>& b) {
    ASSERT_EQ(a.size(), b.size());
    for (std::size_t i = 0; i < a.size(); ++i) EXPECT_LT(Length(a[i] - b[i]), 1e-4f) << i;
}

TEST(FxEmitterTest, PlacesPointsOfItsShapes) {
    FxEmitterDef d = Steady();
    d.Size2C = {2, 2, 2};
    d.Shape29 = 2, d.In38 = {4, 0, 0};
    ExpectNear(Points(d, 5), {{0, 2, 0}, {2, 0, 0}, {0, -2, 0}, {-2, 0, 0}, {0, 2, 0}});
    d.Shape29 = 2 | 1 << 4;  // y, z, x
    ExpectNear(Points(d, 2), {{2, 0, 0}, {0, 0, 2}});
    d.Shape29 = 3, d.In38 = {4, 0, 1};
    ExpectNear(Points(d, 7),
               {{0, 0, 2}, {0, 0, -2}, {0, 2, 0}, {2, 0, 0}, {0, -2, 0}, {-2, 0, 0}, {0, 0, 2}});
    d.Shape29 = 4, d.In38 = {2, 1, 0};
    ExpectNear(Points(d, 3), {{-1, 0, 0}, {1, 0, 0}, {-1, 0, 0}});
}

TEST(FxEmitterTest, SpreadsEvenlyOverAllCells) {
    FxEmitterDef d = Steady();
    d.Strat11E = 1;
    FxEmitter emitter(d);
    Random::SetSource(std::mt19937(4));  // a point on the very edge counts as the next cell's
    for (int round = 0; round < 2; ++round) {
        std::set<int> cells;
        for (int i = 0; i < 64; ++i) {
            const Vec3 p = emitter.E0EA7B() * 4;
            cells.insert(static_cast<int>(p.X) * 16 + static_cast<int>(p.Y) * 4 + static_cast<int>(p.Z));
        }
        EXPECT_EQ(cells.size(), 64u);
    }
    Random::SetSource({});
    // A ring that scatters its particles so stands still.
    d.Shape29 = 2, d.In38 = {4, 0, 0}, d.Size2C = {2, 2, 2}, d.Extra120 = 1e-5f;
    ExpectNear(Points(d, 3), {{0, 2, 0}, {0, 2, 0}, {0, 2, 0}});
}

TEST(FxEmitterTest, MovesAndSortsWhatTheCameraSees) {
    FxEmitterDef d = Steady();
    d.Count20 = 3, d.MaxEmit24 = 1, d.Life10 = 4000;
    d.Shape29 = 4, d.In38 = {1, 3, 1}, d.Size2C = {0, 2002, 0};  // at -1001, 0 and 1001
    d.Offset44 = {0, 10, 0}, d.AccBC = {2, 0, 0};
    d.W84 = {{0}, {0x40400000}};  // 3
    FxEmitter emitter(d);
    emitter.E1243A(0, false, Here, 1);
    emitter.E1086F(1000, false, Here, 2, View);
    ASSERT_EQ(emitter.Drawn().size(), 1u);
    const FxP& p = *emitter.Drawn()[0];
    EXPECT_EQ(p.p4, (Vec3{1, 10, 0}));
    EXPECT_EQ(p.pA, 6);
    EXPECT_EQ(p.p3, 10);
    const Mat34 back{1, 0, 0, 0, 0, 1, 0, 995, 0, 0, 1, 0};
    emitter.E1086F(1000, false, back, 1, View);
    ASSERT_EQ(emitter.Drawn().size(), 1u);  // one behind, one too far
    const Mat34 near{1, 0, 0, 0, 0, 0.5f, 0, 400, 0, 0, 1, 0};
    emitter.E1086F(1000, false, near, 1, View);
    ASSERT_EQ(emitter.Drawn().size(), 2u);
    EXPECT_GT(emitter.Drawn()[0]->p3, emitter.Drawn()[1]->p3);
}

// In the world, they stay behind when the emitter goes on; those that home follow it.
TEST(FxEmitterTest, LeavesParticlesInTheWorld) {
    FxEmitterDef d = Steady();
    d.World28 = 1, d.MaxEmit24 = 1;
    const Mat34 gone{1, 0, 0, 100, 0, 1, 0, 50, 0, 0, 1, 0};
    for (const bool homes : {false, true}) {
        d.HomingC8 = homes;
        d.AccBC = homes ? Vec3{10, 0, 0} : Vec3{};
        FxEmitter emitter(d);
        emitter.E1243A(0, true, Here, 1);
        for (const std::uint32_t t : {100u, 200u, 300u}) emitter.E1086F(t, true, gone, 1, View);
        const Vec3 at = emitter.Live()[0]->p4;
        EXPECT_EQ(at.X > 0.1f && at.Y > 0.05f, homes);
    }
}

}  // namespace
}  // namespace Velmora::World::FxPcSys
